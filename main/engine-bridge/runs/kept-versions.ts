// Versions of an app's branch copy that outlive a run: the one before a change that may still be
// rejected, and the unfinished work of a run that may be resumed. They lie in the app's trash until
// the next start.
import { existsSync, statSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { readAppVersion } from '../../../contracts/package/app-dir-reader.ts';
import { hashAuthoredFiles } from '../../app-branch/hash.ts';
import { TRASH_DIR_NAME } from '../../app-branch/trash-gc.ts';
import {
  getAppContainerDir,
  listAppIds,
  resolveAppDir,
  sanitizeAppId,
} from '../../app-home/app-paths.ts';
import { withContainerLock } from '../../app-home/container-lock.ts';
import { copyAppTo, moveSnapshotTo, restoreAppFrom, snapshotRollback } from './kivo-snapshot.ts';

/** By app: the run that changed it, and which branch folder that was. */
const versionsBefore = new Map<string, { runId: string; folderId: string }>();
/** By app: what its branch copy was like after the interrupted run was rolled back. */
const statesAtInterruption = new Map<string, string>();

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

/** The folder with the app as it was before the run, if that version is still kept. */
export const findVersionBefore = (appId: string, runId: string): string | undefined =>
  versionsBefore.get(sanitizeAppId(appId))?.runId === runId
    ? placeOf(sanitizeAppId(appId), 'before-run')
    : undefined;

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

/** The user has replaced the app's files, so the run that changed them before can't be taken back. */
export function forgetVersionBefore(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  versionsBefore.delete(id);
  return clearBrokenMark(id);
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
    const interrupted = placeOf(appId, 'interrupted-run');
    // Runs wait for this function, so a file that another program holds open must not make it fail.
    await attempt(appId, () => rm(interrupted, { recursive: true, force: true }));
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
  statesAtInterruption.delete(appId);
  let isKept = false;
  await attempt(appId, async () => {
    await copyAppTo(appId, await emptyPlace(appId, 'interrupted-run'));
    isKept = true;
  });
  await snapshotRollback(appId, runId);
  if (!isKept) return;
  await attempt(appId, async () => {
    statesAtInterruption.set(appId, await describeBranch(appId));
  });
}

/**
 * Does nothing if the app was changed meanwhile, for example by an install: the kept work is based on
 * the older version. The caller's run must hold the app.
 */
export function restoreInterruptedWork(appId: string): Promise<void> {
  return attempt(appId, async () => {
    const folder = placeOf(appId, 'interrupted-run');
    const stateThen = statesAtInterruption.get(appId);
    statesAtInterruption.delete(appId);
    if (!existsSync(folder) || stateThen !== (await describeBranch(appId))) return;
    await restoreAppFrom(appId, folder);
  });
}

/** A merge or discard makes a new folder, but it changes nothing if the files stay the same. */
async function describeBranch(appId: string): Promise<string> {
  const folder = resolveAppDir(appId);
  return `${await hashAuthoredFiles(folder)} ${readAppVersion(folder)}`;
}

/** No collection of the trash removes these; `undoBrokenRuns` does, at the next start. */
const names = {
  'before-run': '.before-run',
  'broken-mark': '.broken-mark',
  'interrupted-run': '.interrupted-run',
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
