// Merging an app's branch, against `cp -r` and then `sha256sum` of the same folder.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../main/app-branch/branch-deps.ts';
import { executeMerge } from '../main/app-branch/ops.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder, makeLargeCopy, sumsOfFolder, timeShell } from './sample-app.ts';

export default function measureMerge(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (folder) => {
    const appId = 'app.local.large';
    const layout = buildAppLayoutForBranchOps(appId);
    makeLargeCopy(layout.branchPath);

    const ours = async () => {
      const start = performance.now();
      const { error } = await executeMerge(layout, buildMergeOpsDeps(appId));
      const took = performance.now() - start;
      if (error) throw new Error(error.message);
      rmSync(layout.trashPath, { recursive: true });
      return took;
    };
    const plain = async () => {
      const copy = join(folder, 'copy');
      const took = timeShell(`cp -r "$1" "$2" && ${sumsOfFolder}`, layout.mainPath, copy);
      rmSync(copy, { recursive: true });
      return took;
    };
    return { goal: 1, ...(await compare(ours, plain, 'ms')) };
  });
}
