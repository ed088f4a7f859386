import { expect, onTestFinished, test, vi } from 'vitest';
import { type QrState, runQrLogin } from './qr-login.ts';

test('a login polls until its code expires, and shows nothing after it was replaced', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  async function follow(abortAfterMs: number) {
    const code = { qrUrl: 'url', intervalSec: 0, expiresAt: Date.now() + 1500 };
    const seen: (QrState['kind'] | 'poll')[] = [];
    const poll = async () => {
      seen.push('poll');
      return code;
    };
    const flow = { begin: async () => code, poll };
    const controller = new AbortController();
    setTimeout(() => controller.abort(), abortAfterMs);
    const login = runQrLogin(flow, ({ kind }) => seen.push(kind), controller.signal);
    await vi.runAllTimersAsync();
    return [await login, seen.join(' ')];
  }
  expect(await follow(9000)).toEqual([false, 'generating waiting poll waiting poll fail']);
  expect(await follow(500)).toEqual([false, 'generating waiting']);
});

test('a login without a connection says so in words that users know', async () => {
  const seen: QrState[] = [];
  const begin = () => Promise.reject(new TypeError('fetch failed'));
  const flow = { begin, poll: begin };
  await runQrLogin(flow, (state) => seen.push(state), new AbortController().signal);
  expect(seen.at(-1)).toEqual({
    kind: 'fail',
    error: expect.stringContaining('cannot be reached'),
  });
});
