// Which apps this desktop has published, and what they were like then.
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import type { PublishRecord } from '../../contracts/ipc/marketplace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { hashComparableAppFiles } from '../app-branch/hash.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { readStateFile } from '../core/state-file.ts';
import { marketplaceFile, writeMarketplaceFile } from './files.ts';
import { readOutboundManifest, resolveAppDirForOutbound, statOutboundPage } from './outbound.ts';

/** What the next changelog is drafted from. */
export interface PublishSnapshot {
  version: string;
  published_at: string;
  description?: unknown;
  capabilities?: unknown;
  htmlSize?: number;
}

interface PublishedContent {
  version: string;
  contentHash: string | undefined;
}

const PUBLISH_RECORDS_FILE = 'marketplace-publish-records.json';
const SNAPSHOT_FILE = '.marketplace-snapshot.json';

const publishedContents = new Map<string, PublishedContent>();

export function getPublishRecords(): Record<string, PublishRecord> {
  const stored = readStateFile(marketplaceFile(PUBLISH_RECORDS_FILE), isRecord);
  return (stored ?? {}) as Record<string, PublishRecord>;
}

/** The record takes this hash: a change that is merged during the upload has not been published. */
export function rememberPublishedContent(appId: string, content: PublishedContent): void {
  publishedContents.set(appId, content);
}

/** The caller's hash serves only if the app's folder cannot be hashed. */
export async function savePublishRecord(appId: string, version: string, callerHash?: string) {
  const published = publishedContents.get(appId);
  const packedHash = published?.version === version ? published.contentHash : undefined;
  const stableHash =
    packedHash ??
    (await hashOutbound(appId).catch((error) => {
      const reason = messageOf(error);
      console.warn(`[marketplace] publish-record stable hash failed for ${appId}: ${reason}`);
    }));
  const published_at = new Date().toISOString();
  const content_hash = stableHash || callerHash || undefined;
  saveRecords({ ...getPublishRecords(), [appId]: { version, published_at, content_hash } });
  writeSnapshot(appId, { version, published_at });
  return { ok: true as const };
}

export function deletePublishRecord(appId: string) {
  const { [appId]: deleted, ...others } = getPublishRecords();
  if (deleted) saveRecords(others);
  return { ok: true as const };
}

/** When in doubt the app has changed: blocking a real publish is worse than a redundant one. */
export async function hasUnpublishedChanges(appId: string): Promise<{ changed: boolean }> {
  const publishedHash = ownValue(getPublishRecords(), appId)?.content_hash;
  if (!publishedHash) return { changed: true };
  return { changed: publishedHash !== (await hashOutbound(appId).catch(() => undefined)) };
}

export function readSnapshot(appId: string): Partial<PublishSnapshot> {
  return readJsonObject(join(resolveAppDirForOutbound(appId), SNAPSHOT_FILE)) ?? {};
}

function writeSnapshot(appId: string, base: PublishSnapshot): void {
  try {
    const manifest = readOutboundManifest(appId);
    const snapshot: PublishSnapshot = {
      ...base,
      ...(manifest && {
        description: manifest.description ?? manifest.summary ?? '',
        capabilities: manifest.capabilities ?? [],
      }),
      htmlSize: statOutboundPage(appId)?.size,
    };
    // Into both copies, because the next merge replaces the main copy with the branch copy.
    for (const folder of new Set([resolveAppDirForOutbound(appId), resolveAppDir(appId)])) {
      if (!existsSync(folder)) continue;
      writeFileSync(join(folder, SNAPSHOT_FILE), JSON.stringify(snapshot, null, 2));
    }
  } catch {
    // Without a snapshot the next changelog is only less specific.
  }
}

function saveRecords(records: Record<string, PublishRecord>): void {
  writeMarketplaceFile(PUBLISH_RECORDS_FILE, JSON.stringify(records, null, 2));
}

const hashOutbound = async (appId: string) =>
  hashComparableAppFiles(resolveAppDirForOutbound(appId));
