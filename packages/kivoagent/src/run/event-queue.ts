// Buffers a run's events for its consumer.

export class EventQueue<T> {
  #waiting: T[] = [];
  #isClosed = false;
  #wake: (() => void) | undefined;

  readonly push = (event: T): void => {
    if (this.#isClosed) return;
    this.#waiting.push(event);
    this.#wake?.();
  };

  /** Events that are already queued are still delivered. */
  close(): void {
    this.#isClosed = true;
    this.#wake?.();
  }

  /** Waits for events and returns all that are queued. Returns none once closed and drained. */
  async take(): Promise<T[]> {
    if (this.#waiting.length === 0 && !this.#isClosed) await this.#changed();
    const events = this.#waiting;
    this.#waiting = [];
    return events;
  }

  /** Yields one event at a time, so a consumer that stops early leaves the rest in the queue. */
  async *[Symbol.asyncIterator](): AsyncGenerator<T, void, undefined> {
    while (this.#waiting.length > 0 || !this.#isClosed) {
      if (this.#waiting.length > 0) yield this.#waiting.shift() as T;
      else await this.#changed();
    }
  }

  #changed(): Promise<void> {
    return new Promise((resolve) => {
      this.#wake = resolve;
    });
  }
}
