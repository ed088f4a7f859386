// Makes one run all or nothing for an app's folder: a copy is taken before the run, and a failed
// run is undone from it. A copy that a crash left behind is used at the next start.
import { access, mkdir, readdir, rename, rm, rmdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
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
import { getFileBroker } from '../../file-broker/services.ts';
import { copyTree, restoreTree } from './tree-copy.ts';

export const SNAPSHOT_DIR_PREFIX = '.run-snapshot-';

/** What the system itself keeps at the top of an app's folder; a run's end never touches it. */
export const SKIP_ROOT_ENTRIES: ReadonlySet<string> = new Set([
  'logs',
  ...APP_LOG_FILES,
  'app-health.json',
]);

/** Stands alone in the snapshot of an app that did not exist before its run. */
const createSentinel = '.nosource';

// No run id holds a "~", so these are never taken for snapshots: one is still being copied, the
// other has done its duty. What a crash leaves of them is rubbish.
const copyingPrefix = `${SNAPSHOT_DIR_PREFIX}~copying-`;
const spentPrefix = `${SNAPSHOT_DIR_PREFIX}~spent-`;

/** Takes the copy. The run must not write before this has ended; a failure leaves it unguarded. */
export async function snapshotBegin(appId: string, runId: string): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  const { appDir, snapshotDir } = place;
  await withContainerLock(place.appId, async () => {
    if (await exists(snapshotDir)) {
      return log(`begin: reusing existing snapshot ${snapshotDir}`);
    }
    // Half a batch of an earlier process must not come back with the copy.
    await getFileBroker().settle(place.appId);
    await restoreMissingBranch(place.appId);
    const hasSource = await exists(appDir);
    const copyDir = join(appDir, copyingPrefix + place.runId);
    try {
      await rm(copyDir, { recursive: true, force: true });
      await mkdir(copyDir, { recursive: true });
      if (hasSource) await copyTree(appDir, copyDir, isLeftAlone);
      else await writeFile(join(copyDir, createSentinel), String(Date.now()));
      await rename(copyDir, snapshotDir);
      await fsyncDir(appDir);
    } catch (error) {
      await rm(copyDir, { recursive: true, force: true }).catch(() => {});
      throw error;
    }
    if (hasSource) log(`begin: captured ${appDir} → ${snapshotDir}`);
    else log(`begin: live dir missing, sentinel snapshot at ${snapshotDir}`);
  }).catch((error) => warn(`begin FAILED for ${place.appId}/${place.runId}`, error));
}

/** The run succeeded: its files stay and the copy goes. */
export async function snapshotCommit(appId: string, runId: string): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  await withContainerLock(place.appId, () => discard(place)).then(
    () => log(`commit: discarded ${place.snapshotDir}`),
    (error) => warn(`commit cleanup failed for ${place.snapshotDir}`, error),
  );
}

/** The run failed: the app's folder becomes what it was. */
export async function snapshotRollback(appId: string, runId: string): Promise<void> {
  const place = placeOf(appId, runId);
  if (!place) return;
  const { appDir, snapshotDir } = place;
  await withContainerLock(place.appId, async () => {
    if (!(await exists(snapshotDir))) {
      return log(`rollback: no snapshot at ${snapshotDir} — nothing to do`);
    }
    const saved = await readdir(snapshotDir);
    if (saved.length === 1 && saved[0] === createSentinel) {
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

/** Undoes the runs that the last process did not end. Must be over before the first run starts. */
export async function scanAndRollbackOrphans(): Promise<void> {
  for (const appId of await listAppIds()) {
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
        await snapshotRollback(appId, runId);
      }
    }
  }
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

const isLeftAlone: SkipRule = (name, isAtTop) =>
  name.startsWith(SNAPSHOT_DIR_PREFIX) || (isAtTop && SKIP_ROOT_ENTRIES.has(name));

/** Once this has begun, no start takes the snapshot for that of a failed run. */
async function discard({ appDir, runId, snapshotDir }: Place): Promise<void> {
  const spent = join(appDir, spentPrefix + runId);
  if (await exists(snapshotDir)) {
    // Another program may hold a file in there; then a file of that name says the same.
    await rename(snapshotDir, spent).catch(() => writeFile(spent, ''));
    await rm(snapshotDir, { recursive: true, force: true });
  }
  await rm(spent, { recursive: true, force: true });
}

/** The sentinel goes last, so that a removal cut short goes on at the next start. */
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
