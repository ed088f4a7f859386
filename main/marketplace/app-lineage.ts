// Publishing changes only those fields of a manifest that do not count as an edit. It changes them
// in both copies, because the next merge replaces the main copy with the branch copy.
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import type { LineageMeta } from '../../contracts/package/lineage.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { readLineage, writeLineage } from '../app-index/lineage.ts';
import { resolveAppDirForOutbound } from './outbound.ts';

/** The caller holds the container lock. A branch copy that has forked meanwhile keeps its fork. */
export async function storeLineage(appId: string, lineage: LineageMeta): Promise<void> {
  const [outbound, branch] = [resolveAppDirForOutbound(appId), resolveAppDir(appId)];
  const before = readLineage(outbound).variant_id;
  const inBranch = readLineage(branch).variant_id;
  await writeLineage(outbound, lineage);
  if (branch !== outbound && readNativeManifest(branch) && (!inBranch || inBranch === before)) {
    await writeLineage(branch, lineage);
  }
}

/** The caller holds the container lock. A copy that has moved on to another version keeps it. */
export async function storeVersion(appId: string, from: string, to: string): Promise<void> {
  for (const folder of new Set([resolveAppDirForOutbound(appId), resolveAppDir(appId)])) {
    const manifest = readNativeManifest(folder);
    if (from === to || manifest?.version !== from) continue;
    const content = `${JSON.stringify({ ...manifest, version: to }, null, 2)}\n`;
    await atomicWrite(join(folder, 'manifest.json'), content);
  }
}

/** In the translated layout these fields are in a second file, where they would count as an edit. */
function readNativeManifest(folder: string): Record<string, unknown> | undefined {
  const manifest = readJsonObject(join(folder, 'manifest.json'));
  return manifest?.schema_version === 2 ? manifest : undefined;
}
