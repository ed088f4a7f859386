// Runs tools of the operating system. Tests replace these members to play macOS or Windows.
import { execFile, spawn } from 'node:child_process';
import { promisify } from 'node:util';

export interface ToolOptions {
  timeoutMs?: number;
  maxOutputBytes?: number;
}

export const systemTools = {
  /** Rejects if the tool is missing, fails or exceeds a limit. */
  run(
    program: string,
    args: readonly string[],
    { timeoutMs = 0, maxOutputBytes = 64 * 1024 * 1024 }: ToolOptions = {},
  ): Promise<{ stdout: string; stderr: string }> {
    const options = { timeout: timeoutMs, maxBuffer: maxOutputBytes, windowsHide: true };
    return promisify(execFile)(program, args, options);
  },

  /** Starts a program that outlives this process. Throws if it cannot be started. */
  startDetached(program: string, args: readonly string[], env = process.env): void {
    const child = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true, env });
    child.on('error', () => {}).unref();
    if (child.pid === undefined) throw new Error(`${program} could not be started`);
  },
};
