import type os from 'node:os';
import { afterEach, expect, test, vi } from 'vitest';
import { loadAwareSignal, setLoadAwareTimeout } from './load-aware-timeout.ts';

const load = vi.hoisted(() => ({ ofEachProcessor: 0 }));
vi.mock('node:os', async (original) => ({
  ...(await original<typeof os>()),
  availableParallelism: () => 8,
  loadavg: () => [load.ofEachProcessor * 8, 0, 0],
}));
afterEach(() => vi.useRealTimers());

test.each([
  [0.5, 1000],
  [3, 4000],
])('with %s tasks for each processor, a second lasts %s ms', (ofEachProcessor, limit) => {
  vi.useFakeTimers();
  load.ofEachProcessor = ofEachProcessor;
  const onTimeout = vi.fn();
  const signal = loadAwareSignal(1000);
  setLoadAwareTimeout(onTimeout, 1000);
  const cancel = setLoadAwareTimeout(() => expect.unreachable(), 1000);

  vi.advanceTimersByTime(limit - 1);
  expect([onTimeout.mock.calls.length, signal.aborted]).toEqual([0, false]);
  cancel();
  vi.advanceTimersByTime(1);
  expect([onTimeout.mock.calls.length, signal.aborted]).toEqual([1, true]);
});
