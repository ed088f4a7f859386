// A page's view of one session. Runs live in the host, so they outlast the page.
import type { LLMToolDefinition } from '@kivostrell/kivoagent';
import { messageOf } from '@kivostrell/node-kit/message-of';
import type { SendOptions } from '../host/requests.ts';
import {
  type AgentEvent,
  applyRunEvent,
  type ChatMessage,
  findAnswer,
  isUnfinished,
  type SessionSnapshot,
  type ToolInvokeResult,
} from '../transcript.ts';
import type { Transport } from '../transport/ipc-client.ts';

type ToolHandler = (args: unknown) => ToolInvokeResult | Promise<ToolInvokeResult>;

/** Well below the host's window, so that a stream never waits for an acknowledgement. */
const ackInterval = 16;

export class AgentSession {
  readonly id: string;
  readonly #transport: Transport;
  readonly #listeners = new Set<(event?: AgentEvent) => void>();
  readonly #tools = new Map<string, ToolHandler>();
  readonly #unsubscribe: () => void;
  readonly #closing = new AbortController();
  #snapshot: SessionSnapshot;
  #isResyncing = false;

  /** Opens a session of an app, with its earlier messages. An app's own page needs no `appId`. */
  static async open(transport: Transport, session: { appId?: string; name?: string } = {}) {
    return new AgentSession(transport, await transport.request('session.open', session));
  }

  /** Follows a session that another frame of the shell has opened. */
  static async join(transport: Transport, sessionId: string) {
    return new AgentSession(transport, await transport.request('session.snapshot', { sessionId }));
  }

  private constructor(transport: Transport, snapshot: SessionSnapshot) {
    this.id = snapshot.sessionId;
    this.#transport = transport;
    this.#snapshot = snapshot;
    transport.ack(this.id, snapshot.seq);
    this.#unsubscribe = transport.subscribe(this.id, (event) => this.#receive(event));
  }

  readonly getMessages = (): readonly ChatMessage[] => this.#snapshot.messages;

  /** The listener is called after every change of the messages, with the event if there is one. */
  readonly subscribe = (listener: (event?: AgentEvent) => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Resolves to the run's id once the host has queued it. */
  async send(message: string, options: SendOptions = {}): Promise<string> {
    return (await this.#request<{ runId: string }>('session.send', { ...options, message })).runId;
  }

  /** Begins a new conversation: the model forgets the earlier messages, which stay in the transcript. */
  restart(): Promise<void> {
    return this.#request('session.restart');
  }

  /** Stops this run, also before its turn; by default the present one. */
  abort(runId?: string): Promise<void> {
    return this.#request('session.abort', { runId });
  }

  /** The run's finished answer, however the run ended. Rejects if the session is closed first. */
  waitForAnswer(runId: string): Promise<ChatMessage> {
    const { promise, resolve, reject } = Promise.withResolvers<ChatMessage>();
    const check = () => {
      const answer = findAnswer(this.getMessages(), runId);
      if (answer && !isUnfinished(answer)) resolve(answer);
      else if (this.#closing.signal.aborted) reject(new Error('SESSION_CLOSED'));
    };
    const unsubscribe = this.subscribe(check);
    check();
    return promise.finally(unsubscribe);
  }

  /** Offers the agent a tool that runs in this page. */
  registerTool(tool: LLMToolDefinition, handler: ToolHandler): Promise<void> {
    this.#tools.set(tool.name, handler);
    return this.#request('tool.register', { tool });
  }

  close(): void {
    this.#unsubscribe();
    this.#closing.abort();
    for (const listener of this.#listeners) listener();
  }

  #request<Result>(method: string, params: object = {}): Promise<Result> {
    const { signal } = this.#closing;
    return this.#transport.request(method, { ...params, sessionId: this.id }, { signal });
  }

  #receive(event: AgentEvent): void {
    const { seq, messages } = this.#snapshot;
    if (event.seq % ackInterval === 0) this.#transport.ack(this.id, event.seq);
    if (event.seq <= seq) return;
    if (event.type === 'tool_invoke') void this.#runTool(event);
    if (event.seq > seq + 1) {
      void this.#resync();
      return;
    }
    this.#update({ seq: event.seq, messages: applyRunEvent(messages, event) }, event);
  }

  /** After a gap in the events. */
  async #resync(): Promise<void> {
    if (this.#isResyncing) return;
    this.#isResyncing = true;
    try {
      const snapshot = await this.#request<SessionSnapshot>('session.snapshot');
      this.#update(snapshot);
      this.#transport.ack(this.id, snapshot.seq);
    } catch (error) {
      console.warn('[agent-client] the session could not be read again:', error);
    } finally {
      this.#isResyncing = false;
    }
  }

  #update(state: Pick<SessionSnapshot, 'seq' | 'messages'>, event?: AgentEvent): void {
    this.#snapshot = { ...this.#snapshot, ...state };
    for (const listener of this.#listeners) listener(event);
  }

  /** Every subscriber sees the call; only the one that registered the tool answers. */
  async #runTool({ invokeId, name, args }: Extract<AgentEvent, { type: 'tool_invoke' }>) {
    const handler = this.#tools.get(name);
    if (!handler) return;
    const result = await Promise.try(handler, args).catch((error) => ({
      ok: false,
      error: messageOf(error),
    }));
    await this.#request('tool.result', { invokeId, result }).catch((error) => {
      console.warn(`[agent-client] the result of ${name} was not delivered:`, error);
    });
  }
}
