/** Counts per key in a fixed window, which the first event after the previous one opens. */
export class RateLimit {
  readonly #windows = new Map<string, { count: number; resetAt: number }>();
  readonly #limit: number;
  readonly #windowMs: number;

  constructor(limit: number, windowMs: number) {
    this.#limit = limit;
    this.#windowMs = windowMs;
  }

  /** Counts one event and says whether it is within the limit. */
  allows(key: string): boolean {
    return this.excess(key) === 0;
  }

  /** Counts one event and says by how many its window now exceeds the limit. */
  excess(key: string): number {
    // Not the time of day: after the clock was set back, a window would last that much longer.
    const now = performance.now();
    let window = this.#windows.get(key);
    if (!window || now > window.resetAt) {
      window = { count: 0, resetAt: now + this.#windowMs };
      this.#windows.set(key, window);
    }
    return Math.max(0, ++window.count - this.#limit);
  }
}
