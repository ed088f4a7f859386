// Turns the branch copy that the agent has written into the app's current version.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AppDeliveryCalls } from '../../contracts/ipc/app-delivery.ts';
import { JOURNEYS_FILE } from '../../contracts/journeys/journeys.ts';
import { listChangedJourneys } from '../../contracts/self-test/changed-journeys.ts';
import { isForkOfMain } from '../app-branch/freshness.ts';
import { readAppRevFast, resolveAppDir } from '../app-home/app-paths.ts';
import { hasAgentWork } from '../app-home/app-work.ts';
import { acceptBranch } from '../app-lifecycle/accept-branch.ts';
import {
  clearBrokenMark,
  findVersionBefore,
  markAsBroken,
  noteResult,
  undoRun,
} from '../engine-bridge/runs/kept-versions.ts';
import { emitKivoAgentAppInstalled } from '../engine-bridge/side-channels.ts';
import { watchDeclaredGrants } from '../install/declared-grants.ts';
import { readAnyManifest } from '../install/package-record.ts';
import { handle } from '../ipc/registry.ts';
import { getLogFacade } from '../logs/services.ts';
import { checkDelivery } from './check-delivery.ts';
import { settleFindings } from './test-delivery.ts';

export function registerDeliveryIPC(): void {
  handle('app-delivery:check', async (appId, round, runId) => {
    // The shell may have added a manifest, or applied a patch.
    await noteResult(appId);
    const check = await checkDelivery(appId, round);
    if (check.defects?.isBroken) await markAsBroken(appId, runId);
    const [before, now] = await Promise.all(
      [findVersionBefore(appId, runId), resolveAppDir(appId)].map(readJourneys),
    );
    return { ok: true, ...check, changedJourneys: listChangedJourneys(before, now) };
  });
  handle('app-delivery:accept', async (appId, delivery) => {
    await acceptDelivery(appId, delivery);
    return { ok: true };
  });
  handle('app-delivery:reject', async (appId, runId) => ({
    ok: true,
    isUndone: await undoRun(appId, runId),
  }));
}

const readJourneys = (folder = '') =>
  readFile(join(folder, JOURNEYS_FILE), 'utf8').catch(() => undefined);

type Delivery = Parameters<AppDeliveryCalls['app-delivery:accept']>[1];

async function acceptDelivery(appId: string, delivery: Delivery): Promise<void> {
  const { isNew, isFinal, change: delta, previousHash, newHash } = delivery;
  const auditGrants = watchDeclaredGrants('ai-generated', appId, 'main');
  await clearBrokenMark(appId);
  auditGrants(appId, 'branch');
  const hasTools = await acceptBranch(appId, isFinal && (await mayBeStable(appId)));
  if (delivery.isSettled) await settleFindings(appId);
  const version = readAppRevFast(appId);
  if (hasTools) announceRegistration(appId, newHash, version);
  const log = getLogFacade();
  if (isNew) {
    log.lifecycle(appId, { event_type: 'created', version, contentHash: newHash }, 'renderer');
    log.lifecycle(appId, { event_type: 'installed', version, installer: 'auto' }, 'renderer');
  } else {
    const update = { event_type: 'updated', version, delta, previousHash, newHash } as const;
    log.lifecycle(appId, update, 'renderer');
  }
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

/** Not while another run writes the next version, nor in place of a newer release. */
async function mayBeStable(appId: string): Promise<boolean> {
  if (!existsSync(resolveAppDir(appId, 'main'))) return true;
  return !hasAgentWork(appId) && (await isForkOfMain(appId));
}
