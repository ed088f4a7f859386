import { expect, test } from 'vitest';
import { hasTimeLeft, spendTime, waitForSlice } from './time-slice.ts';

test('after a long call the desktop has its time to itself, and that visitor comes last', async () => {
  expect(hasTimeLeft()).toBe(true);
  const usedMs = spendTime(() => {
    const before = process.threadCpuUsage();
    while (process.threadCpuUsage(before).user < 24_000);
  });
  const endedAt = performance.now();
  expect(hasTimeLeft()).toBe(false);
  const order: string[] = [];
  await new Promise<void>((resolve) => {
    waitForSlice(() => resolve(void order.push('long')), usedMs);
    waitForSlice(() => order.push('short'), 0);
  });
  expect(order).toEqual(['short', 'long']);
  expect(performance.now() - endedAt).toBeGreaterThan(150);
});
