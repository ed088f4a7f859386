// Turns the branch copy that the agent has written into the app's current version.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppDeliveryCalls } from '../../contracts/ipc/app-delivery.ts';
import { JOURNEYS_FILE } from '../../contracts/journeys/journeys.ts';
import { listChangedJourneys } from '../../contracts/self-test/changed-journeys.ts';
import { hashAuthoredFiles } from '../app-branch/hash.ts';
import { readAppRevFast, resolveAppDir } from '../app-home/app-paths.ts';
import { hasAgentWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { continueLineage } from '../app-index/lineage.ts';
import { acceptBranch, previewBranch } from '../app-lifecycle/accept-branch.ts';
import {
  findVersionBefore,
  forgetVersionBefore,
  isResultOf,
  noteResult,
  undoRun,
} from '../engine-bridge/runs/kept-versions.ts';
import { emitKivoAgentAppInstalled } from '../engine-bridge/side-channels.ts';
import { archiveBeforeOverwrite } from '../install/archive.ts';
import { watchDeclaredGrants } from '../install/declared-grants.ts';
import { readAnyManifest } from '../install/package-record.ts';
import { handle } from '../ipc/registry.ts';
import { getLogFacade } from '../logs/services.ts';
import { checkDelivery } from './check-delivery.ts';
import { settleFindings } from './test-delivery.ts';

export function registerDeliveryIPC(): void {
  handle('app-delivery:check', async (appId, round, runId) => {
    await keepLineage(appId, runId);
    // The shell may have added a manifest, or applied a patch.
    await noteResult(appId);
    const check = await checkDelivery(appId, round);
    const [before, now] = await Promise.all(
      [findVersionBefore(appId, runId), resolveAppDir(appId)].map(readJourneys),
    );
    return { ok: true, ...check, changedJourneys: listChangedJourneys(before, now) };
  });
  handle('app-delivery:accept', async (appId, delivery) => ({
    ok: true,
    isWaiting: await acceptDelivery(appId, delivery),
  }));
  handle('app-delivery:reject', async (appId, runId) => ({
    ok: true,
    isUndone: await undoRun(appId, runId),
  }));
}

/** An agent that writes the manifest anew drops the ids. */
async function keepLineage(appId: string, runId: string): Promise<void> {
  const before = findVersionBefore(appId, runId);
  await withContainerLock(appId, () =>
    continueLineage(resolveAppDir(appId), appId, { isOwnWork: true, before }),
  ).catch((error) => console.warn(`[app-delivery] the lineage of ${appId}:`, error));
}

const readJourneys = (folder = '') =>
  readFile(join(folder, JOURNEYS_FILE), 'utf8').catch(() => undefined);

type Delivery = Parameters<AppDeliveryCalls['app-delivery:accept']>[1];

/** Returns whether the version waits to be merged. */
async function acceptDelivery(appId: string, delivery: Delivery): Promise<boolean> {
  const { runId, isNew, isFinal, change: delta, previousHash, newHash } = delivery;
  const auditGrants = watchDeclaredGrants('ai-generated', appId, 'main');
  auditGrants(appId, 'branch');
  const { hasTools, isWaiting } = isFinal
    ? await acceptBranch(appId, await mayBeStable(appId, runId))
    : await previewBranch(appId);
  if (isFinal) {
    await archiveVersionBefore(appId, runId);
    await forgetVersionBefore(appId);
    await settleFindings(appId, delivery.isAsked);
  }
  const version = readAppRevFast(appId);
  if (hasTools && !isWaiting) announceRegistration(appId, newHash, version);
  const log = getLogFacade();
  if (isNew) {
    log.lifecycle(appId, { event_type: 'created', version, contentHash: newHash }, 'renderer');
    log.lifecycle(appId, { event_type: 'installed', version, installer: 'auto' }, 'renderer');
  } else {
    const update = { event_type: 'updated', version, delta, previousHash, newHash } as const;
    log.lifecycle(appId, update, 'renderer');
  }
  return isWaiting;
}

/** The user may want it back long after the run. */
async function archiveVersionBefore(appId: string, runId: string): Promise<void> {
  const before = findVersionBefore(appId, runId);
  if (!before) return;
  await withContainerLock(appId, () => archiveBeforeOverwrite(before, appId)).catch((error) =>
    console.warn(`[app-delivery] the version of ${appId} before the run:`, error),
  );
}

function announceRegistration(appId: string, contentHash: string, appRev: number): void {
  const packageMeta = { manifest: readAnyManifest(resolveAppDir(appId)) ?? {} };
  emitKivoAgentAppInstalled({
    appId,
    bundleName: 'experimental',
    packageMeta,
    contentHash,
    appRev,
  });
}

/**
 * The run must have begun with the app that the user has now, and alone have changed it since. Otherwise
 * they would accept changes along with it that they have left waiting, or lose a newer release. Nor may
 * another run be at work.
 */
async function mayBeStable(appId: string, runId: string): Promise<boolean> {
  const stable = resolveAppDir(appId, 'main');
  if (!existsSync(stable)) return true;
  if (hasAgentWork(appId)) return false;
  const stableHash = await hashAuthoredFiles(stable);
  // A resumed run delivers again what a quit has let be accepted, but not be reported.
  if (stableHash === (await hashAuthoredFiles(resolveAppDir(appId, 'branch')))) return true;
  const before = findVersionBefore(appId, runId);
  if (!before || !(await isResultOf(appId, runId))) return false;
  return (await hashAuthoredFiles(before)) === stableHash;
}
