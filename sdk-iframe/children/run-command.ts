// Runs a child process to its end. Whatever stops it stops its descendants too.
import type { Writable } from 'node:stream';
import { killProcessTree, startTree, stopTree } from '@kivostrell/node-kit/process-tree';
import { messageOf } from '../../contracts/message-of.ts';

export interface CommandResult {
  /** 1 if a signal ended it or it never started, 124 after a timeout, 130 after an abort. */
  code: number;
  stdout: string;
  stderr: string;
  timedOut?: true;
  aborted?: true;
}

export interface CommandOptions {
  cwd?: string | undefined;
  env?: NodeJS.ProcessEnv | undefined;
  timeoutMs?: number | undefined;
  /** After an abort the result comes only once the tree is gone. */
  signal?: AbortSignal | undefined;
  /** Keeps the child's input open and hands it over. */
  onInput?: ((input: Writable) => void) | undefined;
  /** Gets all standard output so far, whenever it grows. */
  onOutput?: ((stdout: string) => void) | undefined;
  /** Takes the error output line by line; it is then not collected. */
  onErrorLine?: ((line: string) => void) | undefined;
}

const killDelayMs = 1500;

/** Never rejects. */
export function runCommandCollect(
  command: string,
  args: readonly string[],
  options: CommandOptions = {},
): Promise<CommandResult> {
  if (options.signal?.aborted) {
    return Promise.resolve({ code: 130, stdout: '', stderr: 'aborted', aborted: true });
  }
  return collect(command, args, options).catch((error) => ({
    code: 1,
    stdout: '',
    stderr: messageOf(error),
  }));
}

function collect(command: string, args: readonly string[], options: CommandOptions) {
  const { cwd, env = process.env, timeoutMs, signal, onInput, onErrorLine } = options;
  return new Promise<CommandResult>((resolve) => {
    const child = startTree(command, args, { cwd, env });
    let stdout = '';
    let stderr = '';
    let timeoutTimer: NodeJS.Timeout | undefined;
    let stopping: Promise<void> | undefined;
    const withNote = (note: string) => ({ stdout, stderr: `${stderr}\n${note}`.trim() });
    const stop = () => {
      stopping ??= stopTree(child, { graceMs: killDelayMs });
    };

    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      stdout += text;
      options.onOutput?.(stdout);
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderr += text;
      if (!onErrorLine || !text.includes('\n')) return;
      const lines = stderr.split('\n');
      stderr = lines.pop() ?? '';
      for (const line of lines) onErrorLine(line);
    });
    if (onInput) onInput(child.stdin);
    else child.stdin.end();

    signal?.addEventListener('abort', stop);
    if (timeoutMs && timeoutMs > 0) {
      timeoutTimer = setTimeout(() => {
        stop();
        const note = `command timed out after ${timeoutMs}ms: ${[command, ...args].join(' ')}`;
        resolve({ code: 124, ...withNote(note), timedOut: true });
      }, timeoutMs).unref();
    }

    child.on('error', (error) => resolve({ code: 1, ...withNote(error.message) }));
    child.on('close', (code) => {
      signal?.removeEventListener('abort', stop);
      clearTimeout(timeoutTimer);
      // A descendant that ignored the request to stop must not outlive the child.
      if (stopping) killProcessTree(child, true);
      if (onErrorLine && stderr) {
        onErrorLine(stderr);
        stderr = '';
      }
      const wasCutShort = signal?.aborted && code !== 0;
      resolve({
        code: code ?? 1,
        stdout,
        stderr,
        ...(wasCutShort && { code: 130, aborted: true }),
      });
    });
  });
}

export const commandOutputText = ({ stderr, stdout }: CommandResult): string =>
  [stderr, stdout].filter(Boolean).join('\n');
