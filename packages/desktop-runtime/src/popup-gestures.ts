/** A click reaches us long before the page has opened a link with it. */
const INPUT_LASTS_MS = 1000;

/** Tells the popups that the user has asked for from those that a page opens by itself. */
export class PopupGestures {
  #announced: { url: string; isByUser: boolean }[] = [];
  #lastInputAt = Number.NEGATIVE_INFINITY;

  noteInput(): void {
    this.#lastInputAt = performance.now();
  }

  /** The browser announces a popup, and knows the click or key behind it. */
  announce(url: string, isByUser: boolean): void {
    this.#announced.push({ url, isByUser });
  }

  /** Call once for each popup: a click allows only one. */
  take(url: string): boolean {
    const hasInput = performance.now() - this.#lastInputAt < INPUT_LASTS_MS;
    this.#lastInputAt = Number.NEGATIVE_INFINITY;
    const index = this.#announced.findIndex((one) => one.url === url);
    // A link that is opened with a modifier key is not announced, and a script can imitate the key.
    return this.#announced.splice(0, index + 1).at(-1)?.isByUser ?? hasInput;
  }
}
