import { messageOf } from '../../contracts/message-of.ts';
import { ReceivedMessages } from '../im/received-messages.ts';
import { getReceivedMessagesFile } from './config.ts';
import type { WechatInboundMessage } from './inbound.ts';
import { getWechatSessionId } from './run-agent.ts';

type Dispatch = (message: WechatInboundMessage, signal: AbortSignal) => Promise<void>;

/** Dispatches each message once, and those of one chat one after the other. */
export class WechatMessageQueue {
  readonly #dispatch: Dispatch;
  /** By session. It outlives a connection, whose last run may still be ending. */
  readonly #tails = new Map<string, Promise<void>>();
  readonly #received = new ReceivedMessages(getReceivedMessagesFile());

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
        const isNew = this.#received.note(`${message.ctx.accountId} ${message.wechatMessageId}`);
        if (isNew && !signal.aborted) await this.#dispatch(message, signal);
      })
      .catch((error) => console.error('[wechat-bridge] dispatch failed:', messageOf(error)))
      .finally(() => {
        if (this.#tails.get(sessionId) === task) this.#tails.delete(sessionId);
      });
    this.#tails.set(sessionId, task);
    return task;
  }
}
