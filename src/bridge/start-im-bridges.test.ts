import { expect, test, vi } from 'vitest';
import { startEngine } from '../model-config/engine-start.ts';
import { startBotsWithEngine } from './start-im-bridges.ts';

test('the bots start with the engine, also if that failed at boot', async () => {
  const replies = [{ ok: false, error: 'no network' }, { ok: true }];
  const autoStart = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => {}, removeItem: () => {} });
  vi.stubGlobal('desktopAPI', {
    kivoagentGetEnvModelConfig: async () => ({ provider: 'openai', model: 'm', hasApiKey: true }),
    kivoagentStart: async () => replies.shift(),
    wechat: { autoStart },
  });
  startBotsWithEngine();
  expect([await startEngine(), autoStart.mock.calls.length]).toEqual([false, 0]);
  expect(await startEngine()).toBe(true);
  await expect.poll(() => autoStart.mock.calls.length).toBe(1);
});
