import type { Frame, Listens, PageEvents } from '../interface.ts';

const maxHeldMessages = 1000;

/**
 * Sends to the current document of a page with a bridge script. A document connects over its own
 * socket, possibly after it has loaded: messages wait for that instead of getting lost.
 */
export class TopFrame {
  #frame: Frame | undefined;
  /** The frame that was current when the latest navigation began. */
  #leaving: Frame | undefined;
  #held: [channel: string, payload: unknown][] | undefined;

  constructor(page: Listens<PageEvents>) {
    page.on('load-started', () => {
      this.#leaving = this.#frame;
    });
    page.on('navigated', ({ isSamePage }) => {
      const hasConnected = this.#frame?.isAlive() && this.#frame !== this.#leaving;
      if (!isSamePage && !hasConnected) this.#held = [];
    });
    for (const event of ['crashed', 'destroyed'] as const) {
      page.on(event, () => {
        this.#held = undefined;
      });
    }
  }

  connect(frame: Frame): void {
    const held = this.#held ?? [];
    this.#frame = frame;
    this.#held = undefined;
    for (const [channel, payload] of held) frame.send(channel, payload);
  }

  send(channel: string, payload: unknown): boolean {
    if (!this.#held) return this.#frame?.send(channel, payload) ?? false;
    return this.#held.length < maxHeldMessages && this.#held.push([channel, payload]) > 0;
  }
}
