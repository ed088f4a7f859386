import { expect, onTestFinished, test, vi } from 'vitest';
import { RateLimit } from './rate-limit.ts';

test('a window ends on time although the clock was set back meanwhile', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const limit = new RateLimit(1, 1000);
  expect([limit.allows('a'), limit.allows('a')]).toEqual([true, false]);
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(1001);
  expect(limit.allows('a')).toBe(true);
});
