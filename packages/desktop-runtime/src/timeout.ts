export const ANSWER_TIMEOUT_MS = 2000;

/** Rejects with this message unless the promise settles in time. */
export function withTimeout<T>(
  promise: Promise<T>,
  timeoutMs: number,
  message: string,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(message)), timeoutMs).unref();
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Undefined if a page fails to answer in time. */
export function waitForAnswer<T>(
  answer: Promise<T>,
  timeoutMs = ANSWER_TIMEOUT_MS,
): Promise<T | undefined> {
  return withTimeout(answer, timeoutMs, 'no answer').catch(() => undefined);
}
