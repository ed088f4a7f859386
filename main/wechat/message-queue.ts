import { messageOf } from '../../contracts/message-of.ts';
import type { WechatInboundMessage } from './inbound.ts';
import { getWechatSessionId } from './run-agent.ts';

const SEEN_LIMIT = 500;

type Dispatch = (message: WechatInboundMessage, signal: AbortSignal) => Promise<void>;

/** Dispatches each message once, and those of one chat one after the other. */
export class WechatMessageQueue {
  readonly #dispatch: Dispatch;
  /** By session. It outlives a connection, whose last run may still be ending. */
  readonly #tails = new Map<string, Promise<void>>();
  readonly #seen = new Set<string>();

  constructor(dispatch: Dispatch) {
    this.#dispatch = dispatch;
  }

  /**
   * The message is skipped, for good, if the signal has aborted by its turn. Resolves when it is
   * done with.
   */
  enqueue(message: WechatInboundMessage, signal: AbortSignal): Promise<void> {
    const sessionId = getWechatSessionId(message.ctx);
    const task = Promise.resolve(this.#tails.get(sessionId))
      .then(async () => {
        if (this.#markSeen(message) && !signal.aborted) await this.#dispatch(message, signal);
      })
      .catch((error) => console.error('[wechat-bridge] dispatch failed:', messageOf(error)))
      .finally(() => {
        if (this.#tails.get(sessionId) === task) this.#tails.delete(sessionId);
      });
    this.#tails.set(sessionId, task);
    return task;
  }

  /** False if it was seen before. */
  #markSeen({ wechatMessageId, ctx }: WechatInboundMessage): boolean {
    const key = `${ctx.accountId} ${wechatMessageId}`;
    if (this.#seen.has(key)) return false;
    const [oldest = ''] = this.#seen.add(key);
    if (this.#seen.size > SEEN_LIMIT) this.#seen.delete(oldest);
    return true;
  }
}
