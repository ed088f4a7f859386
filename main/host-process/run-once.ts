// Runs a program to its end and collects its output.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import type { Readable } from 'node:stream';
import { stopTree } from '@kivostrell/node-kit/process-tree';
import { exitCodeOf, whenChildEnded } from './child-end.ts';

const maxOutputBytes = 10 * 1024 * 1024;

export async function runOnce(child: ChildProcessWithoutNullStreams, timeoutMs: number) {
  const ended = whenChildEnded(child);
  const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)];
  child.stdin.end();
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    void stopTree(child);
  }, timeoutMs);
  const end = await ended;
  clearTimeout(timer);
  if ('error' in end) throw end.error;
  return {
    ok: end.code === 0 && !timedOut,
    exitCode: exitCodeOf(end),
    stdout: stdout.text(),
    stderr: stderr.text(),
    timedOut,
    truncated: stdout.isCut() || stderr.isCut(),
  };
}

/** Reads on past the limit, so that the program doesn't stall. */
function collect(pipe: Readable) {
  const chunks: Buffer[] = [];
  let bytes = 0;
  pipe.on('data', (chunk: Buffer) => {
    if (bytes < maxOutputBytes) chunks.push(chunk.subarray(0, maxOutputBytes - bytes));
    bytes += chunk.length;
  });
  return { text: () => Buffer.concat(chunks).toString(), isCut: () => bytes > maxOutputBytes };
}
