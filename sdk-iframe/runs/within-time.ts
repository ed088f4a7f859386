/** Undefined after the timeout. The work goes on, as closing an agent does not always end a read. */
export function withinTime<Value>(
  work: Promise<Value>,
  timeoutMs: number,
): Promise<Value | undefined> {
  const timeout = Promise.withResolvers<undefined>();
  const timer = setTimeout(timeout.resolve, timeoutMs);
  return Promise.race([work, timeout.promise]).finally(() => clearTimeout(timer));
}
