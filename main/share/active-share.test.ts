import { expect, onTestFinished, test, vi } from 'vitest';
import { PinBudget } from './active-share.ts';

test('five wrong PINs lock a share for an hour, also if the clock is set back meanwhile', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const budget = new PinBudget();
  for (let count = 0; count < 5; count++) {
    expect(budget.isSpent).toBe(false);
    budget.recordFailure();
  }
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(3_599_999);
  expect(budget.isSpent).toBe(true);
  vi.advanceTimersByTime(1);
  expect(budget.isSpent).toBe(false);
});
