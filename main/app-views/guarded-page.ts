// A page can die at any moment. Its guard drops messages and scripts for a dead page instead of
// throwing, and removes its listeners when the page goes.
import type { Page, PageEvents, Remove, RunOptions } from '@kivostrell/desktop-runtime/interface';

interface GuardOptions {
  /** Names the page in warnings. */
  label?: string;
  onDropSend?(channel: string): void;
  onDropEval?(): void;
}

const guards = new WeakMap<Page, GuardedPage>();

/** A page has one guard; the options of later calls are ignored. */
export function wrapWebContents(page: Page, options: GuardOptions = {}): GuardedPage {
  const guard = guards.get(page) ?? new GuardedPage(page, options);
  guards.set(page, guard);
  return guard;
}

export class GuardedPage {
  readonly #page: Page;
  readonly #options: GuardOptions;
  readonly #removers = new Set<Remove>();

  constructor(page: Page, options: GuardOptions) {
    this.#page = page;
    this.#options = options;
    // Deferred, so that listeners of `destroyed` itself still run.
    page.once('destroyed', () =>
      queueMicrotask(() => {
        for (const remove of this.#removers) remove();
      }),
    );
  }

  /** False when nobody received it. */
  send(channel: string, payload: unknown): boolean {
    if (!this.#page.isDestroyed) return this.#page.send(channel, payload);
    this.#warn(`send on destroyed wc dropped: channel=${channel}`);
    this.#options.onDropSend?.(channel);
    return false;
  }

  async run<T = unknown>(script: string, options?: RunOptions): Promise<T | undefined> {
    if (!this.#page.isDestroyed) return this.#page.run<T>(script, options);
    this.#warn('script on destroyed wc dropped');
    this.#options.onDropEval?.();
    return undefined;
  }

  on<E extends keyof PageEvents>(event: E, listener: (detail: PageEvents[E]) => void): Remove {
    if (this.#page.isDestroyed) {
      this.#warn(`on on destroyed wc dropped: event=${event}`);
      return () => {};
    }
    const removeListener = this.#page.on(event, listener);
    const remove = () => {
      this.#removers.delete(remove);
      removeListener();
    };
    this.#removers.add(remove);
    return remove;
  }

  #warn(text: string): void {
    const { label } = this.#options;
    console.warn(`[wcv-proxy]${label ? ` [${label}]` : ''} ${text}`);
  }
}
