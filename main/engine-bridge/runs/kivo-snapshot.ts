// Makes a run atomic for an app's folder: a snapshot is taken before the run, and a failed run is
// rolled back to it. A snapshot left behind by a crash is rolled back at the next start.
import { access, mkdir, readdir, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import { mapConcurrently } from '../../../contracts/map-concurrently.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { restoreMissingBranch } from '../../app-branch/ensure-branch.ts';
import {
  APP_LOG_FILES,
  listAppIds,
  resolveAppDir,
  sanitizeAppId,
} from '../../app-home/app-paths.ts';
import { fsyncDir } from '../../app-home/atomic-mv.ts';
import { withContainerLock } from '../../app-home/container-lock.ts';
import type { SkipRule } from '../../app-home/copy-folder.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import { getFileBroker } from '../../file-broker/services.ts';
import { copyTree, restoreTree } from './tree-copy.ts';

const SNAPSHOT_DIR_PREFIX = '.run-snapshot-';

/** System files at the top of an app's folder, which a rollback never touches. */
const SKIP_ROOT_ENTRIES: ReadonlySet<string> = new Set([
  'logs',
  ...APP_LOG_FILES,
  'app-health.json',
]);

/** The only entry in the snapshot of an app that did not exist before its run. */
const createSentinel = '.nosource';

// Prefixes of snapshots that are still being copied or no longer needed. Run ids never contain "~",
// so these are not mistaken for valid snapshots, and leftovers can be deleted.
const copyingPrefix = `${SNAPSHOT_DIR_PREFIX}~copying-`;
const spentPrefix = `${SNAPSHOT_DIR_PREFIX}~spent-`;
/** A file that names the conversation for which a run's work is kept if a crash interrupts it. */
const sessionPrefix = `${SNAPSHOT_DIR_PREFIX}~session-`;

/**
 * Takes the snapshot. The run must not write until this resolves; on failure it has no rollback.
 */
export async function snapshotBegin(
  appId: string,
  runId: string,
  sessionId?: string,
): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  const { appDir, snapshotDir } = place;
  await withContainerLock(place.appId, async () => {
    if (await exists(snapshotDir)) {
      return log(`begin: reusing existing snapshot ${snapshotDir}`);
    }
    // Settle first, so that a rollback cannot restore half a batch from an earlier process.
    await getFileBroker().settle(place.appId);
    await restoreMissingBranch(place.appId);
    const hasSource = await exists(appDir);
    const copyDir = join(appDir, copyingPrefix + place.runId);
    try {
      await rm(copyDir, { recursive: true, force: true });
      await mkdir(copyDir, { recursive: true });
      if (hasSource) await copyTree(appDir, copyDir, isLeftAlone);
      else await writeFile(join(copyDir, createSentinel), String(Date.now()));
      if (sessionId) await writeFile(sessionFileOf(place), sessionId);
      await renameWithRetry(copyDir, snapshotDir);
      await fsyncDir(appDir);
    } catch (error) {
      await rm(copyDir, { recursive: true, force: true }).catch(() => {});
      throw error;
    }
    if (hasSource) log(`begin: captured ${appDir} → ${snapshotDir}`);
    else log(`begin: live dir missing, sentinel snapshot at ${snapshotDir}`);
  }).catch((error) => warn(`begin FAILED for ${place.appId}/${place.runId}`, error));
}

/** The run succeeded: keep its changes and delete the snapshot. */
export async function snapshotCommit(appId: string, runId: string): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  await withContainerLock(place.appId, () => discard(place)).then(
    () => log(`commit: discarded ${place.snapshotDir}`),
    (error) => warn(`commit cleanup failed for ${place.snapshotDir}`, error),
  );
}

/** The run failed: restore the app's folder from the snapshot. */
export async function snapshotRollback(appId: string, runId: string): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  const { appDir, snapshotDir } = place;
  await withContainerLock(place.appId, async () => {
    if (!(await exists(snapshotDir))) {
      return log(`rollback: no snapshot at ${snapshotDir} — nothing to do`);
    }
    if (await isOfNewApp(place)) {
      await removeCreatedApp(place);
      return log(`rollback: removed newly-created app ${appDir}`);
    }
    const changes = await restoreTree(snapshotDir, appDir, isLeftAlone);
    await getFileBroker()
      .commitRestore(place.appId, changes)
      .catch((error) => warn('rollback: failed to bump .app-rev', error));
    await discard(place);
    log(`rollback: restored ${appDir} from ${snapshotDir}`);
  }).catch((error) => warn(`rollback FAILED for ${appDir}`, error));
}

/** The folder with the app as it was when the run began. It may not exist. */
export const snapshotDirOf = (appId: string, runId: string): string =>
  placeOf(appId, runId)?.snapshotDir ?? '';

/** False if the run has no snapshot, or created the app. The caller holds the container lock. */
export async function moveSnapshotTo(
  appId: string,
  runId: string,
  target: string,
): Promise<boolean> {
  const place = placeOf(appId, runId);
  if (!place || !(await exists(place.snapshotDir)) || (await isOfNewApp(place))) return false;
  await renameWithRetry(place.snapshotDir, target);
  return true;
}

/** Copies what a snapshot would hold. The caller holds the container lock. */
export async function copyAppTo(appId: string, target: string): Promise<void> {
  await mkdir(target);
  await copyTree(resolveAppDir(appId), target, isLeftAlone);
}

export const copySavedApp = (folder: string, target: string): Promise<void> =>
  copyTree(folder, target, () => false);

/** Uses up the folder. It becomes a snapshot first, so that a crash cannot leave half a restore. */
export async function restoreAppFrom(appId: string, folder: string): Promise<void> {
  await snapshotRollback(appId, await makeSnapshotOf(appId, folder));
}

/** Moves a copy of the app to where a run's snapshot would be. Returns the run's id. */
export async function makeSnapshotOf(
  appId: string,
  folder: string,
  sessionId?: string,
): Promise<string> {
  const place = placeOf(appId, 'kept-version') as Place;
  if (sessionId) await writeFile(sessionFileOf(place), sessionId);
  await renameWithRetry(folder, place.snapshotDir);
  return place.runId;
}

/**
 * Rolls back the runs that the previous process left unfinished. Must finish before any new run.
 */
export async function scanAndRollbackOrphans(
  rollBack: (appId: string, runId: string, sessionId?: string) => Promise<void> = snapshotRollback,
): Promise<void> {
  await mapConcurrently(await listAppIds(), async (appId) => {
    const appDir = resolveAppDir(appId);
    const entries = await readdir(appDir, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const { name } = entry;
      if (!name.startsWith(SNAPSHOT_DIR_PREFIX)) continue;
      const runId = name.slice(SNAPSHOT_DIR_PREFIX.length);
      const isSpent = entries.some((other) => other.name === spentPrefix + runId);
      if (name.startsWith(copyingPrefix)) {
        await rm(join(appDir, name), { recursive: true, force: true }).catch(() => {});
      } else if (name.startsWith(spentPrefix)) {
        await snapshotCommit(appId, name.slice(spentPrefix.length));
      } else if (entry.isDirectory() && !isSpent) {
        log(`orphan detected: ${join(appDir, name)} — rolling back`);
        const sessionFile = join(appDir, sessionPrefix + runId);
        await rollBack(appId, runId, await readTextIfThere(sessionFile));
      } else if (name.startsWith(sessionPrefix)) {
        const snapshotName = SNAPSHOT_DIR_PREFIX + name.slice(sessionPrefix.length);
        const isLeftover = !entries.some((other) => other.name === snapshotName);
        if (isLeftover) await rm(join(appDir, name), { force: true });
      }
    }
  });
}

interface Place {
  appId: string;
  runId: string;
  appDir: string;
  snapshotDir: string;
}

function placeOf(appId: string, runId: string): Place | undefined {
  const safeRunId = runId.replace(/[^A-Za-z0-9_.-]/g, '_').slice(0, 64);
  if (safeRunId === '') return undefined;
  const safeAppId = sanitizeAppId(appId);
  const appDir = resolveAppDir(safeAppId);
  return {
    appId: safeAppId,
    runId: safeRunId,
    appDir,
    snapshotDir: join(appDir, SNAPSHOT_DIR_PREFIX + safeRunId),
  };
}

async function isOfNewApp({ snapshotDir }: Place): Promise<boolean> {
  const saved = await readdir(snapshotDir);
  return saved.length === 1 && saved[0] === createSentinel;
}

const sessionFileOf = ({ appDir, runId }: Place) => join(appDir, sessionPrefix + runId);

const isLeftAlone: SkipRule = (name, isAtTop) =>
  name.startsWith(SNAPSHOT_DIR_PREFIX) || (isAtTop && SKIP_ROOT_ENTRIES.has(name));

/** Marks the snapshot as spent and deletes it, so that no later start rolls back to it. */
async function discard(place: Place): Promise<void> {
  const { appDir, runId, snapshotDir } = place;
  const spent = join(appDir, spentPrefix + runId);
  if (await exists(snapshotDir)) {
    // The rename fails if another program has a file open; a marker file of that name then serves
    // too.
    await rename(snapshotDir, spent).catch(() => writeFile(spent, ''));
    await rm(snapshotDir, { recursive: true, force: true });
  }
  await rm(spent, { recursive: true, force: true });
  await rm(sessionFileOf(place), { force: true });
}

/** Removes the sentinel last, so that an interrupted removal resumes at the next start. */
async function removeCreatedApp({ appDir, snapshotDir }: Place): Promise<void> {
  for (const name of await readdir(appDir)) {
    const path = join(appDir, name);
    if (path !== snapshotDir) await rm(path, { recursive: true, force: true });
  }
  await rm(snapshotDir, { recursive: true });
  await rmdir(appDir);
}

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

const log = (text: string) => console.log(`[kivo-snapshot] ${text}`);

function warn(text: string, error: unknown): void {
  console.warn(`[kivo-snapshot] ${text}: ${messageOf(error)}`);
}
