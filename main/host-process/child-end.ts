import type { ChildProcess } from 'node:child_process';

type ChildEnd = { code: number | null; signal: string | null } | { error: Error };

/** A descendant in the background may hold the pipes open long after the exit. */
const outputAfterExitMs = 1000;

/** Resolves when the child has failed to start, or has exited and its output has been read. */
export function whenChildEnded(child: ChildProcess): Promise<ChildEnd> {
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ error }));
    child.on('close', (code, signal) => resolve({ code, signal }));
    child.on('exit', (code, signal) => {
      setTimeout(resolve, outputAfterExitMs, { code, signal }).unref();
    });
  });
}

export const exitCodeOf = ({ code, signal }: { code: number | null; signal: string | null }) =>
  code ?? (signal ? 128 : 1);
