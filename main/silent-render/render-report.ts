// What one silent render has seen, as rows for its caller and as samples for the app's error log.
import type {
  CapturedError,
  SilentRenderConsole,
  SilentRenderError,
  SilentRenderOutcome,
  SilentRenderResult,
} from '../../contracts/ipc/silent-render.ts';
import type { ErrorSample } from '../../contracts/log-events.ts';
import { cleanStack } from '../logs/error-signature.ts';

const MAX_CONSOLE_ENTRIES = 100;
/** A page that throws in a loop must not fill the main process's memory. */
const MAX_ERRORS = 1_000;
const MAX_STACK_LENGTH = 2_000;
const MAX_BLOCKED_URL_LENGTH = 500;
const MAX_QUOTED_LENGTH = 120;

export class RenderReport {
  readonly samples: ErrorSample[] = [];
  readonly #errors: SilentRenderError[] = [];
  readonly #console: SilentRenderConsole[] = [];
  readonly #startedAt = Date.now();
  #droppedCount = 0;

  addConsole({ level = 'log', text = '', ts = now() }: Partial<SilentRenderConsole>): void {
    if (this.#console.length >= MAX_CONSOLE_ENTRIES) this.#droppedCount++;
    else this.#console.push({ level, text: String(text), ts });
  }

  addError(error: CapturedError): void {
    if (this.#errors.length < MAX_ERRORS) this.#add(error, error.kind);
  }

  addLoadFailure(message: string): void {
    this.#add({ kind: 'js_error', message }, 'load_failed');
  }

  /** Tells the repair agent that the page never came to rest. Only the log gets this sample. */
  suspectLoop(): void {
    const latest = this.samples.at(-1);
    const quote = latest?.message?.slice(0, MAX_QUOTED_LENGTH) || 'n/a';
    const brief = latest
      ? `${countErrors(this.samples.length, 'captured')}; latest: ${quote}`
      : 'no errors captured — likely tight loop or infinite rAF';
    const message = `INFINITE_LOOP_SUSPECTED: ${this.#describeEnd('timeout')} (${brief})`;
    this.samples.push({ kind: 'js_error', message });
  }

  toResult(outcome: SilentRenderOutcome): SilentRenderResult {
    const killed = outcome === 'timeout' || outcome === 'kill';
    const errors = killed ? [...this.#errors, this.#closingRow(outcome)] : this.#errors;
    const text = `[silent-render] ${this.#droppedCount} console entries dropped (cap=${MAX_CONSOLE_ENTRIES})`;
    const dropped = this.#droppedCount > 0 ? [{ level: 'warn' as const, text, ts: now() }] : [];
    return {
      renderStartTs: new Date(this.#startedAt).toISOString(),
      errorCount: errors.length,
      killed,
      outcome,
      durationMs: Date.now() - this.#startedAt,
      errors,
      console: [...this.#console, ...dropped],
    };
  }

  #add(error: CapturedError, kind: SilentRenderError['kind']): void {
    const { message, stack, source = error.url, line = 0, col = 0, directive, blockedURL } = error;
    this.samples.push(error);
    this.#errors.push({
      kind,
      message,
      ts: error.ts ?? now(),
      ...(stack && { stack: cleanStack(stack).slice(0, MAX_STACK_LENGTH) }),
      ...(source && { source }),
      ...(line > 0 && { line }),
      ...(col > 0 && { column: col }),
      ...(directive && { directive }),
      ...(blockedURL && { blockedURL: blockedURL.slice(0, MAX_BLOCKED_URL_LENGTH) }),
    });
  }

  #closingRow(outcome: SilentRenderOutcome): SilentRenderError {
    const count = this.#errors.length;
    const brief = count
      ? countErrors(count, 'preceding')
      : 'no preceding errors — likely tight loop';
    return { kind: 'load_failed', message: `${this.#describeEnd(outcome)} (${brief})`, ts: now() };
  }

  #describeEnd(outcome: SilentRenderOutcome): string {
    return `silent-render ${outcome} after ${Date.now() - this.#startedAt}ms`;
  }
}

const now = () => new Date().toISOString();

const countErrors = (count: number, adjective: string) =>
  `${count} ${adjective} ${count === 1 ? 'error' : 'errors'}`;
