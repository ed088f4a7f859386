/** Tries until it works, is hopeless or the time is over; then the last failure stands. */
export async function retry<T>(
  attempt: () => Promise<T>,
  limitMs: number,
  isHopeless = () => false,
): Promise<T> {
  const deadline = Date.now() + limitMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > deadline || isHopeless()) throw error;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }
}
