// Runs a package under a temporary app id, to find out whether it works before it is installed.
import { randomUUID } from 'node:crypto';
import { cp, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { SilentRenderResult } from '../../contracts/ipc/silent-render.ts';
import {
  getAppContainerDir,
  isPreinstallProbeAppId,
  makePreinstallProbeAppId,
} from '../app-home/app-paths.ts';
import { getStagingBase, registerMount, unregisterMount } from '../app-home/staging-mounts.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { lazy } from '../core/lazy.ts';
import { validateKivoPackage } from '../install/engine-adapter.ts';
import { toInstallError } from '../install/failure.ts';
import { extractArtifact, readVerifiedArtifact } from '../install/staging.ts';
import { renderAppSilently } from '../silent-render/entry.ts';
import { renderTimeout } from '../silent-render/render-timeout.ts';
import { readPackageDescriptor, toBridgeError } from './app-writes.ts';
import { type BridgeRequest, invalid, optionalNumber } from './http.ts';

/** For a client that dies before its teardown. */
const SANDBOX_TTL_MS = 600_000;

const expiryTimers = new Map<string, NodeJS.Timeout>();
const remove = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 3 });

/** Mounts don't survive a restart, so whatever an earlier run left behind is garbage. */
const sweep = lazy(() => remove(getStagingBase()));

export async function mountSandbox({ input }: BridgeRequest) {
  const descriptor = readPackageDescriptor(input);
  const unpack = async (folder: string) => {
    await extractArtifact(await readVerifiedArtifact(descriptor), folder);
    await validateKivoPackage(folder);
  };
  return openSandbox(unpack, renderTimeout(optionalNumber(input.timeoutMs))).catch((error) => {
    throw toBridgeError(toInstallError(error));
  });
}

/** Loads a copy of an app's folder once, without the app's data and without a trace in its logs. */
export async function renderInSandbox(
  appFolder: string,
  timeoutMs: number,
): Promise<SilentRenderResult> {
  const { probeAppId, render } = await openSandbox(
    (folder) => cp(appFolder, folder, { recursive: true }),
    timeoutMs,
  );
  await teardownSandbox(probeAppId);
  return render;
}

async function openSandbox(fill: (folder: string) => Promise<void>, timeoutMs: number) {
  const probeAppId = makePreinstallProbeAppId(randomUUID());
  const folder = join(getStagingBase(), probeAppId);
  try {
    await sweep.load();
    await mkdir(folder, { recursive: true });
    await fill(folder);
    registerMount(probeAppId, folder);
    const expire = () =>
      teardownSandbox(probeAppId).catch((error) =>
        console.warn(`[cli-bridge] the sandbox ${probeAppId} stays behind:`, error),
      );
    expiryTimers.set(probeAppId, setTimeout(expire, SANDBOX_TTL_MS).unref());
    const render = await renderAppSilently(probeAppId, timeoutMs);
    return { ok: true, probeAppId, render } as const;
  } catch (error) {
    await teardownSandbox(probeAppId);
    throw error;
  }
}

export async function teardownSandbox(probeAppId: string) {
  if (!isPreinstallProbeAppId(probeAppId)) throw invalid(`${probeAppId} is not a sandbox`);
  clearTimeout(expiryTimers.get(probeAppId));
  expiryTimers.delete(probeAppId);
  getAppViewManager()?.destroyView(probeAppId);
  unregisterMount(probeAppId);
  await remove(join(getStagingBase(), probeAppId));
  // Logging for the sandbox's view may have created a container.
  await remove(getAppContainerDir(probeAppId));
  return { ok: true } as const;
}
