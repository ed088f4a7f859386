/** The same choices for the same seed, or those of an earlier run. */
export class Chance {
  #state: number;
  #prescribed: string[] | undefined;
  /** What was chosen since the last call of `begin`. */
  choices: string[] = [];

  constructor(seed: number) {
    this.#state = seed;
  }

  begin(prescribed?: string[]): void {
    this.#prescribed = prescribed;
    this.choices = [];
  }

  /** List the usual choice first: a prescribed step takes it unless told otherwise. */
  pick<T extends string>(...list: T[]): T {
    const wish =
      this.#prescribed && (list.find((one) => this.#prescribed?.includes(one)) ?? list[0]);
    const chosen = wish ?? list[Math.floor(this.#next() * list.length)];
    if (chosen === undefined) throw new Error('there is nothing to choose from');
    this.choices.push(chosen);
    return chosen;
  }

  #next(): number {
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    const mixed = Math.imul(this.#state ^ (this.#state >>> 15), 1 | this.#state);
    const final = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((final ^ (final >>> 14)) >>> 0) / 2 ** 32;
  }
}
