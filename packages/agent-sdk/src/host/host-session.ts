// One session in the host: its transcript, its queue of runs and the tools that pages registered.
import { randomUUID } from 'node:crypto';
import type { KivoAgentEvent, LLMToolDefinition } from '@kivostrell/kivoagent';
import { messageOf } from '@kivostrell/node-kit/message-of';
import {
  type AgentEvent,
  applyRunEvent,
  type ChatMessage,
  endInterrupted,
  findAnswer,
  isConversationStart,
  type RunEvent,
  type SessionSnapshot,
  type ToolInvokeResult,
} from '../transcript.ts';
import type { AgentHostOptions, AgentPeer, BrowserTaskEvent, SessionRecord } from './interface.ts';
import type { SendParams } from './requests.ts';

/** The engine hands this back to the tool router, which finds the run's session by it. */
export class SessionRunContext {
  readonly source = 'app-agent';
  readonly runId: string;
  readonly #session: HostSession;

  constructor(session: HostSession, runId: string) {
    this.#session = session;
    this.runId = runId;
  }

  get session(): HostSession {
    return this.#session;
  }
}

const maxQueuedRuns = 20;
const savedAfter: RunEvent['type'][] = [
  'conversation_started',
  'run_queued',
  'run_started',
  'done',
  'error',
];
/** After such a pause, the model goes on with a summary: each message costs more than the last. */
const longPauseMs = 4 * 3_600_000;

export class HostSession implements SessionRecord {
  readonly id: string;
  readonly appId: string;
  readonly name: string;
  readonly owner: SessionRecord['owner'];
  readonly attachedPaths = new Set<string>();
  readonly pageTools = new Map<string, LLMToolDefinition>();
  /** The frame that an app's session belongs to, while that frame lives. */
  frameId: string | undefined;

  readonly #options: AgentHostOptions;
  readonly #publish: (event: AgentEvent) => void;
  #messages: readonly ChatMessage[];
  #seq = 0;
  /** The current run and those behind it, oldest first. */
  readonly #runs = new Map<string, AbortController>();
  #lastRun = Promise.resolve();
  readonly #invocations = new Map<
    string,
    { name: string; settle(result: ToolInvokeResult): void }
  >();

  constructor(
    record: Omit<SessionRecord, 'attachedPaths'>,
    options: AgentHostOptions,
    publish: (event: AgentEvent) => void,
  ) {
    this.id = record.id;
    this.appId = record.appId;
    this.name = record.name;
    this.owner = record.owner;
    this.#options = options;
    this.#publish = publish;
    this.#messages = endInterrupted(options.transcripts.load(this), 'the program was closed');
  }

  snapshot(): SessionSnapshot {
    return { sessionId: this.id, seq: this.#seq, messages: this.#messages };
  }

  /** Queues a run and returns its id. */
  send(params: SendParams): string {
    const { runId = randomUUID() } = params;
    if (this.#runs.has(runId) || findAnswer(this.#messages, runId)) return runId;
    if (this.#runs.size >= maxQueuedRuns) throw new Error('SESSION_BUSY: too many queued messages');
    const stop = new AbortController();
    if (this.#runs.size > 0) this.#emit({ type: 'run_queued', runId, ...questionOf(params) });
    this.#runs.set(runId, stop);
    this.#lastRun = this.#lastRun.then(() => this.#run(runId, params, stop.signal));
    return runId;
  }

  /** Begins a new conversation in the same session. */
  async restart(): Promise<void> {
    await this.abortAllRuns();
    const last = this.#messages.at(-1);
    if (!last || isConversationStart(last)) return;
    this.#emit({ type: 'conversation_started', runId: randomUUID(), timestamp: Date.now() });
  }

  /** The present one by default. */
  abortRun(runId = this.#runs.keys().next().value ?? ''): void {
    this.#runs.get(runId)?.abort('user');
  }

  /** Resolves when all runs have ended. */
  abortAllRuns(): Promise<void> {
    for (const stop of this.#runs.values()) stop.abort();
    return this.#lastRun;
  }

  /** The tool lasts as long as the frame that runs it. */
  registerTool(peer: AgentPeer, tool: LLMToolDefinition): void {
    const definition = { ...tool, inputSchema: { ...tool.inputSchema, type: 'object' } };
    this.pageTools.set(tool.name, definition);
    peer.onGone(() => {
      if (this.pageTools.get(tool.name) !== definition) return;
      this.pageTools.delete(tool.name);
      for (const { name, settle } of this.#invocations.values()) {
        if (name === tool.name)
          settle({ ok: false, error: 'The page was closed during the call.' });
      }
    });
  }

  async invokePageTool(runId: string, name: string, args: unknown, signal: AbortSignal) {
    signal.throwIfAborted();
    const invokeId = randomUUID();
    const { promise, resolve: settle } = Promise.withResolvers<ToolInvokeResult>();
    const onAbort = () => settle({ ok: false, error: `${name} did not answer in time.` });
    signal.addEventListener('abort', onAbort);
    this.#invocations.set(invokeId, { name, settle });
    this.#emit({ type: 'tool_invoke', runId, invokeId, name, args });
    try {
      return await promise;
    } finally {
      this.#invocations.delete(invokeId);
      signal.removeEventListener('abort', onAbort);
    }
  }

  settleInvocation(invokeId: string, result: ToolInvokeResult): void {
    this.#invocations.get(invokeId)?.settle(result);
  }

  /** A task's outcome becomes a step of the answer that started it. */
  reportTask(runId: string, { terminal, status, detail, data }: BrowserTaskEvent): void {
    if (!terminal) return;
    this.#emit({
      type: 'task_ended',
      runId,
      name: data.displayName,
      status: status === 'completed' ? 'success' : status === 'failed' ? 'error' : 'cancelled',
      summary: data.fileName ? `${detail}: ${data.fileName}` : detail,
    });
    this.#options.transcripts.save(this, this.#messages);
  }

  /** Never rejects, and ends with exactly one `done` or `error`. */
  async #run(runId: string, params: SendParams, signal: AbortSignal): Promise<void> {
    const { message, attachedPaths, locale } = params;
    for (const path of attachedPaths) this.attachedPaths.add(path);
    const earlierMessages = chooseEarlierMessages(this.#messages);
    this.#emit({ type: 'run_started', runId, ...questionOf(params) });
    let failure: { message: string; code?: string } | undefined;
    try {
      const events = this.#options.run(this, {
        runId,
        signal,
        text: message,
        images: params.attachments,
        systemPrompt: params.systemPrompt,
        hasUploads: attachedPaths.length > 0,
        runContext: new SessionRunContext(this, runId),
        ...(locale && { locale }),
        ...(earlierMessages && { earlierMessages }),
      });
      let isAborted = false;
      for await (const event of events) {
        const progress = toRunEvent(event, runId);
        if (progress) this.#emit(progress);
        if (event.type === 'phase' && event.phase === 'thinking') this.#noteReceived(runId);
        if (event.type === 'error') failure = { message: event.error, code: event.code };
        if (event.type !== 'run_ended') continue;
        isAborted = event.reason === 'aborted';
        const hasFailed = !isAborted && event.reason !== 'completed';
        failure = hasFailed ? (failure ?? { message: event.reason }) : undefined;
      }
      this.#emit(
        failure && !signal.aborted
          ? { type: 'error', runId, ...failure }
          : { type: 'done', runId, isAborted: isAborted || failure !== undefined },
      );
    } catch (error) {
      if (signal.aborted) this.#emit({ type: 'done', runId, isAborted: true });
      else this.#emit({ type: 'error', runId, message: messageOf(error) });
    } finally {
      this.#runs.delete(runId);
    }
  }

  #noteReceived(runId: string): void {
    const answer = findAnswer(this.#messages, runId);
    if (!answer || answer.isReceived) return;
    this.#messages = this.#messages.with(this.#messages.indexOf(answer), {
      ...answer,
      isReceived: true,
    });
  }

  #emit(event: RunEvent): void {
    this.#messages = applyRunEvent(this.#messages, event);
    if (savedAfter.includes(event.type)) {
      this.#options.transcripts.save(this, this.#messages);
    }
    this.#publish({ ...event, sessionId: this.id, seq: ++this.#seq });
  }
}

const questionOf = ({ message, displayMessage = message, pastedTexts }: SendParams) => ({
  displayMessage,
  pastedTexts,
  timestamp: Date.now(),
});

/** Undefined for all. What a failed run should have left out is left out of the next one. */
function chooseEarlierMessages(messages: readonly ChatMessage[]): 'summary' | 'none' | undefined {
  const start = messages.findLastIndex(isConversationStart);
  const lastReceived = messages.findLastIndex(
    ({ status, isReceived }) => isReceived || status === 'done',
  );
  if (lastReceived < start) return 'none';
  const isOld = Date.now() - (messages[lastReceived]?.timestamp ?? Number.NaN) > longPauseMs;
  return isOld ? 'summary' : undefined;
}

function toRunEvent(event: KivoAgentEvent, runId: string): RunEvent | undefined {
  switch (event.type) {
    case 'delta':
      return { type: 'delta', runId, text: event.text };
    case 'tool_start':
      return { type: 'tool_call', runId, toolCallId: event.toolCallId, name: event.name };
    case 'tool_end': {
      const { toolCallId, isError, summary, durationMs: elapsedMs } = event;
      return { type: 'tool_result', runId, toolCallId, isError, summary, elapsedMs };
    }
    case 'phase':
      if (event.phase !== 'awaiting-confirmation') return undefined;
      return { type: 'confirmation_required', runId };
    default:
      return undefined;
  }
}
