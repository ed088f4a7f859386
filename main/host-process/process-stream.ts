// A process whose output reaches the page as numbered events, live and in a replay.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { StringDecoder } from 'node:string_decoder';
import { hasExited, type StopOptions, stopTree } from '@kivostrell/node-kit/process-tree';
import type { StreamEvent } from '../../contracts/app-bridge/page-messages.ts';
import { isOneOf } from '../../contracts/records.ts';
import { exitCodeOf, whenChildEnded } from './child-end.ts';

const maxChunkBytes = 64 * 1024;
/** Pages don't acknowledge events, so a pipe rests after each burst instead. */
const burstBytes = 256 * 1024;
const restMs = 50;
const maxReplayBytes = 2 * 1024 * 1024;
/** What an event costs besides its text, so that many tiny ones reach the limits too. */
const eventOverheadBytes = 256;
const startFailureCodes = ['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR', 'EMFILE', 'EAGAIN'];

export class ProcessStream {
  readonly threadId = randomUUID();
  readonly startedAt = Date.now();
  readonly child: ChildProcessWithoutNullStreams;
  /** Resolves after the terminal event. */
  readonly ended: Promise<void>;
  readonly #send: (event: StreamEvent) => void;
  readonly #replay: StreamEvent[] = [];
  #replayBytes = 0;
  #seq = 0;
  #hasEnded = false;

  constructor(child: ChildProcessWithoutNullStreams, send: (event: StreamEvent) => void) {
    this.child = child;
    this.#send = send;
    this.#forward('stdout');
    this.#forward('stderr');
    this.ended = whenChildEnded(child).then((end) => {
      this.#hasEnded = true;
      if ('error' in end) {
        const osCode = codeOf(end.error);
        const code = isOneOf(startFailureCodes, osCode) ? osCode : 'UNKNOWN';
        const message = end.error.message || 'spawn failed';
        this.#emit('spawn_error', { code, osCode, message, end: true });
      } else this.#emit('exit', { exitCode: exitCodeOf(end), signal: end.signal, end: true });
    });
  }

  get isRunning(): boolean {
    return !this.#hasEnded;
  }

  replay(): StreamEvent[] {
    return [...this.#replay];
  }

  /** Resolves when the pipe has taken the text; false if it is closed. */
  async write(data: string, closeAfterWrite = false): Promise<boolean> {
    const { stdin } = this.child;
    const written = new Promise<Error | null | undefined>((resolve) => stdin.write(data, resolve));
    if (closeAfterWrite) stdin.end();
    const error = await written;
    if (error && this.isRunning) {
      const message = error.message || 'stdin write failed';
      this.#emit('stdin_error', { code: codeOf(error), message });
    }
    return !error;
  }

  async abort(options: StopOptions) {
    const rootPid = this.child.pid;
    const describe = (status: 'stopping' | 'stopped' | 'failed') => {
      const rootExited = rootPid === undefined || hasExited(this.child);
      const pids = rootPid === undefined ? [] : [rootPid];
      const [killedPids, remainingPids] = rootExited ? [pids, []] : [[], pids];
      return { rootPid, rootExited, status, killedPids, remainingPids };
    };
    this.#emit('kill_started', describe('stopping'));
    await stopTree(this.child, options);
    const ok = rootPid === undefined || hasExited(this.child);
    const result = describe(ok ? 'stopped' : 'failed');
    this.#emit(ok ? 'kill_result' : 'kill_failed', result);
    return { ok, ...result };
  }

  #forward(type: 'stdout' | 'stderr'): void {
    const pipe = this.child[type];
    // One decoder per pipe: a character may be split over two chunks.
    const decoder = new StringDecoder();
    const emit = (chunk: string) => chunk && this.isRunning && this.#emit(type, { chunk });
    let bytesInBurst = 0;
    pipe.on('data', (bytes: Buffer) => {
      for (let start = 0; start < bytes.length; start += maxChunkBytes) {
        emit(decoder.write(bytes.subarray(start, start + maxChunkBytes)));
      }
      bytesInBurst += bytes.length + eventOverheadBytes;
      if (bytesInBurst < burstBytes) return;
      bytesInBurst = 0;
      pipe.pause();
      setTimeout(() => pipe.resume(), restMs);
    });
    pipe.on('end', () => emit(decoder.end()));
  }

  #emit(type: StreamEvent['type'], details: object): void {
    const event = { threadId: this.threadId, type, seq: ++this.#seq, end: false, ...details };
    this.#replay.push(event);
    this.#replayBytes += sizeOf(event);
    while (this.#replayBytes > maxReplayBytes) {
      const output = this.#replay.findIndex(({ chunk }) => chunk);
      const index = output >= 0 ? output : this.#replay.findIndex(({ end }) => !end);
      for (const dropped of this.#replay.splice(index, 1)) this.#replayBytes -= sizeOf(dropped);
    }
    this.#send(event);
  }
}

const sizeOf = ({ chunk }: StreamEvent) =>
  eventOverheadBytes + (typeof chunk === 'string' ? chunk.length : 0);

function codeOf(error: Error): string {
  const { code } = error as { code?: string | number };
  return typeof code === 'number' ? `ERRNO_${code}` : (code ?? 'UNKNOWN');
}
