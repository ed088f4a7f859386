// What the runs of a conversation had written when a limit or a crash ended them. It lies in the app's
// trash until a later run of the conversation has gone on with it.
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { TRASH_DIR_NAME } from '../../app-branch/trash-gc.ts';
import { getAppContainerDir, listAppIds } from '../../app-home/app-paths.ts';
import {
  describeBranch,
  describeCopy,
  reopenUnacceptedRuns,
  whileLocked,
} from './kept-versions.ts';
import {
  copyAppTo,
  copySavedApp,
  restoreAppFrom,
  scanAndRollbackOrphans,
  snapshotRollback,
} from './kivo-snapshot.ts';

/** Rolls the run back, and keeps what it has changed. */
export async function setAsideWork(appId: string, runId: string, sessionId: string): Promise<void> {
  const { folder, app, basis } = placeOf(appId, sessionId);
  let isKept = false;
  await whileLocked(appId, async () => {
    // Work that a later run has based on this one's holds its changes too.
    isKept = readBasis(basis) === (await describeBranch(appId));
    if (isKept) return;
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    await copyAppTo(appId, app);
    isKept = true;
  });
  await snapshotRollback(appId, runId);
  await whileLocked(appId, async () => {
    const stateBefore = await describeBranch(appId);
    if (isKept && (await describeCopy(app)) !== stateBefore) await writeFile(basis, stateBefore);
    else await rm(folder, { recursive: true, force: true });
  });
}

/**
 * At start: takes back what the runs of the previous process had neither finished nor delivered, and
 * keeps it for their conversations.
 */
export async function recoverInterruptedRuns(): Promise<void> {
  const recover = () =>
    scanAndRollbackOrphans((appId, runId, sessionId) =>
      sessionId ? setAsideWork(appId, runId, sessionId) : snapshotRollback(appId, runId),
    );
  await recover();
  await reopenUnacceptedRuns();
  await recover();
}

/** The apps with work of this conversation. */
export async function listInterruptedApps(sessionId: string): Promise<string[]> {
  return (await listAppIds()).filter((appId) => existsSync(placeOf(appId, sessionId).basis));
}

/**
 * False if the app was changed meanwhile, for example by an install: the work is based on the older
 * version. The caller's run must hold the app. The work stays in the trash until it is dropped.
 */
export async function putBackWork(appId: string, sessionId: string): Promise<boolean> {
  const { folder, app, basis } = placeOf(appId, sessionId);
  let isBack = false;
  await whileLocked(appId, async () => {
    if (readBasis(basis) !== (await describeBranch(appId))) return;
    const copy = join(folder, 'copy');
    await rm(copy, { recursive: true, force: true });
    await copySavedApp(app, copy);
    await restoreAppFrom(appId, copy);
    isBack = true;
  });
  return isBack;
}

export const dropWork = (appId: string, sessionId: string): Promise<void> =>
  whileLocked(appId, () => rm(placeOf(appId, sessionId).folder, { recursive: true, force: true }));

/** For a conversation that is deleted, or whose user wants to start over. */
export async function dropAllWork(sessionId: string): Promise<void> {
  for (const appId of await listInterruptedApps(sessionId)) await dropWork(appId, sessionId);
}

const readBasis = (path: string) => (existsSync(path) ? readFileSync(path, 'utf8') : undefined);

/** No collection of the trash removes this. `basis` tells to which version the work belongs. */
function placeOf(appId: string, sessionId: string) {
  const name = `.interrupted-run-${sessionId.replace(/[^\w-]/g, '_')}`;
  const folder = join(getAppContainerDir(appId), TRASH_DIR_NAME, name);
  return { folder, app: join(folder, 'app'), basis: join(folder, 'basis') };
}
