// Node and Python installations that apps share, one per kind and version.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type ManifestRuntime, RUNTIME_KINDS } from '../../../contracts/manifest/types.ts';
import { withFolderLock } from '../../app-home/container-lock.ts';
import { runtimesRoot } from './folders.ts';
import { type InstallWording, installArtifact, removeStaleStaging } from './install-artifact.ts';
import { InstallError } from './install-error.ts';
import { fetchRuntimeIndex } from './published-index.ts';
import {
  moveReference,
  removeIfUnused,
  schemaVersion,
  updateRegistryFile,
} from './registry-file.ts';
import { pickRuntime } from './versions.ts';

const entrySchema = z.looseObject({
  id: z.string(),
  kind: z.enum(RUNTIME_KINDS),
  version: z.string().regex(/^[^/\\]+$/),
  sha256: z.string(),
  installed_at: z.string(),
  ref_count: z.number(),
  refs: z.array(z.string()),
  gc_eligible_at: z.string().optional(),
});
const schema = z.looseObject(
  {
    schema: schemaVersion(1),
    runtimes: z.record(z.string(), entrySchema, 'registry.runtimes must be an object'),
  },
  'registry must be a JSON object',
);
type Runtimes = z.output<typeof schema>['runtimes'];

const tag = '[managed-runtime-registry]';
const wording: InstallWording = {
  tag,
  archive: 'tarball',
  traversal: 'parent-dir traversal',
  refusal: '. Refusing to install.',
};

const runtimeDir = ({ kind, version }: ManifestRuntime) =>
  join(runtimesRoot(), `${kind}-${version}`);

/** The `bin` folder of the best installed runtime, if any. Records that the app uses it. */
export async function useRuntime(appId: string, wanted: ManifestRuntime) {
  const best = await acquireRuntime(appId, wanted);
  return best && binDirOf(best);
}

const binDirOf = (runtime: ManifestRuntime) => join(runtimeDir(runtime), 'bin');

function acquireRuntime(appId: string, { kind, version: range }: ManifestRuntime) {
  return updateRuntimes((runtimes) => {
    const ofKind = Object.values(runtimes).filter((entry) => entry.kind === kind);
    const present = ofKind.filter((entry) => existsSync(runtimeDir(entry)));
    const best = pickRuntime(present, range);
    moveReference(ofKind, appId, best);
    return best;
  });
}

/** Downloads the best published runtime, unless an earlier request has brought one that fits. */
export function installRuntime(appId: string, wanted: ManifestRuntime, signal?: AbortSignal) {
  const { kind, version: range } = wanted;
  return withFolderLock(join(runtimesRoot(), kind), async () => {
    const log = (what: string, { version }: { version: string }, details: string) =>
      console.log(`[runtime-fetcher] ${what} runtime ${kind}@${version} for ${appId} (${details})`);
    const present = await acquireRuntime(appId, wanted);
    if (present) {
      return log('resolved existing', present, `source=registry, binDir=${binDirOf(present)}`);
    }
    const ofKind = (await fetchRuntimeIndex(signal)).filter((entry) => entry.kind === kind);
    const published = pickRuntime(ofKind, range);
    if (!published) {
      throw new InstallError(
        'NO_PUBLISHED_RUNTIME',
        `No published runtime matches ${kind}@${range} for ${process.platform}-${process.arch}. Update your manifest.runtimes[].version range or wait for a published build.`,
      );
    }
    const { version, url, sha256, os, arch } = published;
    log('selected', published, `source=index, platform=${os}-${arch}, url=${url}`);
    const id = `${kind}-${version}`;
    const names = { request: '[runtime-fetcher] tarball', file: '[runtime-fetcher] tarball' };
    const artifact = { url, sha256, isArchive: true, wording };
    await installArtifact(artifact, runtimeDir(published), { signal, names });
    await updateRuntimes((runtimes) => {
      const installed_at = new Date().toISOString();
      runtimes[id] = { id, kind, version, sha256, installed_at, ref_count: 1, refs: [appId] };
    });
    log('installed', published, `source=download, installDir=${runtimeDir(published)}`);
  });
}

export const releaseRuntimes = (appId: string) =>
  updateRuntimes((runtimes) => moveReference(Object.values(runtimes), appId));

export async function removeUnusedRuntimes(): Promise<void> {
  await removeStaleStaging(runtimesRoot());
  await updateRuntimes(async (runtimes) => {
    for (const [id, entry] of Object.entries(runtimes)) {
      if (await removeIfUnused(entry, runtimeDir(entry), tag)) delete runtimes[id];
    }
  });
}

function updateRuntimes<T>(change: (runtimes: Runtimes) => T | Promise<T>): Promise<T> {
  const file = join(runtimesRoot(), 'runtime_registry.json');
  const empty: z.output<typeof schema> = { schema: 1, runtimes: {} };
  const format = { schema, empty, tag, title: 'Managed runtime registry' };
  return updateRegistryFile(file, format, async ({ runtimes }) => {
    const result = await change(runtimes);
    for (const entry of Object.values(runtimes)) entry.ref_count = entry.refs.length;
    return result;
  });
}
