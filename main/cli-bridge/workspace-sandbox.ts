// Runs a package under a temporary app id, to find out whether it works before it is installed.
import { randomUUID } from 'node:crypto';
import { cp, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { SilentRenderResult } from '../../contracts/ipc/silent-render.ts';
import { withoutBlockedRequests } from '../../contracts/review/trial-errors.ts';
import {
  getAppContainerDir,
  isPreinstallProbeAppId,
  makePreinstallProbeAppId,
} from '../app-home/app-paths.ts';
import { getStagingBase, unregisterMount } from '../app-home/staging-mounts.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import {
  DestroyCoordinator,
  registerWcvExternalDestroyListener,
} from '../ephemeral/destroy-coordinator.ts';
import { removeOrphanSessions } from '../ephemeral/entry.ts';
import { archiveObservability, removeFolder } from '../ephemeral/orphan-sessions.ts';
import type { DestroyReason } from '../ephemeral/run-context.ts';
import { openStagingHost } from '../ephemeral/staging-host.ts';
import * as targets from '../ephemeral/target-registry.ts';
import { validateKivoPackage } from '../install/engine-adapter.ts';
import { toInstallError } from '../install/failure.ts';
import { extractArtifact, readVerifiedArtifact } from '../install/staging.ts';
import { renderAppSilently } from '../silent-render/entry.ts';
import { renderTimeout } from '../silent-render/render-timeout.ts';
import { readPackageDescriptor, toBridgeError } from './app-writes.ts';
import { BridgeError, type BridgeRequest, invalid, optionalNumber } from './http.ts';

/** For a client that dies before its teardown. */
const SANDBOX_TTL_MS = 600_000;
const MAX_RENDER_MS = 15_000;

const expiryTimers = new Map<string, NodeJS.Timeout>();

// A sandbox holds no lock, and the bridge closes its sockets and database along with its page.
const coordinator = new DestroyCoordinator({
  stopAsyncSources({ viewId }) {
    clearTimeout(expiryTimers.get(viewId));
    expiryTimers.delete(viewId);
  },
  destroyWebContentsView: ({ viewId }) => getAppViewManager()?.destroyView(viewId),
  archivePromotedObservability: archiveObservability,
  async unmountAndRemoveStaging({ viewId, workspaceRoot }) {
    unregisterMount(viewId);
    await removeFolder(workspaceRoot);
    // Logging for the sandbox's view may have created a container.
    await removeFolder(getAppContainerDir(viewId));
  },
});

export async function mountSandbox({ input }: BridgeRequest) {
  const descriptor = readPackageDescriptor(input);
  const unpack = async (folder: string) => {
    await extractArtifact(await readVerifiedArtifact(descriptor), folder);
    await validateKivoPackage(folder);
  };
  const timeoutMs = Math.min(optionalNumber(input.timeoutMs) ?? renderTimeout(), MAX_RENDER_MS);
  return openSandbox(unpack, timeoutMs).catch((error) => {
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
  teardownSandbox(probeAppId);
  return render;
}

async function openSandbox(fill: (folder: string) => Promise<void>, timeoutMs: number) {
  const probeAppId = makePreinstallProbeAppId(randomUUID());
  const folder = join(getStagingBase(), probeAppId);
  try {
    await removeOrphanSessions();
    await mkdir(folder, { recursive: true });
    await fill(folder);
    openStagingHost(probeAppId, folder);
    const timer = setTimeout(destroy, SANDBOX_TTL_MS, probeAppId, 'gc_ttl_expired');
    expiryTimers.set(probeAppId, timer.unref());
    const render = await runInSandbox(probeAppId, () => renderAppSilently(probeAppId, timeoutMs));
    return { ok: true, probeAppId, render: withoutBlockedRequests(render) } as const;
  } catch (error) {
    await destroy(probeAppId, 'probe_failed');
    await removeFolder(folder);
    throw error;
  }
}

/** Runs an operation on a sandbox. A teardown waits for it, and refuses new ones. */
export async function runInSandbox<T>(probeAppId: string, work: () => T): Promise<Awaited<T>> {
  if (!targets.enterInFlight(probeAppId)) {
    throw new BridgeError(503, `E_RUNTIME_UNAVAILABLE: the sandbox ${probeAppId} has ended`);
  }
  try {
    return await work();
  } finally {
    targets.leaveInFlight(probeAppId);
    watchView(probeAppId);
  }
}

/** An operation may have loaded a view for the sandbox. */
function watchView(probeAppId: string): void {
  const target = targets.resolveByViewId(probeAppId);
  const page = getAppViewManager()?.getViewEntry(probeAppId)?.page;
  if (!target || !page || target.pageId === page.id) return;
  targets.bindWebContents(probeAppId, page.id);
  registerWcvExternalDestroyListener(page, target.context, coordinator);
}

/** The sandbox takes no more work at once. The rest is slow, and an install must not wait for it. */
export function teardownSandbox(probeAppId: string) {
  if (!isPreinstallProbeAppId(probeAppId)) throw invalid(`${probeAppId} is not a sandbox`);
  void destroy(probeAppId, 'user_cancelled');
  return { ok: true } as const;
}

async function destroy(probeAppId: string, reason: DestroyReason): Promise<void> {
  const target = targets.resolveByViewId(probeAppId, { includeHidden: true });
  const journal = target && (await coordinator.destroy(target.context, reason));
  if (journal?.terminalState === 'destroy_failed') {
    console.warn(`[destroy:${probeAppId}] the teardown was incomplete:`, journal.errors);
  }
}
