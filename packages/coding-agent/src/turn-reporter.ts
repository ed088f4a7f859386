// Translates what the run loop does in one turn into the agent's output messages.
import type { KivoAgentEvent, RunEndedEvent } from '@kivostrell/kivoagent/events';
import type { Message } from '@kivostrell/kivoagent/sessions/session-log';
import { type AnswerPiece, BlockWriter } from '@kivostrell/protocol-proxy/content-blocks';
import type { AgentMessage, AnswerBlock, ResultMessage, ToolResultBlock } from './messages.ts';

interface ReporterSettings {
  sessionId: string;
  model: string;
  includePartialMessages: boolean;
  maxTurns: number;
  send(message: AgentMessage): void;
  warn(text: string): void;
}

export class TurnReporter {
  readonly #settings: ReporterSettings;
  #stream: BlockWriter | undefined;
  /** Tool calls that the reader has seen. Each gets a result, even if it never runs. */
  readonly #openCalls = new Set<string>();
  #lastText = '';
  #error = '';
  #errorCode = '';

  constructor(settings: ReporterSettings) {
    this.#settings = settings;
  }

  onPiece(piece: AnswerPiece): void {
    const { includePartialMessages, sessionId, send } = this.#settings;
    if (!includePartialMessages) return;
    if (piece.type === 'tool-input') this.#openCalls.add(piece.id);
    this.#stream ??= new BlockWriter((event) =>
      send({ type: 'stream_event', session_id: sessionId, event }),
    );
    this.#stream.write(piece);
  }

  /** A message was added to the conversation. */
  onMessage(message: Message): void {
    if (message.role === 'assistant') this.#sendAnswer(message);
    if (message.role !== 'tool') return;
    this.#sendResults(
      message.content.flatMap((part) => {
        if (part.type !== 'tool-result' || !('value' in part.output)) return [];
        const { type, value } = part.output;
        return resultBlock(part.toolCallId, String(value), type === 'error-text');
      }),
    );
  }

  onCompacted(): void {
    const { sessionId, send } = this.#settings;
    send({ type: 'system', subtype: 'compact_boundary', session_id: sessionId });
  }

  onEvent(event: KivoAgentEvent): void {
    const { sessionId, send, warn } = this.#settings;
    if (event.type === 'error') {
      this.#error = event.error;
      this.#errorCode = event.code;
    }
    if (event.type === 'warning') warn(`${event.message} ${event.detail ?? ''}\n`);
    if (event.type !== 'api_retry') return;
    this.#abandonAnswer();
    send({
      type: 'system',
      subtype: 'api_retry',
      session_id: sessionId,
      attempt: event.attempt,
      max_retries: event.maxAttempts - 1,
      retry_delay_ms: event.waitMs,
      error: event.error,
      error_code: event.code,
    });
  }

  end({ reason, stats }: RunEndedEvent, inputCount: number): void {
    this.#abandonAnswer();
    const { cacheReadTokens, cacheCreationTokens } = stats;
    this.#settings.send({
      type: 'result',
      session_id: this.#settings.sessionId,
      ...this.#outcomeOf(reason),
      duration_ms: stats.elapsedMs,
      num_turns: stats.modelCalls,
      num_inputs: inputCount,
      total_cost_usd: stats.estimatedCostUsd ?? 0,
      usage: {
        input_tokens: Math.max(0, stats.inputTokens - cacheReadTokens - cacheCreationTokens),
        output_tokens: stats.outputTokens,
        cache_read_input_tokens: cacheReadTokens,
        cache_creation_input_tokens: cacheCreationTokens,
      },
    });
  }

  #outcomeOf(reason: RunEndedEvent['reason']) {
    const failure = (subtype: ResultMessage['subtype'], result: string) => {
      return { subtype, is_error: true, result, errors: [result] };
    };
    switch (reason) {
      case 'completed':
        return { subtype: 'success' as const, is_error: false, result: this.#lastText };
      case 'max_rounds':
        return failure(
          'error_max_turns',
          `Reached maximum number of turns (${this.#settings.maxTurns})`,
        );
      case 'aborted':
        return failure('error_during_execution', 'The turn was interrupted.');
      default:
        return {
          ...failure('error_during_execution', this.#error),
          ...(this.#errorCode && { error_code: this.#errorCode }),
        };
    }
  }

  #sendAnswer(message: Extract<Message, { role: 'assistant' }>): void {
    const { sessionId, model, send } = this.#settings;
    this.#closeStream();
    const content = message.content.flatMap((part): AnswerBlock | [] => {
      if (part.type === 'text') return { type: 'text', text: part.text };
      if (part.type === 'reasoning')
        return { type: 'thinking', thinking: part.text, signature: '' };
      if (part.type !== 'tool-call') return [];
      const input = part.input as Record<string, unknown>;
      return { type: 'tool_use', id: part.toolCallId, name: part.toolName, input };
    });
    for (const block of content) if (block.type === 'tool_use') this.#openCalls.add(block.id);
    const text = content.map((block) => (block.type === 'text' ? block.text : '')).join('');
    this.#lastText = text || this.#lastText;
    send({
      type: 'assistant',
      session_id: sessionId,
      message: { role: 'assistant', model, content },
    });
  }

  #sendResults(results: ToolResultBlock[]): void {
    const { sessionId, send } = this.#settings;
    const content = results.filter((result) => this.#openCalls.delete(result.tool_use_id));
    if (content.length === 0) return;
    send({ type: 'user', session_id: sessionId, message: { role: 'user', content } });
  }

  #abandonAnswer(): void {
    this.#closeStream();
    this.#sendResults(
      [...this.#openCalls].map((id) => resultBlock(id, 'The call did not run.', true)),
    );
  }

  #closeStream(): void {
    this.#stream?.end();
    this.#stream = undefined;
  }
}

const resultBlock = (id: string, content: string, isError: boolean): ToolResultBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  is_error: isError,
});
