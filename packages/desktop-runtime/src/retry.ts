/** Tries until it works, is hopeless or the time is over; then the last failure stands. */
export async function retry<T>(
  attempt: () => Promise<T>,
  timeoutMs: number,
  shouldGiveUp = () => false,
): Promise<T> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > deadline || shouldGiveUp()) throw error;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
}
