// What a page gets without a click or key: one download and no tab. The user is asked about the rest.
import type { PageWish } from '../../contracts/browser/tabs.ts';

const MAX_WAITING = 20;
/** Meanwhile the bytes of a download keep arriving. */
const ANSWER_TIMEOUT_MS = 60_000;

type Answer = (isAllowed: boolean) => void;

export class PageWishes {
  readonly #waiting: Record<PageWish, Answer[]> = { download: [], tab: [] };
  /** Not asked about again before the user acts in the page. */
  readonly #refused = new Set<PageWish>();
  readonly #onChanged: () => void;
  #hasFreeDownload = true;
  #mayDownload = false;

  constructor(onChanged: () => void) {
    this.#onChanged = onChanged;
  }

  /** The one that the user is to decide on. */
  get open(): PageWish | undefined {
    return (['download', 'tab'] as const).find((wish) => this.#waiting[wish].length > 0);
  }

  /** The user or the agent has acted in the page, or has chosen its address. */
  noteAction(): void {
    this.#hasFreeDownload = true;
    this.#refused.clear();
  }

  async allowsDownload(): Promise<boolean> {
    if (this.#mayDownload) return true;
    if (!this.#hasFreeDownload) return this.#ask('download');
    this.#hasFreeDownload = false;
    return true;
  }

  allowsTab(): Promise<boolean> {
    // Only the latest can be opened, so that one answer never brings many tabs.
    for (const refuse of this.#waiting.tab) refuse(false);
    return this.#ask('tab');
  }

  /** Decides on the open wish. A page that may download may go on until it is left. */
  answer(isAllowed: boolean): void {
    const wish = this.open;
    if (!wish) return;
    if (!isAllowed) this.#refused.add(wish);
    else if (wish === 'download') this.#mayDownload = true;
    for (const settle of this.#waiting[wish]) settle(isAllowed);
  }

  /** The tab shows another page, or none. */
  end(): void {
    this.#mayDownload = false;
    for (const settle of Object.values(this.#waiting).flat()) settle(false);
  }

  #ask(wish: PageWish): Promise<boolean> {
    const isFull = this.#waiting[wish].length >= MAX_WAITING;
    if (isFull || this.#refused.has(wish)) return Promise.resolve(false);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const settle = (isAllowed: boolean) => {
      clearTimeout(timer);
      this.#waiting[wish] = this.#waiting[wish].filter((one) => one !== settle);
      resolve(isAllowed);
      this.#onChanged();
    };
    const timer = setTimeout(() => settle(false), ANSWER_TIMEOUT_MS).unref();
    this.#waiting[wish].push(settle);
    this.#onChanged();
    return promise;
  }
}
