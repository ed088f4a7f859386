// The SDK's event client behind the `FeishuWSClient` interface.
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { extractLarkApiCode, getCachedAppOwner, LARK_ERROR } from '@kivostrell/feishu-bridge';
import { findProxyAgent } from '@kivostrell/kivoagent/model/proxy';
import type { WSClient } from '@larksuiteoapi/node-sdk';
import { messageOf } from '../../../contracts/message-of.ts';
import {
  DEFAULT_ACCOUNT_ID,
  type FeishuCredentials,
  getOwnerCacheFile,
  getServiceOrigin,
  readFeishuSecret,
} from '../config.ts';
import { listChatMembers } from './chats.ts';
import { type LarkRestClient, makeLarkClient, TENANT_TOKEN_REFUSED } from './client.ts';
import { extractInboundText, isPassedOn, type RawMessage, readParent } from './inbound-text.ts';
import { larkSdk, SDK_SOURCE, silentLogger } from './sdk.ts';
import {
  CredentialsRefusedError,
  type FeishuInboundMessage,
  type FeishuWSClient,
  type FeishuWSEvents,
} from './ws-client.ts';

interface MessageEvent {
  sender?: { sender_id?: { open_id?: string } };
  message?: Omit<RawMessage, 'mentions'> & {
    chat_id: string;
    chat_type?: string;
    thread_id?: string;
    root_id?: string;
    parent_id?: string;
    /** In epoch milliseconds. */
    create_time?: string;
    mentions?: { key?: string; name?: string; id?: { open_id?: string } }[];
  };
}

const CONNECT_TIMEOUT_MS = 45_000;
const HANDSHAKE_TIMEOUT_MS = 15_000;
const PING_TIMEOUT_SEC = 30;
const STATUS_POLL_MS = 500;
/** A slower download no longer holds up the sender's next message. */
const MAX_HOLD_MS = 10_000;
/** The SDK ignores a start with any other id, and reports nothing. */
const APP_ID = /^cli_[0-9a-f]{16}$/i;
/** The platform is busy, or the app has too many connections. */
const TEMPORARY_REFUSAL_CODES = ['1', '1000040350'];

let cardActionHandler: ((event: unknown) => unknown) | undefined;

/** The handler receives the card clicks of every connection, present and future. */
export function setCardActionHandler(handler: (event: unknown) => unknown): void {
  cardActionHandler = handler;
}

export const createLarkWSClient = (credentials: FeishuCredentials): FeishuWSClient =>
  new LarkWSAdapter(credentials);

class LarkWSAdapter implements FeishuWSClient {
  readonly #credentials: FeishuCredentials;
  readonly #client: LarkRestClient;
  // An "error" without a listener would end the process.
  readonly #events = new EventEmitter().on('error', () => {});
  /** An empty name marks a failed lookup, or a sender whom it did not name. */
  readonly #memberNames = new Map<string, string>();
  /** By chat and sender: settles when the last message has been emitted, or has failed. */
  readonly #lastMessages = new Map<string, Promise<unknown>>();
  #hasWarnedOfScope = false;
  #socket: WSClient | undefined;
  #statusTimer: NodeJS.Timeout | undefined;

  constructor(credentials: FeishuCredentials) {
    this.#credentials = credentials;
    this.#client = makeLarkClient(credentials);
  }

  on<E extends keyof FeishuWSEvents>(event: E, handler: (...args: FeishuWSEvents[E]) => void) {
    this.#events.on(event, handler as (...args: unknown[]) => void);
  }

  async connect(signal: AbortSignal): Promise<void> {
    const { appId, appSecret, domain } = this.#credentials;
    if (!APP_ID.test(appId)) {
      throw new CredentialsRefusedError('invalid App ID: expected "cli_" and 16 hex digits');
    }
    const sdk = await larkSdk.load();
    const origin = getServiceOrigin(domain, 'API');
    // The platform names the event server only later, in the same domain.
    const agent = await findProxyAgent(new URL(origin));
    if (signal.aborted) throw new Error('aborted');

    const ready = Promise.withResolvers<void>();
    let networkProblem: string | undefined;
    const socket = new sdk.WSClient({
      appId,
      appSecret,
      domain: origin,
      agent,
      autoReconnect: false,
      source: SDK_SOURCE,
      handshakeTimeoutMs: HANDSHAKE_TIMEOUT_MS,
      wsConfig: { pingTimeout: PING_TIMEOUT_SEC },
      logger: {
        ...silentLogger,
        // Only the log says why a connection failed.
        error([, text]: unknown[]) {
          if (typeof text === 'string') networkProblem ??= text;
        },
      },
      onReady: ready.resolve,
      onError: (error) => ready.reject(toConnectError(error, networkProblem)),
    });
    this.#socket = socket;

    const onAbort = () => ready.reject(new Error('aborted'));
    signal.addEventListener('abort', onAbort, { once: true });
    const limit = setTimeout(
      () => ready.reject(new Error('connection timed out')),
      CONNECT_TIMEOUT_MS,
    );
    try {
      socket.start({ eventDispatcher: this.#createDispatcher(sdk) }).catch(ready.reject);
      await ready.promise;
    } finally {
      clearTimeout(limit);
      signal.removeEventListener('abort', onAbort);
    }

    // With its reconnection off, the SDK calls no hook when an open connection is lost.
    this.#statusTimer = setInterval(() => {
      if (socket.getConnectionStatus().state === 'connected') return;
      clearInterval(this.#statusTimer);
      this.#events.emit('disconnect');
    }, STATUS_POLL_MS).unref();
  }

  disconnect(): void {
    clearInterval(this.#statusTimer);
    this.#socket?.close({ force: true });
  }

  /** The handlers return at once: the platform redelivers an event that is not confirmed in 3 s. */
  #createDispatcher({ EventDispatcher }: Awaited<ReturnType<typeof larkSdk.load>>) {
    return new EventDispatcher({
      verificationToken: readFeishuSecret('verify-token') ?? undefined,
      encryptKey: readFeishuSecret('encrypt-key') ?? undefined,
      logger: silentLogger,
    }).register({
      'im.message.receive_v1': (event) => {
        this.#receive(event);
      },
      'card.action.trigger': (event: unknown) => {
        Promise.try(() => cardActionHandler?.(event)).catch((error) =>
          console.warn('[feishu-outbound] card.action.trigger handler error', messageOf(error)),
        );
      },
    });
  }

  /** People send a file and then a question about it, which must not arrive first. */
  #receive(event: MessageEvent): void {
    const key = `${event.message?.chat_id} ${event.sender?.sender_id?.open_id}`;
    const previous = this.#lastMessages.get(key);
    const delivery = this.#read(event)
      .then(async (inbound) => {
        if (previous) await Promise.race([previous, sleep(MAX_HOLD_MS, undefined, { ref: false })]);
        if (inbound) this.#events.emit('message', inbound);
      })
      .catch((error) => this.#events.emit('error', error))
      .finally(() => {
        if (this.#lastMessages.get(key) === delivery) this.#lastMessages.delete(key);
      });
    this.#lastMessages.set(key, delivery);
    const { chat_id: chatId, chat_type: chatType } = event.message ?? {};
    if (!chatId || chatType !== 'p2p') return;
    void this.#isOwner(event.sender?.sender_id?.open_id).then(
      (isOwner) => isOwner && this.#events.emit('arrival', chatId, delivery),
    );
  }

  async #read({ message, sender }: MessageEvent): Promise<FeishuInboundMessage | undefined> {
    if (!message) return undefined;
    const { chat_id: chatId, chat_type: chatType, thread_id: threadId, root_id: rootId } = message;
    const senderOpenId = sender?.sender_id?.open_id;
    const isFromOwner = () => this.#isOwner(senderOpenId);
    const [senderName, userText, parent] = await Promise.all([
      senderOpenId && this.#resolveSenderName(chatId, senderOpenId),
      extractInboundText(this.#client, message, isFromOwner),
      message.parent_id &&
        (await isFromOwner()) &&
        readParent(this.#client, message.parent_id, isFromOwner),
    ]);
    const isOwnParent =
      !parent ||
      parent.isUnread ||
      parent.senderId === this.#credentials.appId ||
      (parent.senderId === senderOpenId && !parent.isPassedOn);
    const mentions = (message.mentions ?? []).flatMap(({ id, name }) =>
      id?.open_id ? [{ openId: id.open_id, name }] : [],
    );
    return {
      feishuMessageId: message.message_id,
      userText,
      ...(parent && { parentText: parent.text }),
      quotesOthers: isPassedOn(message) || !isOwnParent,
      writtenAt: Number(message.create_time) || Date.now(),
      ctx: {
        accountId: DEFAULT_ACCOUNT_ID,
        chatId,
        mentions,
        ...((chatType === 'group' || chatType === 'p2p') && { chatType }),
        ...(threadId && { threadId }),
        ...(rootId && { rootId }),
        ...(senderOpenId && { senderOpenId }),
        ...(senderName && { senderName }),
      },
    };
  }

  async #isOwner(openId: string | undefined): Promise<boolean> {
    const { appId } = this.#credentials;
    return (
      !!openId && openId === (await getCachedAppOwner(this.#client, appId, getOwnerCacheFile()))
    );
  }

  async #resolveSenderName(chatId: string, openId: string): Promise<string | undefined> {
    if (this.#memberNames.has(openId)) return this.#memberNames.get(openId);
    try {
      const { members } = await listChatMembers(this.#client, chatId, { pageSize: 100 });
      for (const { memberId, name } of members) this.#memberNames.set(memberId, name);
    } catch (error) {
      this.#reportLookupFailure(error);
    }
    // A large group's list doesn't hold everyone, and each lookup holds up a message.
    const name = this.#memberNames.get(openId) ?? '';
    this.#memberNames.set(openId, name);
    return name;
  }

  #reportLookupFailure(error: unknown): void {
    if (this.#hasWarnedOfScope) return;
    const code = extractLarkApiCode(error);
    if (code !== LARK_ERROR.APP_SCOPE_MISSING && code !== TENANT_TOKEN_REFUSED) {
      console.error('[lark-ws-adapter] resolveSenderName failed:', messageOf(error));
      return;
    }
    this.#hasWarnedOfScope = true;
    console.warn(
      '[lark-ws-adapter] chatMembers API requires tenant-level scope im:chat:readonly.\n' +
        '  This is separate from bot permissions (机器人权限).\n' +
        '  Enable it at: 飞书开放平台 → 应用 → 权限管理 → 搜索 im:chat:readonly → 开通 → 发布新版本',
    );
  }
}

function toConnectError(error: Error, networkProblem: string | undefined): Error {
  const [, code, reason] = /code=(\d+), msg=(.*)/s.exec(error.message) ?? [];
  if (!code) return new Error(networkProblem ?? error.message);
  const message = `${reason} (code ${code})`;
  return TEMPORARY_REFUSAL_CODES.includes(code)
    ? new Error(message)
    : new CredentialsRefusedError(message);
}
