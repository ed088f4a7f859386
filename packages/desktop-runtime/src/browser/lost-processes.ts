import type { ChildProcessGone } from '../interface.ts';

/** SIGINT, SIGKILL and SIGTERM; any other signal means a crash. */
const KILLS = [2, 9, 15];

/** The browser restarts its helper processes itself and reports that only in its log. */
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
