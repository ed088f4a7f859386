// Reads the two output pipes of an app's server, within limits that keep the main process usable.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { classifyLine, type KivoIpcPayload, StdoutLineBuffer } from './stdout-routing.ts';

const maxLineLength = 32 * 1024 * 1024;
const maxWarnings = 20;
const stderrTail = { lines: 32, lineLength: 2000 };
/** For all output other than replies. A line costs more than its text: it has to be handled. */
const noiseBudget = { length: 16 * 1024 * 1024, windowMs: 10_000, lineCost: 200 };

interface OutputHandlers {
  /** Returns whether the message was the reply to a pending request. */
  onMessage(message: unknown): boolean;
  onKivoIpc(payload: KivoIpcPayload): void;
  /** Called once; nothing more is read afterwards. */
  onFlood(): void;
}

export class ServerOutput {
  readonly #appId: string;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #handlers: OutputHandlers;
  readonly #stdout = new StdoutLineBuffer();
  readonly #stderr = new StdoutLineBuffer();
  #stderrLines: string[] = [];
  #noise = { since: 0, length: 0 };
  #warnings = 0;
  #isClosed = false;

  constructor(appId: string, child: ChildProcessWithoutNullStreams, handlers: OutputHandlers) {
    this.#appId = appId;
    this.#child = child;
    this.#handlers = handlers;
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#readStdout(chunk));
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => this.#readStderr(chunk));
  }

  /** Stops reading, and returns the last lines of standard error. */
  close(): string {
    this.#isClosed = true;
    this.#child.stdout.destroy();
    this.#child.stderr.destroy();
    const unfinished = this.#stderr.flush();
    if (unfinished) this.#keepStderr([unfinished]);
    return this.#stderrLines.join('\n');
  }

  #readStdout(chunk: string): void {
    for (const line of this.#stdout.push(chunk)) {
      if (this.#isClosed) return;
      if (!this.#route(line)) this.#countNoise(line.length + noiseBudget.lineCost);
    }
    if (this.#stdout.heldLength > maxLineLength) this.#reportFlood();
  }

  #route(line: string): boolean {
    const routed = classifyLine(line);
    if (routed.kind === 'mcp_line') return this.#readMessages(line);
    if (routed.kind === 'quarn_ipc') this.#handlers.onKivoIpc(routed.payload);
    else this.#warn(routed.reason);
    return false;
  }

  #readMessages(line: string): boolean {
    let parsed: unknown;
    try {
      parsed = JSON.parse(line);
    } catch {
      this.#warn('not_json');
      return false;
    }
    return [parsed].flat().map(this.#handlers.onMessage).includes(true);
  }

  #readStderr(chunk: string): void {
    this.#keepStderr(this.#stderr.push(chunk));
    this.#countNoise(chunk.length);
    if (this.#stderr.heldLength > maxLineLength) this.#reportFlood();
  }

  #keepStderr(lines: string[]): void {
    const newest = lines
      .slice(-stderrTail.lines)
      .map((line) => line.slice(0, stderrTail.lineLength));
    this.#stderrLines = [...this.#stderrLines, ...newest].slice(-stderrTail.lines);
  }

  #countNoise(length: number): void {
    // Not the time of day: after the clock was set back, a talkative server would be ended for a flood.
    const now = performance.now();
    if (now - this.#noise.since > noiseBudget.windowMs) this.#noise = { since: now, length: 0 };
    this.#noise.length += length;
    if (this.#noise.length > noiseBudget.length) this.#reportFlood();
  }

  #reportFlood(): void {
    if (this.#isClosed) return;
    this.#handlers.onFlood();
    this.close();
  }

  #warn(reason: string): void {
    if (++this.#warnings > maxWarnings) return;
    console.warn(`[mcp-proxy] ignored a line of ${this.#appId}: ${reason}`);
  }
}
