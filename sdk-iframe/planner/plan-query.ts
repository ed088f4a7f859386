// One query of the planner: collects the model's visible text within limits of time and effort.
import type { AgentMessage, BlockEvent, ResultMessage } from '@kivostrell/coding-agent/messages';
import { messageOf } from '../../contracts/message-of.ts';
import { withinTime } from '../runs/within-time.ts';
import { findJson } from './extract-json.ts';
import { hasSteps } from './payload.ts';

/** `text` is all visible text so far. */
export type PlannerStreamChunk = { attemptLabel: string; text: string } & (
  | { type: 'status'; subtype: string }
  | { type: 'delta'; delta: string }
);

interface PlanQuerySettings {
  attemptLabel: string;
  toolBudget: number;
  messageBudget: number;
  onStream(chunk: PlannerStreamChunk): void;
  /** The query's last message, which counts its tokens. A query that is cut short has none. */
  onResult?(result: ResultMessage): void;
}

/** The message is a code such as `planner_query_timeout`, or the agent's own error. */
export class PlannerError extends Error {
  readonly partialText: string;

  constructor(message: string, partialText: string, options?: ErrorOptions) {
    super(message, options);
    this.partialText = partialText;
  }
}

const AUTHORING_PLAN_VISIBLE_TEXT_GRACE_MS = 120_000;
/** The result follows the last answer at once, unless the agent goes on with a tool call. */
const RESULT_GRACE_MS = 2000;
/** How the built-in agent reports an answer without text. */
const emptyAnswer = /gave an empty answer/i;

function extractSdkAssistantText(message: AgentMessage): string {
  if (message.type === 'result') return typeof message.result === 'string' ? message.result : '';
  return partsOf(message)
    .map((part) => (part.type === 'text' && part.text) || '')
    .join('');
}

/** Resolves to the collected text, as soon as it holds a whole plan. */
export async function runPlanQuery(
  query: AsyncIterable<AgentMessage> & { close(): void },
  settings: PlanQuerySettings,
): Promise<string> {
  const idleMs = Math.max(
    10_000,
    Number(process.env.KIVOSTRELL_AUTHORING_PLAN_TIMEOUT_MS) || 90_000,
  );
  const answer = new PlanAnswer(settings, Math.max(2.5 * idleMs, 180_000));
  const messages = query[Symbol.asyncIterator]();
  const read = async () => {
    const next = await messages.next();
    if (next.value?.type === 'result') settings.onResult?.(next.value);
    return next;
  };
  const readToResult = async () => {
    for (let next = await read(); !next.done && next.value.type !== 'result'; ) next = await read();
  };
  try {
    while (true) {
      const next = await withinTime(read(), idleMs);
      if (!next) throw answer.stop('planner_query_timeout');
      if (next.done) return answer.finish();
      if (!answer.add(next.value)) continue;
      // The plan is complete, whatever the agent says after it.
      if (next.value.type !== 'result') {
        await withinTime(readToResult(), RESULT_GRACE_MS).catch(() => {});
      }
      return answer.text;
    }
  } catch (error) {
    if (error instanceof PlannerError) throw error;
    throw new PlannerError(messageOf(error), answer.text, { cause: error });
  } finally {
    query.close();
    // Not awaited: after a timeout, the iterator may still be waiting for its next message.
    messages.return?.().catch(() => {});
  }
}

class PlanAnswer {
  readonly #settings: PlanQuerySettings;
  /** Of the messages that have arrived whole. */
  #finished = '';
  /** Of the message that is still being written. */
  #streamed = '';
  readonly #wallClockMs: number;
  readonly #startedAt = performance.now();
  #sawActivity = false;
  #sawReasoning = false;
  #toolUses = 0;
  #messages = 0;

  constructor(settings: PlanQuerySettings, wallClockMs: number) {
    this.#settings = settings;
    this.#wallClockMs = wallClockMs;
  }

  get text(): string {
    return this.#finished + this.#streamed;
  }

  /** True once the text holds a whole plan. Throws if a limit is exceeded. */
  add(message: AgentMessage): boolean {
    const { attemptLabel, onStream, toolBudget, messageBudget } = this.#settings;
    const elapsedMs = performance.now() - this.#startedAt;
    this.#sawActivity = true;
    if (elapsedMs > this.#wallClockMs) throw this.stop('planner_query_timeout');
    this.#count(message);
    if (message.type === 'stream_event') this.#stream(message.event);

    const wasStreamed = this.#streamed !== '';
    const delta = this.#newTextOf(message);
    if (message.type === 'assistant' || message.type === 'system') this.#streamed = '';
    if (delta) {
      this.#finished += delta;
      if (!wasStreamed) onStream({ type: 'delta', attemptLabel, delta, text: this.text });
      // A half-sent plan already holds a complete inner object, so any JSON is not enough.
      if (hasSteps(findJson(this.text))) return true;
    } else if (message.type === 'system' && message.subtype) {
      onStream({ type: 'status', attemptLabel, subtype: message.subtype, text: this.text });
    }

    const isOnlyReasoning = this.#sawReasoning && !this.text.trim();
    if (isOnlyReasoning && elapsedMs > AUTHORING_PLAN_VISIBLE_TEXT_GRACE_MS) {
      throw this.stop('planner_reasoning_only_timeout');
    }
    if (this.#toolUses > toolBudget) throw this.stop('planner_tool_budget');
    if (this.#messages > messageBudget) throw this.stop('planner_message_budget');
    return false;
  }

  finish(): string {
    if (this.text.trim() || !this.#sawActivity) return this.text;
    throw this.#stopEmpty();
  }

  #stopEmpty(): PlannerError {
    return this.stop(this.#sawReasoning ? 'planner_reasoning_only_empty' : 'planner_empty_text');
  }

  stop(code: string): PlannerError {
    return new PlannerError(code, this.text);
  }

  /** Shows text while it is written. The whole message follows, and counts. */
  #stream(event: BlockEvent): void {
    const { attemptLabel, onStream } = this.#settings;
    if (event.type !== 'content_block_delta') return;
    if (event.delta.type === 'thinking_delta' && !this.#sawReasoning) this.#noteReasoning();
    if (event.delta.type !== 'text_delta') return;
    const delta = event.delta.text;
    this.#streamed += delta;
    onStream({ type: 'delta', attemptLabel, delta, text: this.text });
  }

  #noteReasoning(): void {
    const { attemptLabel, onStream } = this.#settings;
    this.#sawReasoning = true;
    onStream({ type: 'status', attemptLabel, subtype: 'reasoning', text: '' });
  }

  #count(message: AgentMessage): void {
    const types: string[] = partsOf(message).map(({ type }) => type);
    if (message.type === 'assistant' || message.type === 'result') this.#messages++;
    this.#toolUses += types.filter((type) => type === 'tool_use').length;
    if (types.includes('thinking') || types.includes('reasoning')) this.#noteReasoning();
  }

  /** A result repeats the last answer, or holds an error message that must not become a plan. */
  #newTextOf(message: AgentMessage): string {
    const text = extractSdkAssistantText(message);
    if (message.type !== 'result') return text;
    if (!message.is_error) return this.text.includes(text.trim()) ? '' : text;
    if (message.subtype === 'error_max_turns') throw this.stop('planner_message_budget');
    if (emptyAnswer.test(text)) throw this.#stopEmpty();
    // An outside agent also sends the error message as an answer.
    const partialText = this.text.replace(text, '');
    throw new PlannerError(text || message.errors?.join('; ') || message.subtype, partialText);
  }
}

const partsOf = (message: AgentMessage) =>
  message.type === 'assistant' && Array.isArray(message.message?.content)
    ? message.message.content
    : [];
