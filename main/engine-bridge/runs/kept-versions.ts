// Versions of an app's branch copy that outlive a run: the one before a change that may still be
// rejected, and the unfinished work of a run that may be resumed. They lie in the app's trash until
// the next start.
import { existsSync, statSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { TRASH_DIR_NAME, UNFINISHED_PREFIX } from '../../app-branch/trash-gc.ts';
import {
  getAppContainerDir,
  listAppIds,
  readAppRevFast,
  resolveAppDir,
  sanitizeAppId,
} from '../../app-home/app-paths.ts';
import { withContainerLock } from '../../app-home/container-lock.ts';
import { copyAppTo, moveSnapshotTo, restoreAppFrom, snapshotRollback } from './kivo-snapshot.ts';

/** By app: the run that changed it, and which branch folder that was. */
const versionsBefore = new Map<string, { runId: string; folderId: string }>();
/** By app: its revision after the interrupted run was rolled back. */
const revisionsAtInterruption = new Map<string, number>();

/** Keeps the run's snapshot for `undoRun`. Call it right before the commit. */
export function keepVersionBefore(appId: string, runId: string): Promise<void> {
  return attempt(appId, async () => {
    versionsBefore.delete(appId);
    await clearBrokenMark(appId);
    if (await moveSnapshotTo(appId, runId, await emptyPlace(appId, 'before-run'))) {
      versionsBefore.set(appId, { runId, folderId: branchFolderId(appId) });
    }
  });
}

/** Takes back a committed run and its repairs. False if the earlier version is no longer known. */
export function undoRun(appId: string, runId: string): Promise<boolean> {
  const id = sanitizeAppId(appId);
  return withContainerLock(id, async () => {
    const kept = versionsBefore.get(id);
    const folder = placeOf(id, 'before-run');
    // A merge, discard or install has replaced the branch folder, and must not be undone.
    if (kept?.runId !== runId || !existsSync(folder) || kept.folderId !== branchFolderId(id)) {
      return false;
    }
    versionsBefore.delete(id);
    await restoreAppFrom(id, folder);
    return true;
  });
}

/** The run has left an app that cannot start. Unless that is repaired, the next start undoes it. */
export function markAsBroken(appId: string, runId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  return attempt(id, async () => {
    const kept = versionsBefore.get(id);
    if (kept?.runId === runId) await writeFile(placeOf(id, 'broken-mark'), kept.folderId);
  });
}

export const clearBrokenMark = (appId: string) =>
  rm(placeOf(appId, 'broken-mark'), { force: true });

/** At start: takes back the runs whose repair a quit has cut short, and drops the other versions. */
export async function undoBrokenRuns(): Promise<void> {
  for (const appId of await listAppIds()) {
    const folder = placeOf(appId, 'before-run');
    if (!existsSync(folder)) continue;
    await attempt(appId, async () => {
      const brokenFolderId = await readFile(placeOf(appId, 'broken-mark'), 'utf8').catch(() => '');
      if (brokenFolderId === branchFolderId(appId)) await restoreAppFrom(appId, folder);
      await clearBrokenMark(appId);
      await rm(folder, { recursive: true, force: true });
    });
  }
}

/** Rolls the run back, and keeps what it had written for `restoreInterruptedWork`. */
export async function setAsideInterruptedWork(appId: string, runId: string): Promise<void> {
  revisionsAtInterruption.delete(appId);
  let isKept = false;
  await attempt(appId, async () => {
    await copyAppTo(appId, await emptyPlace(appId, 'interrupted-run'));
    isKept = true;
  });
  await snapshotRollback(appId, runId);
  if (isKept) revisionsAtInterruption.set(appId, readAppRevFast(appId));
}

/** Does nothing if the app was changed meanwhile. The caller's run must hold the app. */
export function restoreInterruptedWork(appId: string): Promise<void> {
  return attempt(appId, async () => {
    const folder = placeOf(appId, 'interrupted-run');
    const isCurrent = revisionsAtInterruption.get(appId) === readAppRevFast(appId);
    revisionsAtInterruption.delete(appId);
    if (isCurrent && existsSync(folder)) await restoreAppFrom(appId, folder);
  });
}

/** The trash's own sweep removes the unfinished work; `undoBrokenRuns` removes the rest. */
const names = {
  'before-run': '.before-run',
  'broken-mark': '.broken-mark',
  'interrupted-run': `${UNFINISHED_PREFIX}interrupted-run`,
};
type Kind = keyof typeof names;

const placeOf = (appId: string, kind: Kind) =>
  join(getAppContainerDir(appId), TRASH_DIR_NAME, names[kind]);

async function emptyPlace(appId: string, kind: Kind): Promise<string> {
  const folder = placeOf(appId, kind);
  await rm(folder, { recursive: true, force: true });
  await mkdir(dirname(folder), { recursive: true });
  return folder;
}

function branchFolderId(appId: string): string {
  const stats = statSync(resolveAppDir(appId), { bigint: true, throwIfNoEntry: false });
  return `${stats?.ino} ${stats?.birthtimeNs}`;
}

const attempt = (appId: string, work: () => Promise<void>) =>
  withContainerLock(appId, work).catch((error) => console.warn(`[kept-versions] ${appId}:`, error));
