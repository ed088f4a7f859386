// An app's branch copy as it was before changes that nobody has accepted yet: their delivery is still
// being checked or repaired, or the agent has asked a question first. It lies in the app's trash.
import { existsSync, statSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { readAppVersion } from '../../../contracts/package/app-dir-reader.ts';
import { parseRecord } from '../../../contracts/records.ts';
import { hashAuthoredFiles } from '../../app-branch/hash.ts';
import { TRASH_DIR_NAME } from '../../app-branch/trash-gc.ts';
import {
  getAppContainerDir,
  listAppIds,
  resolveAppDir,
  sanitizeAppId,
} from '../../app-home/app-paths.ts';
import { withContainerLock } from '../../app-home/container-lock.ts';
import { makeSnapshotOf, moveSnapshotTo, restoreAppFrom, snapshotDirOf } from './kivo-snapshot.ts';

interface KeptVersion {
  /** The last run that was no repair. */
  runId: string;
  sessionId: string | undefined;
  /** What the run and its repairs have left. */
  result: string;
}

/** By app. */
const versionsBefore = new Map<string, KeptVersion>();

/** Whether the run, which is not settled yet, has changed the app. */
export async function hasChanged(appId: string, runId: string): Promise<boolean> {
  const before = snapshotDirOf(appId, runId);
  return existsSync(before) && (await describeCopy(before)) !== (await describeBranch(appId));
}

/** Keeps the run's snapshot until its changes are accepted. Call it right before the commit. */
export function keepVersionBefore(appId: string, runId: string, sessionId?: string): Promise<void> {
  return whileLocked(appId, async () => {
    // The run may have gone on with changes of an earlier one, as after a question.
    const isContinued = versionsBefore.delete(appId);
    if (!isContinued) await forgetVersionBefore(appId);
    const kept = { runId, sessionId, result: await describeResult(appId) };
    await mkdir(dirname(placeOf(appId)), { recursive: true });
    // Written first: a crash in between leaves the snapshot, which counts then.
    await writeNote(appId, kept);
    if (isContinued || (await moveSnapshotTo(appId, runId, placeOf(appId)))) {
      versionsBefore.set(appId, kept);
    } else await forgetVersionBefore(appId);
  });
}

/** The run's delivery, or a repair, has changed the app once more. */
export function noteResult(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  return whileLocked(id, async () => {
    const kept = versionsBefore.get(id);
    if (!kept) return;
    kept.result = await describeResult(id);
    await writeNote(id, kept);
  });
}

/** Before another run: what the user has changed since must not be taken back with it. */
export function forgetIfChanged(appId: string): Promise<void> {
  return whileLocked(appId, async () => {
    const kept = versionsBefore.get(appId);
    if (kept && kept.result !== (await describeResult(appId))) await forgetVersionBefore(appId);
  });
}

/** The folder with the app as it was before the run, if that version is still kept. */
export const findVersionBefore = (appId: string, runId: string): string | undefined =>
  versionsBefore.get(sanitizeAppId(appId))?.runId === runId
    ? placeOf(sanitizeAppId(appId))
    : undefined;

/** Whether the app is still what the run and its repairs have left. */
export async function isResultOf(appId: string, runId: string): Promise<boolean> {
  const kept = versionsBefore.get(sanitizeAppId(appId));
  return kept?.runId === runId && kept.result === (await describeResult(appId));
}

/**
 * Takes back a committed run and its repairs. False if the earlier version is no longer known, or the
 * app was changed since: by the user, or by a merge, discard or install.
 */
export function undoRun(appId: string, runId: string): Promise<boolean> {
  const id = sanitizeAppId(appId);
  return withContainerLock(id, async () => {
    if (!existsSync(placeOf(id)) || !(await isResultOf(id, runId))) return false;
    await restoreAppFrom(id, placeOf(id));
    await forgetVersionBefore(id);
    return true;
  });
}

/** The changes have been accepted, or the user has replaced the app's files. */
export async function forgetVersionBefore(appId: string): Promise<void> {
  const id = sanitizeAppId(appId);
  versionsBefore.delete(id);
  await rm(noteOf(id), { force: true });
  await rm(placeOf(id), { recursive: true, force: true });
}

/**
 * At start: turns the kept versions into snapshots again, so that the changes which a crash or a quit
 * has kept from being accepted are rolled back like those of an interrupted run.
 */
export async function reopenUnacceptedRuns(): Promise<void> {
  for (const appId of await listAppIds()) {
    if (!existsSync(placeOf(appId))) continue;
    await whileLocked(appId, async () => {
      const { result, sessionId } = await readNote(appId);
      const isUnchanged = (await describeCopy(placeOf(appId))) === (await describeBranch(appId));
      if (!isUnchanged && result === (await describeResult(appId))) {
        await makeSnapshotOf(appId, placeOf(appId), sessionId);
      }
      await forgetVersionBefore(appId);
    });
  }
}

/** A merge or discard makes a new folder, but it changes nothing if the files stay the same. */
export const describeBranch = (appId: string) => describeCopy(resolveAppDir(appId));

export const describeCopy = async (folder: string) =>
  `${await hashAuthoredFiles(folder)} ${readAppVersion(folder)}`;

/** No collection of the trash removes these. */
const placeOf = (appId: string) => join(getAppContainerDir(appId), TRASH_DIR_NAME, '.before-run');
const noteOf = (appId: string) => `${placeOf(appId)}.json`;

const writeNote = (appId: string, kept: KeptVersion) =>
  writeFile(noteOf(appId), JSON.stringify(kept));

const readNote = async (appId: string): Promise<Partial<KeptVersion>> =>
  parseRecord(await readFile(noteOf(appId), 'utf8').catch(() => '')) ?? {};

async function describeResult(appId: string): Promise<string> {
  const stats = statSync(resolveAppDir(appId), { bigint: true, throwIfNoEntry: false });
  return `${stats?.ino} ${stats?.birthtimeNs} ${await describeBranch(appId)}`;
}

/** Never fails: runs wait for this, and another program may hold a file open. */
export const whileLocked = (appId: string, work: () => Promise<void>): Promise<void> =>
  withContainerLock(appId, work).catch((error) => console.warn(`[kept-versions] ${appId}:`, error));
