import { expect, onTestFinished, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { ShareAudit, VisitorStorage } from './databases.ts';
import { invokeMethod } from './rpc/methods.ts';
import { applyChange, type Change, findChange } from './state-changes.ts';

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

test('a visitor who fills the storage keeps nobody from saving the common state', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage({ maxBytes: 5_000_000 });
  const fill = () => {
    for (let key = 0; key < 2000; key++) storage.set('app', `${Math.random()}`, 'x'.repeat(5000));
  };
  expect(fill).toThrow('full');
  const longest = 'x'.repeat(40_000);
  storage.changeState('app', { to: longest });
  // What a shorter state sets free is not the visitor's.
  storage.changeState('app', { to: '' });
  expect(fill).toThrow('full');
  storage.changeState('app', { to: longest });
  expect(storage.getState('app').value).toBe(longest);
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

test('a page loads what has changed since its revision, or all if that is too long ago', async () => {
  await useTemporaryUserData();
  const storage = new VisitorStorage();
  const caller = { appId: 'app', sessionId: 's', storage };
  const load = (since: string) => {
    const result = invokeMethod('loadData', { since }, caller);
    const text = Buffer.isBuffer(result) ? String(result) : JSON.stringify(result);
    return { ...JSON.parse(text), length: text.length };
  };
  const photos = Array.from({ length: 9 }, (_, id) => ({ id, photo: `${id}`.repeat(1000) }));
  let value: unknown = { photos, votes: 0 };
  const first = storage.changeState('app', { to: value });
  const revisions = [first];
  for (let votes = 1; votes <= 101; votes++) {
    const next = { photos, votes };
    revisions.push(storage.changeState('app', findChange(value, next) as Change));
    value = next;
  }
  expect(load(revisions.at(-1) ?? '').changes).toEqual([]);
  const missed = load(revisions.at(-3) ?? '');
  expect(missed.length).toBeLessThan(500);
  expect(missed.changes.reduce(applyChange, { photos, votes: 99 })).toEqual(value);
  for (const since of [first, '']) expect(load(since).changes).toEqual([{ to: value }]);
  expect(invokeMethod('loadData', {}, caller)).toEqual(value);

  // It is kept, and has a limit however it grows.
  storage.close('app');
  expect(load(revisions.at(-1) ?? '').changes).toEqual([{ to: value }]);
  const more = { to: 'x'.repeat(4_190_000) };
  const grow = () => storage.changeState('app', { parts: [[0, 1], { at: 1, change: more }] });
  expect(grow).toThrow(expect.objectContaining({ code: 'QUOTA_EXCEEDED' }));
  expect(storage.getState('app').value).toEqual(value);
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
