import { expect, test, vi } from 'vitest';
import { type PersistedRuns, readPersistedRuns, writePersistedRuns } from './persisted-runs.ts';

test('a queued message whose images do not fit the storage says so', () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem(key: string, value: string) {
      if (value.length > 5_000) throw new Error('QuotaExceededError');
      stored.set(key, value);
    },
  });
  globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ = true;
  const source = { type: 'base64' as const, mediaType: 'image/png', data: 'A'.repeat(9_000) };
  const message = [
    { type: 'text' as const, text: 'What is this?' },
    { type: 'image' as const, source },
  ];
  expect(writePersistedRuns({ queue: [{ message }] } as unknown as PersistedRuns)).toBe(true);
  expect(readPersistedRuns()?.queue[0]?.message).toMatch(
    /1 attached image\(s\) could not be read\..*What is this\?$/s,
  );
});
