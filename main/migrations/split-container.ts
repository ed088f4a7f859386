// Converts one container to the split layout. The page moves last and the record is written last,
// so the layout always tells the next start what remains to be done.
import { existsSync } from 'node:fs';
import { mkdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../contracts/message-of.ts';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { loadMeta, META_SCHEMA_VERSION, writeMeta } from '../app-branch/meta.ts';
import { inspectAppLayout } from '../app-home/app-layout.ts';
import { META_FILENAME } from '../app-home/app-paths.ts';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { findFlatAppEntries } from '../app-home/flat-layout.ts';
import { retryableMv } from '../app-home/win-ebusy-retry.ts';
import { createAtomically } from './copy-missing.ts';

/** Returns false for a container that is left to the recovery of merges. */
export async function splitContainer(appId: string): Promise<boolean> {
  const { appPath, mainPath, branchPath, trashPath } = buildAppLayoutForBranchOps(appId);
  const { hasRootIndex, hasMainIndex, hasBranchIndex } = inspectAppLayout(appId);
  const metaPath = join(appPath, META_FILENAME);
  if (!hasMainIndex && hasRootIndex) {
    // A record that denies the main copy would be wrong from here on.
    if (!(await loadMeta(appPath))?.hasMain) await rm(metaPath, { force: true });
    await moveRootIntoMain(appPath, mainPath);
  } else if (!hasMainIndex) {
    // A merge was cut short and the record lost; the real main copy is in the trash.
    if (existsSync(trashPath)) return false;
    await replaceByClone(branchPath, mainPath, 'branch/ → main/');
  }
  if (!hasBranchIndex) await replaceByClone(mainPath, branchPath, 'main/ → branch/');
  if (!existsSync(metaPath)) {
    const now = new Date().toISOString();
    await writeMeta(appPath, {
      hasMain: true,
      branchCreatedAt: now,
      branchBaseAt: now,
      schemaVersion: META_SCHEMA_VERSION,
    });
  }
  return true;
}

async function moveRootIntoMain(appPath: string, mainPath: string): Promise<void> {
  const hasSession = existsSync(join(appPath, 'session.json'));
  const names = [...(hasSession ? ['session.json'] : []), ...(await findFlatAppEntries(appPath))];
  const taken = names.map((name) => join(mainPath, name)).find((path) => existsSync(path));
  if (taken) throw new Error(`destination already exists: ${taken} (refusing to overwrite)`);
  await mkdir(mainPath, { recursive: true });
  try {
    for (const name of names) await retryableMv(join(appPath, name), join(mainPath, name));
  } catch (error) {
    // The app is served from the root until the next attempt, so it needs its files there.
    let failedSteps = 0;
    for (const name of names.toReversed().filter((name) => existsSync(join(mainPath, name)))) {
      await retryableMv(join(mainPath, name), join(appPath, name)).catch(() => failedSteps++);
    }
    await rmdir(mainPath).catch(() => {});
    const rollback = `rollback attempted, ${failedSteps} step(s) failed`;
    throw new Error(`move into main/ failed: ${messageOf(error)} (${rollback})`);
  }
}

async function replaceByClone(source: string, target: string, what: string): Promise<void> {
  try {
    await rm(target, { recursive: true, force: true });
    await createAtomically(target, (path) => atomicClone(source, path));
  } catch (error) {
    const outlook = 'meta not written; next boot will retry';
    throw new Error(`clone ${what} failed: ${messageOf(error)} (${outlook})`);
  }
}
