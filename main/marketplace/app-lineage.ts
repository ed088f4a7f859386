// Publishing changes only those fields of a manifest that do not count as an edit. It changes them
// in both copies, because the next merge replaces the main copy with the branch copy.
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { type LineageMeta, lineageOf } from '../../contracts/package/lineage.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { writeLineage } from '../app-index/lineage.ts';
import { readJsonObject } from '../core/json-file.ts';
import { resolveAppDirForOutbound } from './outbound.ts';

/** The manifest's lineage. Older apps keep the two ids in `dna.json`. */
export function readDnaIdentity(folder: string): LineageMeta {
  const { dna_id, variant_id } = lineageOf({ meta: readJsonObject(join(folder, 'dna.json')) });
  const inManifest = lineageOf({ ...readAppV2Manifest(folder) });
  return { ...(dna_id && { dna_id }), ...(variant_id && { variant_id }), ...inManifest };
}

/** The caller holds the container lock. A branch copy that has forked meanwhile keeps its fork. */
export async function storeLineage(appId: string, lineage: LineageMeta): Promise<void> {
  const [outbound, branch] = [resolveAppDirForOutbound(appId), resolveAppDir(appId)];
  const before = readDnaIdentity(outbound).variant_id;
  const inBranch = readDnaIdentity(branch).variant_id;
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
