/** Retries until success, the timeout or `shouldGiveUp`; then throws the last error. */
export async function retry<T>(
  attempt: () => Promise<T>,
  timeoutMs: number,
  shouldGiveUp = () => false,
): Promise<T> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (performance.now() > deadline || shouldGiveUp()) throw error;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
}
