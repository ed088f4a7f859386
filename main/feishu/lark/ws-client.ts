// The connection on which a bot's messages arrive. It never reconnects by itself.
import type { FeishuMention } from '../../../contracts/ipc/feishu.ts';

export interface FeishuMessageCtx {
  accountId: string;
  chatId: string;
  threadId?: string;
  rootId?: string;
  senderOpenId?: string;
  senderName?: string;
  chatType?: 'group' | 'p2p';
  mentions?: FeishuMention[];
}

export interface FeishuInboundMessage {
  feishuMessageId: string;
  userText: string;
  /** The message that this one replies to, if the bot's owner wrote it. */
  parentText?: string;
  /** The text quotes messages of somebody other than its sender. */
  quotesOthers?: boolean;
  /** In epoch milliseconds. The platform keeps messages for a computer that sleeps. */
  writtenAt: number;
  ctx: FeishuMessageCtx;
}

export interface FeishuWSEvents {
  /** The owner has written in their own chat. Its files can take minutes, and it will not arrive again. */
  arrival: [chatId: string, whenRead: Promise<unknown>];
  message: [message: FeishuInboundMessage];
  /** The stream is lost. */
  disconnect: [];
  error: [error: Error];
}

export interface FeishuWSClient {
  /** Resolves when the stream is ready. */
  connect(signal: AbortSignal): Promise<void>;
  disconnect(): void;
  on<E extends keyof FeishuWSEvents>(event: E, handler: (...args: FeishuWSEvents[E]) => void): void;
}

/** The platform has rejected the app or its secret, so retrying will not help. */
export class CredentialsRefusedError extends Error {}
