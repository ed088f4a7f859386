import type { TextSource } from '../interface.ts';

/**
 * The record of whose text a run holds, besides the user's and the agent's own. Whatever brings text in
 * adds to it, and all rules on what such a run may do ask here: a stranger's text can pose as an order.
 */
export class HeldText {
  readonly #earlier: ReadonlySet<TextSource>;
  readonly #added = new Set<TextSource>();
  readonly #save: (source: TextSource) => void;

  /** `earlier` is from the conversation's last runs, whose text the model still sees. */
  constructor(earlier: readonly TextSource[], save: (source: TextSource) => void) {
    this.#earlier = new Set(earlier);
    this.#save = save;
  }

  add(source: TextSource | undefined): void {
    if (!source || this.#added.has(source)) return;
    this.#added.add(source);
    if (!this.#earlier.has(source)) this.#save(source);
  }

  has(source?: TextSource): boolean {
    if (source) return this.#earlier.has(source) || this.#added.has(source);
    return this.#earlier.size + this.#added.size > 0;
  }

  /** Leaves out what earlier runs have read. */
  hasNew(source: TextSource): boolean {
    return this.#added.has(source);
  }
}
