// Adds the packages for office documents to a freshly installed Python.
import { createInterface } from 'node:readline';
import { RECOMMENDED_PYTHON_PACKAGES_FOR_OFFICE } from '@kivostrell/kivoagent/tools/code';
import { endTree, startTree } from '@kivostrell/node-kit/process-tree';
import { withoutModelKeys } from '../../contracts/engine/model-keys.ts';
import type { RuntimeInstallProgress } from '../../contracts/engine/runtime-install.ts';
import { whenChildEnded } from '../host-process/child-end.ts';

const timeoutBoundsMs = { default: 300_000, min: 30_000, max: 1_800_000 };

/** True if all of them were installed. */
export async function installOfficePackages(
  python: string,
  signal: AbortSignal,
  report: (progress: RuntimeInstallProgress) => void,
): Promise<boolean> {
  const packages = RECOMMENDED_PYTHON_PACKAGES_FOR_OFFICE;
  const timeoutMs = clampPipTimeoutMs(process.env.KIVOSTRELL_PIP_INSTALL_TIMEOUT_MS);
  const stop = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]);
  let installed = 0;
  // One at a time: pip installs nothing if a single package of a call fails.
  for (const [index, name] of packages.entries()) {
    const reportPackage = (currentPackage: string) =>
      report({
        status: 'installing-packages',
        percent: (100 * index) / packages.length,
        packageIndex: index + 1,
        packageTotal: packages.length,
        currentPackage,
      });
    if (stop.aborted) break;
    reportPackage(name);
    if (await runPip(python, name, stop, reportPackage)) installed++;
  }
  signal.throwIfAborted();
  return installed === packages.length;
}

function clampPipTimeoutMs(setting: string | undefined): number {
  const ms = Math.ceil(Number(setting));
  if (!(ms > 0)) return timeoutBoundsMs.default;
  return Math.min(Math.max(ms, timeoutBoundsMs.min), timeoutBoundsMs.max);
}

async function runPip(
  python: string,
  name: string,
  signal: AbortSignal,
  onCollecting: (name: string) => void,
): Promise<boolean> {
  const args = ['-m', 'pip', 'install', '--no-input', '--disable-pip-version-check', name];
  const child = startTree(python, args, { env: withoutModelKeys(process.env) });
  const stop = () => endTree(child);
  signal.addEventListener('abort', stop);
  child.stdin.end();
  child.stderr.resume();
  createInterface(child.stdout).on('line', (line) => {
    const collected = /^[ \t]*Collecting ([\w.-]+)/.exec(line)?.[1];
    if (collected) onCollecting(collected);
  });
  const end = await whenChildEnded(child);
  signal.removeEventListener('abort', stop);
  return 'code' in end && end.code === 0;
}
