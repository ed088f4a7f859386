// Keeps one bot connected to the agent: polls, reconnects after a failure, and follows system sleep.
import { setTimeout as sleep } from 'node:timers/promises';
import type { Failure } from '../../contracts/ipc/index.ts';
import {
  WECHAT_OWNER_UNKNOWN,
  type WechatStartResult,
  type WechatStatus,
} from '../../contracts/ipc/wechat.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { OpenMessage } from '../im/chat-control.ts';
import { announce, type DueTask } from '../im/due-task.ts';
import { OpenItems } from '../im/open-items.ts';
import { type ParsedOutbound, parseKivoAgentOutbound } from '../im/outbound-files.ts';
import { getImTranslator } from '../im/texts.ts';
import {
  getOpenMessagesFile,
  readWechatConfig,
  readWechatToken,
  resolveRuntimeFromDisk,
  setWechatConfigEnabled,
  type WechatRuntimeConfig,
} from './config.ts';
import { pollLoop, type WechatInboundMessage } from './inbound.ts';
import { WechatMessageQueue } from './message-queue.ts';
import { getWechatSessionId, runAgent, type WechatBridgeContext } from './run-agent.ts';
import { sendWechatReply, sendWechatText } from './sender.ts';
import { isUnreachable, LoginExpiredError, ServiceDownError } from './wire.ts';

type WechatRecentMessage = WechatInboundMessage['ctx'] & {
  platform: 'wechat';
  messageId: string;
  text: string;
  ts: number;
};

interface SupervisorOptions {
  /** Throws while the agent engine is not running. */
  getBridgeContext(): WechatBridgeContext;
  onStatus(status: WechatStatus): void;
  firstReconnectDelayMs?: number;
  /** After these pauses, an answer that the service has refused is sent again. */
  answerRetriesMs?: readonly number[];
}

/** A message without an answer, or an answer that is not delivered yet. */
type Unanswered = WechatInboundMessage['ctx'] & { answer?: ParsedOutbound };

/** Lasts from a start until a stop or a change of account. */
interface Session {
  runtime: WechatRuntimeConfig;
  context: WechatBridgeContext;
  recentMessages: WechatRecentMessage[];
  /** Not answered yet. */
  openMessages: Map<WechatInboundMessage, OpenMessage>;
}

const WECHAT_RECENT_MESSAGE_LIMIT = 200;
const WECHAT_RECENT_MESSAGE_TEXT_LIMIT = 4000;
const MAX_RECONNECT_DELAY_MS = 60_000;
const ANSWER_RETRIES_MS = [600_000, 3_600_000];

export class WechatSupervisor {
  readonly #options: SupervisorOptions;
  readonly #queue = new WechatMessageQueue((message, signal) => this.#answer(message, signal));
  readonly #unanswered = new OpenItems<Unanswered>(getOpenMessagesFile());
  #status: WechatStatus = { state: 'idle' };
  #session: Session | undefined;
  /** Ends the poll loop and cancels its messages. A failed poll leaves them alone. */
  #work = new AbortController();
  /** Failed polls since the service last answered. */
  #attempt = 0;
  #reconnectTimer: NodeJS.Timeout | undefined;

  constructor(options: SupervisorOptions) {
    this.#options = options;
  }

  get status(): WechatStatus {
    return this.#status;
  }

  get accountId(): string | undefined {
    return this.#session?.runtime.accountId;
  }

  /** The only user whom the bot answers. Their id is also that of their chat. */
  get ownerId(): string | undefined {
    return this.#session?.runtime.userId;
  }

  /** Oldest first. */
  get recentMessages(): readonly WechatRecentMessage[] {
    return this.#session?.recentMessages ?? [];
  }

  /** Starts the saved login, in place of any other. */
  start(): WechatStartResult | Failure {
    const context = this.#options.getBridgeContext();
    const runtime = resolveRuntimeFromDisk();
    if (!runtime) return { ok: false, error: 'wechat credentials missing, scan QR first' };
    setWechatConfigEnabled(true);
    const { state } = this.#status;
    if (this.#session && isSameAccount(this.#session.runtime, runtime)) {
      Object.assign(this.#session, { runtime, context });
      if (this.#isActive) return { ok: true, state, skipped: 'already-running' };
    } else {
      this.#teardown();
      this.#session = { runtime, context, recentMessages: [], openMessages: new Map() };
      for (const { accountId, chatId, contextToken, answer } of this.#unanswered.takeLeft()) {
        if (accountId !== runtime.accountId || !chatId) continue;
        const ctx = { accountId, chatId, contextToken };
        if (answer) void this.#deliver(this.#session, { ...ctx, answer });
        else void this.#sayInterrupted(this.#session, ctx);
      }
    }
    if (state !== 'suspended') this.#connectAfresh();
    return { ok: true, state: this.#status.state };
  }

  autoStart(): WechatStartResult | Failure {
    const { state } = this.#status;
    if (this.#isActive) return { ok: true, state, skipped: 'already-running' };
    if (!readWechatConfig()?.enabled) return { ok: true, state, skipped: 'disabled' };
    return readWechatToken() ? this.start() : { ok: false, error: 'wechat token missing' };
  }

  /** Unless `persistDisabled` is false, the bot stays off after a restart. */
  stop({ persistDisabled = true } = {}): void {
    this.#teardown();
    this.#session = undefined;
    this.#setStatus({ state: 'stopped' });
    if (persistDisabled) setWechatConfigEnabled(false);
  }

  suspend(): void {
    if (!this.#session) return;
    this.#teardown();
    this.#setStatus({ state: 'suspended', attempt: this.#attempt });
  }

  resume(): void {
    if (this.#status.state === 'suspended') this.#connectAfresh();
  }

  /** Sends plain text: a file marker in it uploads nothing. */
  async sendText(chatId: string, text: string, contextToken: string | undefined): Promise<void> {
    if (!this.#session) throw new Error('微信未连接，请先在设置里扫码并启动微信机器人。');
    await sendWechatText({ runtime: this.#session.runtime, to: chatId, contextToken }, text);
  }

  /** As if its owner asked for it now. */
  async doTask(due: DueTask): Promise<void> {
    const session = this.#session;
    if (!session) throw new Error('the bot is off');
    const { accountId, userId: chatId = '' } = session.runtime;
    const contextToken = session.recentMessages.at(-1)?.contextToken;
    const ctx = { accountId, chatId, contextToken };
    await sendWechatText(senderOf(session, { ctx }), announce(due)).catch((error) => {
      // "connected" only says that the bot polls. Without a network, the agent could not do the task either.
      if (isUnreachable(error) || error instanceof ServiceDownError) throw error;
      console.warn('[wechat-bridge] a due task was not announced:', messageOf(error));
    });
    const { id: wechatMessageId, message: userText, holdsOthersText } = due;
    this.#receive(session, { wechatMessageId, userText, holdsOthersText, ctx }, '');
  }

  get #isActive(): boolean {
    return !['idle', 'stopped', 'error'].includes(this.#status.state);
  }

  #connectAfresh(): void {
    this.#attempt = 0;
    this.#connect();
  }

  #connect(): void {
    const session = this.#session;
    if (!session?.runtime.userId) {
      console.warn(`[wechat-bridge] ${WECHAT_OWNER_UNKNOWN}`);
      this.#setStatus({ state: 'error', error: WECHAT_OWNER_UNKNOWN });
      return;
    }
    const { signal } = this.#work;
    this.#setStatus({ state: 'connecting', attempt: this.#attempt });
    let polledWith = session.runtime;
    pollLoop({
      signal,
      getRuntime: () => (polledWith = session.runtime),
      onAnswered: () => (this.#attempt = 0),
      onArrival: (ctx) => this.#unanswered.add(ctx),
      onMessage: (message) => this.#receive(session, message),
    }).catch((error) => {
      if (signal.aborted) return;
      console.warn('[wechat-bridge] poll failed:', messageOf(error));
      // A new login expires the old token while its poll is still out.
      const isCurrent = polledWith.botToken === session.runtime.botToken;
      if (error instanceof LoginExpiredError && isCurrent) {
        this.#setStatus({ state: 'error', error: error.message });
      } else {
        this.#scheduleReconnect();
      }
    });
    this.#setStatus({ state: 'connected' });
  }

  /**
   * The message's own connection may have ended while its files were downloading. It then belongs to
   * the next one: the service will not deliver it again.
   */
  #receive(session: Session, message: WechatInboundMessage, ownWords = message.userText): void {
    const { userText, ctx } = message;
    if (session !== this.#session) return void this.#sayInterrupted(session, ctx);
    if (userText) remember(session.recentMessages, message);
    const open = userText && session.context.openMessage(getWechatSessionId(ctx), ownWords);
    if (!open) {
      this.#unanswered.delete(ctx);
      return;
    }
    const [earlier, ...others] = session.openMessages.keys();
    if (earlier && others.length === 0) void this.#sayThatItWaits(session, message, earlier);
    session.openMessages.set(message, open);
    this.#unanswered.add(ctx);
    this.#queue.enqueue(message, this.#work.signal).finally(() => {
      open.close();
      // Otherwise its notice is still on the way.
      if (session.openMessages.delete(message)) this.#unanswered.delete(ctx);
    });
  }

  /** Not at once: a photo and the words about it are two messages. */
  async #sayThatItWaits(session: Session, ...messages: WechatInboundMessage[]): Promise<void> {
    await sleep(session.context.waitingNoticeMs ?? 5000, undefined, { ref: false });
    const [message] = messages;
    if (!message || !messages.every((one) => session.openMessages.has(one))) return;
    const t = await getImTranslator();
    await sendWechatText(senderOf(session, message), t('im.waits')).catch((error) =>
      console.warn('[wechat-bridge] a notice was not sent:', messageOf(error)),
    );
  }

  /** Network failures are retried forever: a laptop may be offline for days. */
  #scheduleReconnect(): void {
    const { firstReconnectDelayMs = 1000 } = this.#options;
    const delayMs = Math.min(firstReconnectDelayMs * 2 ** this.#attempt, MAX_RECONNECT_DELAY_MS);
    this.#reconnectTimer = setTimeout(() => this.#connect(), delayMs);
    this.#setStatus({ state: 'reconnecting', attempt: ++this.#attempt });
  }

  /** Who waits for an answer learns that none will come. */
  #teardown(): void {
    for (const message of this.#session?.openMessages.keys() ?? []) {
      void this.#sayInterrupted(this.#session as Session, message.ctx);
    }
    this.#session?.openMessages.clear();
    clearTimeout(this.#reconnectTimer);
    this.#work.abort();
    this.#work = new AbortController();
  }

  async #answer(message: WechatInboundMessage, signal: AbortSignal): Promise<void> {
    const session = this.#session;
    const open = session?.openMessages.get(message);
    if (!session || !open) return;
    const reply = await runAgent(session.context, message, open, signal);
    if (reply === undefined) {
      // By the user's "stop", or a change of the model route, which ends every run.
      if (!signal.aborted)
        void sayEnded(session, message, open.signal.aborted ? 'im.cancelled' : 'im.interrupted');
      return;
    }
    // A sleep or stop that comes while the answer is being sent cancels nothing any more.
    session.openMessages.delete(message);
    const answer = parseKivoAgentOutbound(reply.text, reply.fileLimit);
    const unsent = { ...message.ctx, answer };
    this.#unanswered.replace(message.ctx, unsent);
    await this.#deliver(session, unsent);
  }

  /** This can take hours. If the program ends before, its next start delivers the answer. */
  async #deliver(
    session: Session,
    unsent: Unanswered & { answer: ParsedOutbound },
    [retryMs, ...laterRetries] = this.#options.answerRetriesMs ?? ANSWER_RETRIES_MS,
  ): Promise<void> {
    this.#unanswered.add(unsent);
    const recipient = { ...senderOf(session, { ctx: unsent }), outlivesOutages: true };
    try {
      await sendWechatReply(recipient, unsent.answer).catch((error) =>
        sendWechatText(recipient, `[error] ${messageOf(error)}`),
      );
    } catch (error) {
      console.error('[wechat-bridge] error reply failed:', messageOf(error));
      // The chat's next messages don't wait for it. If the bot is off by then, it goes out at the program's
      // next start.
      const retry = () =>
        session === this.#session && void this.#deliver(session, unsent, laterRetries);
      if (retryMs !== undefined) return void setTimeout(retry, retryMs).unref();
    }
    this.#unanswered.delete(unsent);
  }

  async #sayInterrupted(session: Session, ctx: WechatInboundMessage['ctx']): Promise<void> {
    this.#unanswered.add(ctx);
    await sayEnded(session, { ctx });
    this.#unanswered.delete(ctx);
  }

  #setStatus(status: WechatStatus): void {
    this.#status = status;
    this.#options.onStatus(status);
  }
}

const senderOf = ({ runtime }: Session, { ctx }: Pick<WechatInboundMessage, 'ctx'>) => ({
  runtime,
  to: ctx.chatId,
  contextToken: ctx.contextToken,
});

async function sayEnded(
  session: Session,
  message: Pick<WechatInboundMessage, 'ctx'>,
  text: 'im.cancelled' | 'im.interrupted' = 'im.interrupted',
) {
  const recipient = { ...senderOf(session, message), outlivesOutages: true };
  const t = await getImTranslator();
  await sendWechatText(recipient, t(text)).catch((error) =>
    console.warn('[wechat-bridge] a chat was not told of a cancellation:', messageOf(error)),
  );
}

const isSameAccount = (one: WechatRuntimeConfig, other: WechatRuntimeConfig) =>
  one.accountId === other.accountId && one.baseUrl === other.baseUrl;

function remember(ring: WechatRecentMessage[], message: WechatInboundMessage): void {
  ring.push({
    platform: 'wechat',
    messageId: message.wechatMessageId,
    ...message.ctx,
    text: message.userText.slice(0, WECHAT_RECENT_MESSAGE_TEXT_LIMIT),
    ts: Date.now(),
  });
  if (ring.length > WECHAT_RECENT_MESSAGE_LIMIT) ring.shift();
}
