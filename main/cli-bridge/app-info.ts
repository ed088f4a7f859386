// What the bridge knows about an installed app, and the checks that guard a write to it.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { AppInfo, LeaseFacts } from '../../contracts/cli-bridge/messages.ts';
import { LEASE_HEADER } from '../../contracts/cli-bridge/routes.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import {
  type AppMode,
  CLI_REV_FILENAME,
  getAppContainerDir,
  resolveAppDir,
} from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { listArchived } from '../install/archive.ts';
import { getLeaseManager, type Lease } from '../logs/leases.ts';
import { BridgeError, type BridgeRequest } from './http.ts';

const cliRevPath = (appId: string) => join(getAppContainerDir(appId), CLI_REV_FILENAME);

function holdsApp(folder: string): boolean {
  const has = (name: string) => existsSync(join(folder, name));
  return has('index.html') && (has('manifest.json') || has('kivo.json'));
}

function findEditDir(appId: string, installMode: AppMode = 'branch'): string | undefined {
  const modes = [installMode, 'branch', 'main'] as const;
  const copies = modes.map((mode) => resolveAppDir(appId, mode));
  return [...copies, getAppContainerDir(appId)].find(holdsApp);
}

export const isInstalled = (appId: string) => findEditDir(appId) !== undefined;

/** Lets "todo" name the app that was installed as "app.local.todo". */
export function resolveInstalledId(appId: string): string {
  const installId = normalizeV2IdToV1AppId(appId);
  return installId !== appId && !isInstalled(appId) && isInstalled(installId) ? installId : appId;
}

export async function describeApp(appId: string, installMode?: AppMode): Promise<AppInfo> {
  // Under the lock: in the middle of a merge the app would look missing.
  const app = await withContainerLock(appId, async () => {
    const editDir = findEditDir(appId, installMode) ?? null;
    return {
      ok: true as const,
      appId,
      installed: editDir !== null,
      hasMain: holdsApp(resolveAppDir(appId, 'main')),
      rev: readCliRev(appId),
      editDir,
      contentHash: (editDir && (await hashComparableAppFiles(editDir))) ?? null,
    };
  });
  // Last, as it waits for the archive: a delivery must not take what others change meanwhile for its own.
  const replaced = (await listArchived(appId)).filter(({ dir }) => holdsApp(dir));
  return { ...app, replaced };
}

export function readCliRev(appId: string): number {
  try {
    return Math.max(Number.parseInt(readFileSync(cliRevPath(appId), 'utf8'), 10) || 0, 0);
  } catch {
    return 0;
  }
}

export function advanceCliRev(appId: string): Promise<number> {
  return withContainerLock(appId, async () => {
    const rev = readCliRev(appId) + 1;
    await atomicWrite(cliRevPath(appId), String(rev));
    return rev;
  });
}

export function publicFactsOf({ leaseId: _secret, ...facts }: Lease): LeaseFacts {
  return facts;
}

/** Refuses a stale caller, or one without the app's lease. It doesn't serialise writers. */
export function checkInstallPrerequisites(
  { ifMatch, leaseId }: BridgeRequest,
  appId: string,
): void {
  const rev = readCliRev(appId);
  if (ifMatch !== undefined && ifMatch !== rev) {
    throw new BridgeError(
      409,
      `E_REV_MISMATCH: expected rev:${ifMatch}, current rev:${rev}. Retry with --if-match rev:${rev} (or omit --if-match to skip CAS).`,
      { rev },
    );
  }
  const lease = getLeaseManager().inspect(appId);
  if (lease && lease.leaseId !== leaseId) {
    throw new BridgeError(
      423,
      `E_LOCKED: app is leased; provide ${LEASE_HEADER}: <leaseId> to proceed`,
      { lease: publicFactsOf(lease) },
    );
  }
}
