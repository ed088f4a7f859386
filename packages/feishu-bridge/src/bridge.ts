import type { KivoAgentEvent, RunRequest } from '@kivostrell/kivoagent';
import type { FileLimit } from '@kivostrell/kivoagent/events';
import { noFiles } from '@kivostrell/kivoagent/files/file-limit';
import type { CardChannel, ChannelThreadingToolContext } from './card-channel.ts';
import { formatLarkError } from './lark-errors.ts';

export interface FeishuBridgeConfig {
  engine: { run(request: RunRequest & { command?: unknown }): AsyncIterable<KivoAgentEvent> };
  kivoAppId: string;
  appDir: string;
  workspaceDir: string;
  /** After this long without a sign of the model, the chat is told that it is slow. */
  firstTokenTimeoutMs?: number;
  cardChannel: CardChannel;
  /** The open id of the only user who may run the agent. Never rejects. */
  resolveOwner(): Promise<string | undefined>;
  getInstructions?(): string | undefined;
  /** Takes a message of the owner. Undefined if it only says "stop", and has ended the others. */
  openMessage(sessionId: string, ownWords: string): OpenMessage | undefined;
  /** Never rejects. */
  getNotices(): Promise<Notices>;
}

/** What the bot itself writes. */
interface Notices {
  /** To a message that has to wait for an earlier one. */
  waits: string;
  slowModel: string;
  unfinished: string;
}

interface OpenMessage {
  signal: AbortSignal;
  /** What it may ask of the host. */
  command?: unknown;
  close(): void;
}

export interface DispatchRequest {
  ctx: ChannelThreadingToolContext & {
    senderOpenId?: string | undefined;
    chatType?: 'group' | 'p2p';
  };
  feishuMessageId: string;
  /** What the agent gets: the message, and what the host adds to it. */
  userText: string;
  /** What its sender has written. */
  ownWords: string;
  /** Whose text it holds, besides its sender's. */
  heldText?: RunRequest['heldText'];
  writtenAt?: number;
}

export interface DispatchResult {
  status: 'accepted' | 'duplicate' | 'stopped';
  /** Resolves when the reply has been sent, or the sender was refused. */
  completion: Promise<void>;
}

export interface FeishuBridge {
  start(): void;
  /** Waits for all answers. Once the signal aborts, it cancels them instead. */
  stop(signal: AbortSignal): Promise<void>;
  dispatch(request: DispatchRequest): DispatchResult;
}

export function createFeishuBridge(config: FeishuBridgeConfig): FeishuBridge {
  const { cardChannel } = config;
  const cancellation = new AbortController();
  /** By session: settles when its last queued run has left the engine. */
  const queues = new Map<string, Promise<unknown>>();
  const completions = new Set<Promise<void>>();
  let isRunning = false;

  function dispatch(request: DispatchRequest): DispatchResult {
    if (!isRunning) return { status: 'stopped', completion: Promise.resolve() };
    if (cardChannel.isDuplicate(request.feishuMessageId)) {
      return { status: 'duplicate', completion: Promise.resolve() };
    }
    const { chatId, threadId } = request.ctx;
    const sessionId = ['feishu', chatId, threadId].filter(Boolean).join('-');

    // A message that has to wait gets its placeholder at once.
    const earlier = queues.get(sessionId);
    const opened = isFromOwner(request).then(async (isAdmitted) => {
      const message = isAdmitted && config.openMessage(sessionId, request.ownWords);
      if (!message) return undefined;
      const cardId = cardChannel.postPlaceholder(request.ctx);
      if (earlier) cardChannel.editCard(cardId, (await config.getNotices()).waits);
      return { ...message, cardId };
    });
    const run = Promise.all([opened, earlier]).then(async ([message]) => {
      if (!message) return undefined;
      return { ...message, answer: await runAgent(request, sessionId, message) };
    });
    queues.set(sessionId, run);

    const completion = run
      .then(async (reply) => {
        if (queues.get(sessionId) === run) queues.delete(sessionId);
        if (!reply) return;
        const { cardId, answer, signal, close } = reply;
        if (answer) await cardChannel.finalizeCard(cardId, answer.text, answer.fileLimit);
        else await cardChannel.cancelCard(cardId, signal.aborted ? 'cancel' : 'interrupt');
        close();
      })
      .finally(() => completions.delete(completion));
    completions.add(completion);
    return { status: 'accepted', completion };
  }

  async function isFromOwner({ ctx, feishuMessageId }: DispatchRequest): Promise<boolean> {
    const owner = await config.resolveOwner();
    if (owner && owner === ctx.senderOpenId) return true;
    const reason = owner ? 'its sender does not own the bot' : 'the owner of the bot is unknown';
    console.warn(`[feishu-bridge] ignored message ${feishuMessageId}: ${reason}`);
    return false;
  }

  /** Resolves to the answer to show, or to undefined if the run was cancelled. Never rejects. */
  async function runAgent(
    request: DispatchRequest,
    sessionId: string,
    { cardId, command, signal: stopped }: OpenMessage & { cardId: string },
  ) {
    const signal = AbortSignal.any([cancellation.signal, stopped]);
    const notices = await config.getNotices();
    if (signal.aborted) return undefined;
    const watchdog = setTimeout(
      () => cardChannel.editCard(cardId, notices.slowModel),
      config.firstTokenTimeoutMs ?? 30_000,
    );
    let text = '';
    let notice: string | undefined;
    let fileLimit: FileLimit | undefined = noFiles;
    try {
      const events = config.engine.run({
        message: request.userText,
        command,
        appId: config.kivoAppId,
        op: 'chat',
        appDir: config.appDir,
        workspaceDir: config.workspaceDir,
        sessionId,
        appAgentInstructions: config.getInstructions?.(),
        runContext: { source: 'feishu', chatId: request.ctx.chatId },
        hasOtherReaders: request.ctx.chatType !== 'p2p',
        heldText: request.heldText,
        writtenAt: request.writtenAt,
        signal,
      });
      for await (const event of events) {
        if (['delta', 'thinking', 'tool_start'].includes(event.type)) clearTimeout(watchdog);
        if (event.type === 'delta') {
          text += event.text;
          cardChannel.editCard(cardId, text);
        } else if (event.type === 'error') {
          notice = [event.error, event.recoveryHint].filter(Boolean).join('\n');
        } else if (event.type === 'run_ended') {
          if (event.reason === 'aborted') return undefined;
          text = event.finalText || text;
          fileLimit = event.fileLimit;
          notice = event.reason === 'completed' ? undefined : (notice ?? notices.unfinished);
          break;
        }
      }
    } catch (error) {
      if (signal.aborted || (error as Error | undefined)?.name === 'AbortError') return undefined;
      notice = formatLarkError(error);
    } finally {
      clearTimeout(watchdog);
    }
    return { text: notice ? `${text}\n\n⚠️ ${notice}`.trim() : text, fileLimit };
  }

  async function stop(signal: AbortSignal): Promise<void> {
    isRunning = false;
    const aborted = Promise.withResolvers<void>();
    const cancel = () => {
      cancellation.abort();
      aborted.resolve();
    };
    signal.addEventListener('abort', cancel, { once: true });
    if (signal.aborted) cancel();
    await Promise.allSettled(queues.values());
    // The network may be down, so a cancellation doesn't wait for its notices to arrive.
    await Promise.race([Promise.allSettled(completions), aborted.promise]);
    signal.removeEventListener('abort', cancel);
  }

  return {
    start() {
      isRunning = true;
    },
    stop,
    dispatch,
  };
}
