import type { Frame, KeyInput, Page, Typing } from './interface.ts';

/** The browser, too, lets a page open a file dialog for so long after a click. */
const ACT_LASTS_MS = 5000;

/** How long a user may think between two texts. Whoever has just used a terminal typed here earlier. */
const WRITING_PAUSE_MS = 10_000;

/**
 * Knows what the user did last, in whichever page: typed, or gave a command by a click or shortcut. Only
 * the dialog that answers such an act may take the keyboard.
 */
export class TypingWatch implements Typing {
  lastAt = Number.NEGATIVE_INFINITY;
  page: Page | undefined;
  #act: { page: Page; at: number } | undefined;
  /** Has the keyboard, in a field that isn't empty. */
  #textFrame: Frame | undefined;

  noteKey(page: Page, { type, key, control, alt, meta }: KeyInput): void {
    if (type === 'keyUp') return;
    this.lastAt = performance.now();
    this.page = page;
    this.#act = undefined;
    // Control and Alt together type a character, and the excluded letters edit a text.
    const isShortcut = (control || meta) && !alt && key.length === 1 && !/[acvxyz]/i.test(key);
    if (isShortcut) this.noteAct(page);
  }

  /** For a click into a text, nothing follows that would make it an act. */
  noteClick(): void {
    this.#act = undefined;
  }

  noteAct(page: Page): void {
    this.#act = { page, at: performance.now() };
  }

  noteText(frame: Frame, isInText: boolean): void {
    if (isInText) this.#textFrame = frame;
    else if (frame === this.#textFrame) this.#textFrame = undefined;
  }

  isWriting(withinMs: number): boolean {
    const pausedMs = performance.now() - this.lastAt;
    return pausedMs < withinMs && (pausedMs < WRITING_PAUSE_MS || !!this.#textFrame?.isAlive());
  }

  takeAct(page: Page | undefined): boolean {
    const act = this.#act;
    if (!act || act.page !== page) return false;
    this.#act = undefined;
    return performance.now() - act.at < ACT_LASTS_MS;
  }
}
