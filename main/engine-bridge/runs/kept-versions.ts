// An app's branch copy as it was before a change that may still be rejected. It lies in the app's trash
// until the next start.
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
import { moveSnapshotTo, restoreAppFrom } from './kivo-snapshot.ts';

interface KeptVersion {
  runId: string;
  /** What the run and its repairs have left. */
  result: string;
}

/** By app. */
const versionsBefore = new Map<string, KeptVersion>();

/** Keeps the run's snapshot for `undoRun`. Call it right before the commit. */
export function keepVersionBefore(appId: string, runId: string): Promise<void> {
  return whileLocked(appId, async () => {
    versionsBefore.delete(appId);
    await clearBrokenMark(appId);
    if (await moveSnapshotTo(appId, runId, await emptyPlace(appId, 'before-run'))) {
      versionsBefore.set(appId, { runId, result: await describeResult(appId) });
    }
  });
}

/** The run's delivery, or a repair, has changed the app once more. */
export function noteResult(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  return whileLocked(id, async () => {
    const kept = versionsBefore.get(id);
    if (!kept) return;
    kept.result = await describeResult(id);
    const mark = placeOf(id, 'broken-mark');
    if (existsSync(mark)) await writeFile(mark, kept.result);
  });
}

/** Before a repair: what the user has changed since must not be taken back with it. */
export function forgetIfChanged(appId: string): Promise<void> {
  return whileLocked(appId, async () => {
    const kept = versionsBefore.get(appId);
    if (kept && kept.result !== (await describeResult(appId))) versionsBefore.delete(appId);
  });
}

/** The folder with the app as it was before the run, if that version is still kept. */
export const findVersionBefore = (appId: string, runId: string): string | undefined =>
  versionsBefore.get(sanitizeAppId(appId))?.runId === runId
    ? placeOf(sanitizeAppId(appId), 'before-run')
    : undefined;

/**
 * Takes back a committed run and its repairs. False if the earlier version is no longer known, or the
 * app was changed since: by the user, or by a merge, discard or install.
 */
export function undoRun(appId: string, runId: string): Promise<boolean> {
  const id = sanitizeAppId(appId);
  return withContainerLock(id, async () => {
    const kept = versionsBefore.get(id);
    const folder = placeOf(id, 'before-run');
    if (kept?.runId !== runId || !existsSync(folder)) return false;
    if (kept.result !== (await describeResult(id))) return false;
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
  return whileLocked(id, async () => {
    const kept = versionsBefore.get(id);
    if (kept?.runId === runId) await writeFile(placeOf(id, 'broken-mark'), kept.result);
  });
}

export const clearBrokenMark = (appId: string) =>
  rm(placeOf(appId, 'broken-mark'), { force: true });

/** At start: takes back the runs whose repair a quit has cut short, and drops the other versions. */
export async function undoBrokenRuns(): Promise<void> {
  for (const appId of await listAppIds()) {
    const folder = placeOf(appId, 'before-run');
    if (!existsSync(folder)) continue;
    await whileLocked(appId, async () => {
      const broken = await readFile(placeOf(appId, 'broken-mark'), 'utf8').catch(() => '');
      // Marks of older versions only name the folder.
      if (broken && (await describeResult(appId)).startsWith(broken)) {
        await restoreAppFrom(appId, folder);
      }
      await clearBrokenMark(appId);
      await rm(folder, { recursive: true, force: true });
    });
  }
}

/** A merge or discard makes a new folder, but it changes nothing if the files stay the same. */
export async function describeBranch(appId: string): Promise<string> {
  const folder = resolveAppDir(appId);
  return `${await hashAuthoredFiles(folder)} ${readAppVersion(folder)}`;
}

/** No collection of the trash removes these; `undoBrokenRuns` does, at the next start. */
const names = {
  'before-run': '.before-run',
  'broken-mark': '.broken-mark',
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

async function describeResult(appId: string): Promise<string> {
  const stats = statSync(resolveAppDir(appId), { bigint: true, throwIfNoEntry: false });
  return `${stats?.ino} ${stats?.birthtimeNs} ${await describeBranch(appId)}`;
}

/** Never fails: runs wait for this, and another program may hold a file open. */
export const whileLocked = (appId: string, work: () => Promise<void>): Promise<void> =>
  withContainerLock(appId, work).catch((error) => console.warn(`[kept-versions] ${appId}:`, error));
