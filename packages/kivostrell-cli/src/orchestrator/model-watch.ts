// Reports what the user waits for while the agent says nothing: a busy or silent model, or a long file.
import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import type {
  ModelStatus,
  OrchestratorEvent,
} from '../../../../contracts/authoring/orchestrator-events.ts';

/** As in the main chat. */
const SILENCE_MS = 30_000;
/** Short files are not worth a word. */
const LONG_WRITE_MS = 1_500;

export class ModelWatch {
  readonly #emit: (event: OrchestratorEvent) => void;
  /** Tool calls that are running: the model has nothing to say until they end. */
  readonly #running = new Set<string>();
  #silence: NodeJS.Timeout | undefined;
  #pending: NodeJS.Timeout | undefined;
  #hasReported = false;
  /** The beginning of the tool call that the model is writing. */
  #input = '';

  constructor(emit: (event: OrchestratorEvent) => void) {
    this.#emit = emit;
  }

  readonly onMessage = (message: AgentMessage): void => {
    clearTimeout(this.#silence);
    if (message.type === 'result') return;
    this.#noteTools(message);
    let waitMs = SILENCE_MS;
    if (message.type === 'system' && message.subtype === 'api_retry') {
      const { attempt, max_retries: maxRetries, retry_delay_ms: retryDelayMs, error } = message;
      const { error_code: code } = message;
      this.#report({ state: 'retrying', attempt, maxRetries, retryDelayMs, error, code });
      waitMs += retryDelayMs;
      // The next attempt has begun, even if it says nothing yet.
      this.#later(this.#withdraw, retryDelayMs);
    } else if (!this.#readFileName(message)) {
      this.#withdraw();
    }
    if (this.#running.size > 0) return;
    this.#silence = setTimeout(() => this.#report({ state: 'silent' }), waitMs).unref();
  };

  dispose(): void {
    clearTimeout(this.#silence);
    clearTimeout(this.#pending);
  }

  /** One thing at a time: the next message cancels it. */
  #later(act: () => void, delayMs: number): void {
    clearTimeout(this.#pending);
    this.#pending = setTimeout(act, delayMs).unref();
  }

  readonly #withdraw = (): void => {
    if (this.#hasReported) this.#emit({ kind: 'model_status', state: 'answering' });
    this.#hasReported = false;
  };

  #report(status: ModelStatus): void {
    this.#hasReported = true;
    this.#emit({ kind: 'model_status', ...status });
  }

  /** True while the model writes a file. Its name comes first, and the content can take a minute. */
  #readFileName(message: AgentMessage): boolean {
    const event = message.type === 'stream_event' ? message.event : undefined;
    if (event?.type !== 'content_block_delta' || event.delta.type !== 'input_json_delta') {
      clearTimeout(this.#pending);
      this.#input = '';
      return false;
    }
    const isKnown = fileName.test(this.#input);
    if (!isKnown && this.#input.length < 1000) this.#input += event.delta.partial_json;
    const file = fileName.exec(this.#input)?.[1]?.split(/[\\/]/).at(-1);
    if (file && !isKnown) {
      this.#later(() => this.#report({ state: 'writing', file }), LONG_WRITE_MS);
    }
    return file !== undefined;
  }

  #noteTools(message: AgentMessage): void {
    if (message.type !== 'assistant' && message.type !== 'user') return;
    const { content } = message.message;
    for (const block of Array.isArray(content) ? content : []) {
      if (block.type === 'tool_use') this.#running.add(block.id);
      if (block.type === 'tool_result') this.#running.delete(block.tool_use_id);
    }
  }
}

const fileName = /"file_path"\s*:\s*"([^"]+)"/;
