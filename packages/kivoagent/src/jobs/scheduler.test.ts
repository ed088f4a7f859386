import { expect, onTestFinished, test, vi } from 'vitest';
import { Scheduler } from './scheduler.ts';

test('a run that outlasts its period skips the next ones', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let finish = Promise.withResolvers<string>();
  const runJob = vi.fn(() => finish.promise);
  const scheduler = new Scheduler({
    path: ':memory:',
    runJob,
    pushStore: undefined,
    onPushWaiting: undefined,
  });
  onTestFinished(() => scheduler.close());
  scheduler.schedule({ prompt: 'Count', responseMode: 'kivoapp_push', cron: '* * * * *' }, 'app');
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(runJob).toHaveBeenCalledTimes(1);
  finish.resolve('3 items');
  finish = Promise.withResolvers();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(runJob).toHaveBeenCalledTimes(2);
});
