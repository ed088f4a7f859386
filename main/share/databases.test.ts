import { expect, onTestFinished, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { ShareAudit, VisitorStorage } from './databases.ts';
import { invokeMethod } from './rpc/methods.ts';

test('visitors can fill only their part of the disk, and remove what they saved', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage({ maxBytes: 1_000_000 });
  const fill = () => {
    for (let key = 0; key < 100; key++) storage.set('app', `${key}`, 'x'.repeat(50_000));
  };
  expect(fill).toThrow(expect.objectContaining({ code: 'QUOTA_EXCEEDED' }));
  expect(storage.get('app', '0')).toHaveLength(50_000);
  const keys = storage.list('app', '');
  expect(keys.length).toBeGreaterThan(10);
  for (const key of keys) storage.remove('app', key);
  storage.set('app', 'new', 'x'.repeat(50_000));

  // A month later, the tabs that saved all this are closed.
  expect(fill).toThrow('full');
  storage.close('app');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * 86_400_000 });
  onTestFinished(() => void vi.useRealTimers());
  storage.set('app', 'later', 'x'.repeat(50_000));
  expect(storage.list('app', '')).toEqual(['later']);
  storage.close('app');
});

test('a visitor cannot halt the desktop with a list of endless keys', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage();
  for (const name of ['a', 'b', 'c']) storage.set('app', name + 'x'.repeat(500_000), 1);
  expect(() => storage.list('app', '')).toThrow('name a prefix');
  expect(storage.list('app', 'b')).toHaveLength(1);
  storage.remove('app', `c${'x'.repeat(500_000)}`);
  expect(storage.list('app', '')).toHaveLength(2);
  storage.close('app');
});

test('what a whole class loads after every change costs less than to read it once', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage();
  const entries = Array.from({ length: 3000 }, (_, id) => ({
    id,
    name: 'Zoë 🌋',
    answer: 'Magma',
  }));
  storage.setState('app', { entries });
  storage.close('app');
  const load = () =>
    invokeMethod('loadData', { withRevision: true }, { appId: 'app', sessionId: 's', storage });
  const text = String(load());
  expect(JSON.parse(text).value).toEqual({ entries });
  const leastMs = (work: () => void) =>
    Math.min(
      ...Array.from({ length: 9 }, () => {
        const startedAt = performance.now();
        work();
        return performance.now() - startedAt;
      }),
    );
  expect(leastMs(load)).toBeLessThan(leastMs(() => JSON.parse(text)));
  storage.close('app');
});

test('a visitor who makes calls without end only replaces the oldest rows of the audit trail', async () => {
  await useTemporaryUserData();
  const audit = new ShareAudit({ maxRows: 150 });
  const call = { app_id: 'app', session_id: 's', method: 'storage.get', key: null, error: null };
  for (let ts = 1; ts <= 1000; ts++) {
    audit.append({ ...call, ts, shortcode: 'code', status: 'ok', visitor_ip_hint: null });
  }
  const rows = audit.recent('code', 1000);
  expect([rows.length, rows[0]?.ts, rows.at(-1)?.ts]).toEqual([150, 1000, 851]);
  audit.dispose();
});
