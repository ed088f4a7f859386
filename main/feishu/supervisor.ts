// Keeps one bot connected to the agent: connects, reconnects after a loss, and follows system sleep.
import {
  createCardChannelFromSend,
  createFeishuBridge,
  type DispatchRequest,
  type FeishuBridge,
  getCachedAppOwner,
} from '@kivostrell/feishu-bridge';
import type {
  FeishuMessageEvent,
  FeishuRuntimeConfig,
  FeishuStartResult,
  FeishuStatus,
} from '../../contracts/ipc/feishu.ts';
import type { Failure } from '../../contracts/ipc/index.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { ImBridgeContext } from '../im/bridge-context.ts';
import { announce, type DueTask } from '../im/due-task.ts';
import { OpenItems } from '../im/open-items.ts';
import { noticeSleep } from '../im/power.ts';
import { ReceivedMessages } from '../im/received-messages.ts';
import { getImTranslator } from '../im/texts.ts';
import {
  getFeishuFile,
  getOwnerCacheFile,
  readFeishuConfig,
  readSavedRuntime,
  setFeishuConfigEnabled,
  writeFeishuConfig,
} from './config.ts';
import { Inbox } from './inbox.ts';
import { makeLarkClient } from './lark/client.ts';
import { buildMarkdownContent, createMessage } from './lark/messages.ts';
import { createLarkSender, finishReply, type OpenReply } from './lark/sender.ts';
import { createLarkWSClient } from './lark/ws-adapter.ts';
import {
  CredentialsRefusedError,
  type FeishuInboundMessage,
  type FeishuWSClient,
} from './lark/ws-client.ts';
import { instructionsOf, readTeamConfig } from './team-config.ts';

interface SupervisorOptions {
  /** Throws while the agent engine is not running. */
  getBridgeContext(): ImBridgeContext;
  onStatus(status: FeishuStatus): void;
  onEvent(event: FeishuMessageEvent): void;
  /** A start has stored these credentials, or a stop has dropped them. */
  onRuntimeChanged(runtime: FeishuRuntimeConfig | undefined): void;
  firstReconnectDelayMs?: number;
}

/** What one connect attempt has built. */
interface Link {
  attempt: AbortController;
  client?: FeishuWSClient;
}

const MAX_RECONNECT_DELAY_MS = 60_000;
/** Network failures are retried forever: a laptop may be offline for days. */
const MAX_REFUSALS = 3;

export class FeishuSupervisor {
  readonly inbox: Inbox;
  readonly #options: SupervisorOptions;
  #status: FeishuStatus = { state: 'idle' };
  #session: { runtime: FeishuRuntimeConfig; context: ImBridgeContext } | undefined;
  #link: Link | undefined;
  /** Answers go out over HTTP, so it outlives a lost link. */
  #bridge: FeishuBridge | undefined;
  #attempt = 0;
  #refusals = 0;
  #reconnectTimer: NodeJS.Timeout | undefined;
  /** Settles when every earlier bridge has stopped. */
  #closing = Promise.resolve();
  /** Cancels the answers that a stop is still waiting for. */
  #drain = new AbortController();
  /** Messages whose connection was lost while their files were downloading. */
  #held: FeishuInboundMessage[] = [];
  readonly #openReplies = new OpenItems<OpenReply>(getFeishuFile('open-replies.json'));
  readonly #received = new ReceivedMessages(getFeishuFile('received-messages.json'));

  constructor(options: SupervisorOptions) {
    this.#options = options;
    this.inbox = new Inbox(options.onEvent);
  }

  get status(): FeishuStatus {
    return this.#status;
  }

  /** Set from a start until the stop, whatever the state of the connection. */
  get runtime(): FeishuRuntimeConfig | undefined {
    return this.#session?.runtime;
  }

  /** Resolves after the first connect attempt. */
  async start(runtime: FeishuRuntimeConfig): Promise<FeishuStartResult> {
    const context = this.#options.getBridgeContext();
    writeFeishuConfig({ ...runtime, enabled: true });
    const isRunning = this.#isRunning(runtime);
    if (!isSameBot(this.runtime, runtime)) this.#forgetMessages();
    // An open link holds this object, so its replies use a new secret at once.
    const kept = isRunning ? this.runtime : undefined;
    this.#session = { runtime: Object.assign(kept ?? {}, runtime), context };
    this.#options.onRuntimeChanged(runtime);
    if (isRunning) return { ok: true, state: this.#status.state, skipped: 'already-running' };
    if (this.#status.state !== 'suspended') await this.#connectAfresh();
    return { ok: true, state: this.#status.state };
  }

  /** Starts the saved bot if it is enabled, in place of any other. */
  async autoStart(): Promise<FeishuStartResult | Failure> {
    const { state } = this.#status;
    if (!readFeishuConfig()?.enabled) return { ok: true, state, skipped: 'disabled' };
    const runtime = readSavedRuntime();
    if (!runtime) return { ok: false, error: 'feishu app secret missing' };
    if (this.#isRunning(runtime)) return { ok: true, state, skipped: 'already-running' };
    return this.start(runtime);
  }

  /**
   * Unless `persistDisabled` is false, the bot stays off for good. Its runs execute commands unasked,
   * so the user's stop cancels them; at a quit they may still finish.
   */
  async stop({ persistDisabled = true } = {}): Promise<void> {
    this.#setStatus({ state: 'stopped' });
    const closed = this.#teardown({ cancelsRuns: persistDisabled });
    this.#session = undefined;
    this.#forgetMessages();
    this.#options.onRuntimeChanged(undefined);
    if (persistDisabled) setFeishuConfigEnabled(false);
    await closed;
  }

  suspend(): void {
    if (this.#status.state === 'idle' || this.#status.state === 'stopped') return;
    this.#setStatus({ state: 'suspended', attempt: this.#attempt });
    void this.#teardown({ cancelsRuns: true });
  }

  async resume(): Promise<void> {
    if (this.#status.state === 'suspended') await this.#connectAfresh();
  }

  /** As if its owner asked for it now. */
  async doTask(due: DueTask): Promise<void> {
    const [runtime, bridge] = [this.runtime, this.#bridge];
    const owner = runtime && (await this.#resolveOwner(runtime));
    if (!owner || !bridge) throw new Error('the bot cannot reach its owner');
    const { chatId } = await createMessage(makeLarkClient(runtime), {
      receiveId: owner,
      receiveIdType: 'open_id',
      type: 'post',
      content: buildMarkdownContent(announce(due)),
      uuid: due.id,
    });
    const { id: feishuMessageId, message, holdsOthersText } = due;
    this.#dispatchOnce(bridge, {
      ctx: { chatId, chatType: 'p2p', senderOpenId: owner },
      feishuMessageId,
      userText: message,
      ownWords: '',
      ...(holdsOthersText && { heldText: ['outside'] }),
    });
  }

  #isRunning(runtime: FeishuRuntimeConfig): boolean {
    const isActive = !['idle', 'stopped', 'error'].includes(this.#status.state);
    return isActive && isSameBot(this.runtime, runtime);
  }

  #forgetMessages(): void {
    this.inbox.clear();
    this.#held = [];
  }

  #connectAfresh(): Promise<void> {
    this.#attempt = 0;
    this.#refusals = 0;
    void this.#teardown({ cancelsRuns: true });
    return this.#connect();
  }

  async #connect(): Promise<void> {
    if (!this.#session) return;
    const { runtime, context } = this.#session;
    this.#disconnect();
    const link: Link = { attempt: new AbortController() };
    const { signal } = link.attempt;
    this.#link = link;
    this.#setStatus({ state: 'connecting', attempt: this.#attempt });
    try {
      await this.#closing;
      signal.throwIfAborted();
      link.client = createLarkWSClient(runtime);
      link.client.on('arrival', (chatId, whenRead) => {
        const unread = { appId: runtime.appId, chatId };
        this.#openReplies.add(unread);
        void whenRead.finally(() => this.#openReplies.delete(unread));
      });
      link.client.on('message', (message) => this.#route(runtime, message));
      link.client.on('disconnect', () => signal.aborted || this.#scheduleReconnect());
      link.client.on('error', (error) => console.warn('[feishu-bridge] WS error:', error.message));
      await link.client.connect(signal);
      signal.throwIfAborted();
    } catch (error) {
      if (!signal.aborted) this.#onConnectFailed(error);
      return;
    }

    const resolveOwner = () => this.#resolveOwner(runtime);
    if (!this.#bridge) {
      this.#bridge = createFeishuBridge({
        ...context,
        cardChannel: createCardChannelFromSend(
          createLarkSender(runtime, undefined, this.#openReplies).send,
        ),
        resolveOwner,
        getNotices,
        getInstructions: () => instructionsOf(readTeamConfig()),
      });
      this.#bridge.start();
    }
    this.#attempt = 0;
    this.#refusals = 0;
    this.#setStatus({ state: 'connected' });
    // Tell the user now, not at the first message, if nobody will be answered.
    void resolveOwner();
    for (const left of this.#openReplies.takeLeft()) {
      if (left.appId === runtime.appId) {
        void finishReply(runtime, left as OpenReply, this.#openReplies);
      }
    }
    for (const message of this.#held.splice(0)) this.#route(runtime, message);
  }

  #onConnectFailed(error: unknown): void {
    console.warn('[feishu-bridge] connect failed:', messageOf(error));
    if (error instanceof CredentialsRefusedError && ++this.#refusals >= MAX_REFUSALS) {
      void this.#teardown({ cancelsRuns: true });
      this.#setStatus({ state: 'error', error: error.message });
    } else {
      this.#scheduleReconnect();
    }
  }

  #scheduleReconnect(): void {
    this.#disconnect();
    const { firstReconnectDelayMs = 1000 } = this.#options;
    const delayMs = Math.min(firstReconnectDelayMs * 2 ** this.#attempt, MAX_RECONNECT_DELAY_MS);
    this.#reconnectTimer = setTimeout(() => void this.#connect(), delayMs);
    this.#setStatus({ state: 'reconnecting', attempt: ++this.#attempt });
  }

  /** Ends the current attempt and any pending reconnect. What runs goes on. */
  #disconnect(): void {
    clearTimeout(this.#reconnectTimer);
    this.#link?.attempt.abort();
    this.#link?.client?.disconnect();
    this.#link = undefined;
  }

  #teardown({ cancelsRuns }: { cancelsRuns: boolean }): Promise<void> {
    // The platform resends what arrives while no socket is open, but not what we have confirmed. So the
    // socket closes before the answers have drained.
    this.#disconnect();
    const { signal } = this.#drain;
    if (cancelsRuns) {
      this.#drain.abort();
      this.#drain = new AbortController();
    }
    this.#closing = Promise.allSettled([this.#closing, this.#bridge?.stop(signal)]).then(() => {});
    this.#bridge = undefined;
    return this.#closing;
  }

  #route(receivedBy: FeishuRuntimeConfig, message: FeishuInboundMessage): void {
    if (!isSameBot(this.runtime, receivedBy)) return;
    noticeSleep();
    const bridge = this.#bridge;
    if (!bridge) {
      this.#held.push(message);
      return;
    }
    const text = this.inbox.receive(message);
    if (!text) return;
    this.#dispatchOnce(bridge, {
      ...message,
      ...text,
      // In a chat of their own, the owner has passed it on like any file, and nobody else reads the answer.
      ...(text.quotesOthers && {
        heldText: [message.ctx.chatType === 'p2p' ? 'outside' : 'people'],
      }),
    });
  }

  #dispatchOnce(bridge: FeishuBridge, request: DispatchRequest): void {
    if (!this.#received.note(request.feishuMessageId)) return;
    bridge
      .dispatch(request)
      .completion.catch((error) =>
        console.error('[feishu-bridge] dispatch failed:', messageOf(error)),
      );
  }

  async #resolveOwner(runtime: FeishuRuntimeConfig) {
    const owner = await resolveBotOwner(runtime);
    const status = this.#status;
    if (
      runtime === this.runtime &&
      status.state === 'connected' &&
      !owner !== !!status.ownerUnknown
    ) {
      this.#setStatus({ state: 'connected', ...(!owner && { ownerUnknown: true }) });
    }
    return owner;
  }

  #setStatus(status: FeishuStatus): void {
    this.#status = status;
    this.#options.onStatus(status);
  }
}

async function getNotices() {
  const t = await getImTranslator();
  return {
    waits: t('im.waits'),
    slowModel: t('im.slowModel'),
    unfinished: t('im.unfinished'),
  };
}

export const resolveBotOwner = (runtime: FeishuRuntimeConfig) =>
  getCachedAppOwner(makeLarkClient(runtime), runtime.appId, getOwnerCacheFile());

const isSameBot = (one: FeishuRuntimeConfig | undefined, other: FeishuRuntimeConfig) =>
  one?.accountId === other.accountId && one.appId === other.appId && one.domain === other.domain;
