import { untilAborted } from './abort.ts';

const queueEnds = new Map<string, Promise<unknown>>();

/**
 * Runs the work for one tab or page strictly in order of arrival. An item whose signal aborts while
 * it waits fails at once and never runs.
 */
export function withBrowserTabQueue<T>(
  tabHandle: string,
  work: () => Promise<T>,
  { signal }: { signal?: AbortSignal } = {},
): Promise<T> {
  const previous = queueEnds.get(tabHandle) ?? Promise.resolve();
  const result = untilAborted(previous, signal).then(work);
  const end = Promise.allSettled([previous, result]).then(() => {
    if (queueEnds.get(tabHandle) === end) queueEnds.delete(tabHandle);
  });
  queueEnds.set(tabHandle, end);
  return result;
}
