// Older versions kept an app's files directly in its container. They become its main copy.
import { existsSync } from 'node:fs';
import { cp, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { buildAppLayoutForBranchOps } from '../app-branch/branch-deps.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { atomicClone } from '../app-home/atomic-mv.ts';
import { findFlatAppEntries } from '../app-home/flat-layout.ts';
import { flushTree, listNames } from './file-tree.ts';
import { writeNewMeta } from './new-copies.ts';

/** None unless the root holds the app's page. */
export async function listLegacyRootEntries(appId: string): Promise<string[]> {
  const { appPath } = buildAppLayoutForBranchOps(appId);
  return existsSync(join(appPath, 'index.html')) ? findFlatAppEntries(appPath) : [];
}

/** Builds and flushes the container entries that replace the legacy root entries. */
export async function buildCopiesFromLegacyRoot(
  appId: string,
  rootEntries: readonly string[],
  newDir: string,
): Promise<void> {
  const { appPath, mainPath } = buildAppLayoutForBranchOps(appId);
  const newMain = join(newDir, 'main');
  const copyToMain = (folder: string, name: string) =>
    cp(join(folder, name), join(newMain, name), { recursive: true, verbatimSymlinks: true });
  await mkdir(newMain);
  for (const name of await listNames(mainPath)) {
    if (!rootEntries.includes(name)) await copyToMain(mainPath, name);
  }
  for (const name of rootEntries) await copyToMain(appPath, name);
  const withBranch = !(await listNames(appPath)).includes('branch');
  if (withBranch) await atomicClone(newMain, join(newDir, 'branch'));
  await flushTree(newDir);
  const branchFrom = withBranch ? 'package' : undefined;
  const hash = await hashComparableAppFiles(newMain);
  await writeNewMeta(appId, newDir, { mode: 'main', branchFrom }, hash);
}
