import type { ChildProcessGone } from '../interface.ts';

/** The signals that end a process from outside; any other one means that it has crashed. */
const KILLS = [2, 9, 15];

/** What the browser replaces by itself it only mentions in its log. */
export function parseProcessLoss(line: string): ChildProcessGone | undefined {
  const gpuExit = /GPU process exited unexpectedly: exit_code=(-?\d+)/.exec(line)?.[1];
  if (gpuExit !== undefined) {
    const exitCode = Number(gpuExit);
    return { type: 'gpu', reason: KILLS.includes(exitCode) ? 'killed' : 'crashed', exitCode };
  }
  if (line.includes('Network service crashed or was terminated')) {
    return { type: 'utility', name: 'Network Service', reason: 'abnormal-exit', exitCode: 0 };
  }
  return undefined;
}
