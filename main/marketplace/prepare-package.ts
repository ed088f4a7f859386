// Packs an app for publishing, and remembers what each package was made from.
import { existsSync } from 'node:fs';
import type { MarketplaceUpdateSource } from '../../contracts/install/update-state.ts';
import type { PreparedPackage } from '../../contracts/ipc/marketplace.ts';
import { NOT_OWN_APP } from '../../contracts/marketplace/records.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import type { LineageMeta } from '../../contracts/package/lineage.ts';
import { isPrivateFile } from '../../contracts/package/paths.ts';
import { hexDigest } from '../../contracts/package/zip/digest.ts';
import { hashAuthoredFiles, hashComparableAppFiles } from '../app-branch/hash.ts';
import { writeRelease } from '../app-branch/release-record.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import {
  completeLineage,
  forkLineage,
  isLocalVariant,
  readLineage,
  registerLocalVariant,
} from '../app-index/lineage.ts';
import { readGivenName } from '../core/given-names.ts';
import { pushToShell } from '../ipc/push.ts';
import {
  assertExportable,
  packAppDirStable,
  renamedFields,
} from '../package-transfer/export-package.ts';
import { storeLineage, storeVersion } from './app-lineage.ts';
import { getFamily, getOwnFamily, listPublisherReleases } from './catalog.ts';
import { resolveAppDirForOutbound } from './outbound.ts';
import { assertNoSecrets } from './private-files.ts';
import { rememberPublishedContent } from './publish-records.ts';
import { findAuthorship } from './publishability.ts';
import { findMarketplaceSource } from './subscriptions.ts';

interface PackageOrigin {
  appId: string;
  localVersion: string;
  version: string;
  contentHash: string | undefined;
  authoredHash: string | undefined;
}

/** The packages that are packed but not yet published, by digest. */
const origins = new Map<string, PackageOrigin>();

/** The package that was prepared last, until it is published. */
let latest: { sha256: string; bytes: Buffer } | undefined;

export function findPreparedBytes(sha256: string): Buffer {
  if (latest?.sha256 === sha256) return latest.bytes;
  throw new Error('PACKAGE_GONE: another app has been packed since; publish again');
}

/** The app gets its lineage ids now, but the new version only when the release exists. */
export async function preparePackage(
  appId: string,
  options?: { version?: string },
): Promise<{ ok: true } & PreparedPackage> {
  const lostLineage = await recoverLineage(appId);
  const isFromOwnVariant = await followsOwnVariant(appId);
  const givenName = readGivenName(appId);
  // The lock keeps a merge or an install from changing the copy between hashing and packing.
  return withContainerLock(appId, async () => {
    const folder = resolveAppDirForOutbound(appId);
    await assertExportable(folder);
    await assertNoSecrets(folder);
    const source = findMarketplaceSource(appId);
    if (lostLineage) await storeLineage(appId, lostLineage);
    const lineage = await settleLineage(appId, source, isFromOwnVariant);

    const localVersion = readAppV2Manifest(folder)?.version ?? '';
    const version = options?.version?.trim() || localVersion;
    const contentHash = await hashComparableAppFiles(folder);
    const authoredHash = await hashAuthoredFiles(folder);
    const manifest = { ...renamedFields(folder, givenName), version };
    const bytes = await packAppDirStable(folder, { omit: isPrivateFile, manifest });
    const sha256 = await hexDigest(bytes);
    latest = { sha256, bytes };
    origins.set(sha256, { appId, localVersion, version, contentHash, authoredHash });

    const { dna_id, variant_id, forked_from } = lineage;
    const isFork = source && forked_from?.variant_id === source.variant_id;
    return {
      ok: true,
      sha256,
      size: bytes.length,
      version,
      dna_id,
      dna_variant_id: variant_id,
      ...(isFork && {
        forked_from: {
          family_id: source.family_id,
          variant_id: source.variant_id,
          release_id: source.release_id,
        },
      }),
    };
  });
}

/** Call when the service has confirmed the release with this package. */
export async function markPublished(sha256: string, releaseId: string): Promise<void> {
  if (latest?.sha256 === sha256) latest = undefined;
  const origin = origins.get(sha256);
  if (!origin) return;
  origins.delete(sha256);
  const { appId, localVersion, version, contentHash, authoredHash } = origin;
  rememberPublishedContent(appId, { version, contentHash });
  await withContainerLock(appId, async () => {
    await storeVersion(appId, localVersion, version);
    // The next merge replaces the main copy with the branch copy, which goes on from this release.
    for (const folder of new Set([resolveAppDirForOutbound(appId), resolveAppDir(appId)])) {
      if (!existsSync(folder)) continue;
      await writeRelease(folder, { source: 'publish', version, releaseId }, authoredHash);
    }
  });
  pushToShell('apps-index:app-changed', { appId });
}

async function settleLineage(
  appId: string,
  source: MarketplaceUpdateSource | undefined,
  isFromOwnVariant: boolean,
) {
  const authorship = await findAuthorship(appId);
  if (authorship === 'foreign') throw new Error(NOT_OWN_APP);
  const stored = completeLineage(readLineage(resolveAppDirForOutbound(appId)));
  let lineage = stored;
  if (source && isFromOwnVariant) {
    registerLocalVariant(source.variant_id);
    // Named, so that it replaces the fork in the manifest.
    lineage = { ...stored, variant_id: source.variant_id, forked_from: undefined };
  } else if (authorship === 'edited') {
    lineage = forkLineage(stored, source?.variant_id ?? stored.variant_id);
  }
  await storeLineage(appId, lineage);
  return lineage;
}

/**
 * Whether the app has left the publisher's own variant: an edit on another computer forks it like somebody
 * else's, and so does a friend's. As a variant of its own, the release would not reach the users of the app.
 */
async function followsOwnVariant(appId: string): Promise<boolean> {
  const source = findMarketplaceSource(appId);
  if (!source) return false;
  const { variant_id, forked_from } = readLineage(resolveAppDirForOutbound(appId));
  if (isLocalVariant(source.variant_id)) return variant_id !== source.variant_id;
  if (![variant_id, forked_from?.variant_id].includes(source.variant_id)) return false;
  // Without a connection or a login, publishing fails at the next request.
  const own = await listPublisherReleases().catch(() => undefined);
  return own?.releases.some((release) => release.variant_id === source.variant_id) ?? false;
}

/** An agent that rewrites a manifest may drop its ids, and the app would start a second family. */
async function recoverLineage(appId: string): Promise<LineageMeta | undefined> {
  const { dna_id: storedId } = readLineage(resolveAppDirForOutbound(appId));
  const source = findMarketplaceSource(appId);
  if (storedId || !source) return undefined;
  const { family } = await getFamily(source.family_id).catch((error) =>
    getOwnFamily(source.family_id).catch(() => {
      throw error;
    }),
  );
  const { dna_id } = family;
  const lineage = { dna_id, variant_id: source.variant_id };
  return isLocalVariant(source.variant_id) ? lineage : forkLineage(lineage, source.variant_id);
}
