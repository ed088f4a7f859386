export interface RuntimeClock {
  /** Milliseconds since the epoch. */
  now(): number;
}

export class SystemRuntimeClock implements RuntimeClock {
  now(): number {
    return Date.now();
  }
}

/** A clock that is advanced by hand. */
export class DeterministicClock implements RuntimeClock {
  #nowMs: number;

  constructor(startMs = 0) {
    this.#nowMs = startMs;
  }

  now(): number {
    return this.#nowMs;
  }

  advance(ms: number): number {
    this.#nowMs += ms;
    return this.#nowMs;
  }
}
