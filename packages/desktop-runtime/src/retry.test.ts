import { expect, onTestFinished, test, vi } from 'vitest';
import { retry } from './retry.ts';

test('the timeout ends the attempts, also while the clock is being set back', async () => {
  const start = Date.now();
  let attempts = 0;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => start - 1000 * attempts);
  onTestFinished(() => clock.mockRestore());
  const attempt = async () => {
    throw new Error(`attempt ${++attempts}`);
  };
  await expect(retry(attempt, 50)).rejects.toThrow('attempt');
  expect(attempts).toBeGreaterThan(1);
});
