/**
 * Like `Promise.all(items.map(work))`, with at most `limit` running at once. After a failure it starts
 * nothing new and waits for the running ones, so that nothing is still writing when it throws.
 */
export async function mapConcurrently<T, R>(
  items: readonly T[],
  work: (item: T) => Promise<R>,
  limit = 16,
): Promise<R[]> {
  const results: R[] = [];
  const errors: unknown[] = [];
  const queue = items.entries();
  const runWorker = async () => {
    for (const [index, item] of queue) {
      if (errors.length > 0) return;
      results[index] = await work(item);
    }
  };
  await Promise.all(
    Array.from({ length: limit }, () => runWorker().catch((error) => errors.push(error))),
  );
  if (errors.length > 0) throw errors[0];
  return results;
}
