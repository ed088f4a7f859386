// Carries the events of a working run to the one who reads them.

export class EventQueue<T> {
  #waiting: T[] = [];
  #isClosed = false;
  #wake: (() => void) | undefined;

  readonly push = (event: T): void => {
    if (this.#isClosed) return;
    this.#waiting.push(event);
    this.#wake?.();
  };

  /** What was pushed before still arrives. */
  close(): void {
    this.#isClosed = true;
    this.#wake?.();
  }

  /** The next events, as many as there are; none at the end. */
  async take(): Promise<T[]> {
    if (this.#waiting.length === 0 && !this.#isClosed) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
      this.#wake = undefined;
    }
    const events = this.#waiting;
    this.#waiting = [];
    return events;
  }
}
