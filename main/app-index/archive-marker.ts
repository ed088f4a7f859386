// Marks a container as a stale duplicate of another app. The scan leaves marked containers out.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { textOrUndefined } from '../../contracts/records.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';

export const ARCHIVED_APP_MARKER = '.kivostrell-archived.json';

interface ArchiveMarker {
  canonicalAppId: string;
  /** Absent in markers of older versions. */
  canonicalDnaId: string | undefined;
}

export function readArchiveMarker(appId: string): ArchiveMarker | undefined {
  const marker = readJsonRecord(getAppContainerDir(appId), ARCHIVED_APP_MARKER);
  if (marker?.archived !== true || marker.reason !== 'duplicate_identity') return undefined;
  const { canonical_app_id, canonical_dna_id } = marker;
  return {
    canonicalAppId: String(canonical_app_id),
    canonicalDnaId: textOrUndefined(canonical_dna_id),
  };
}

export function markArchivedApp(
  appId: string,
  { canonicalAppId, canonicalDnaId }: ArchiveMarker,
  duplicateKey: string,
): void {
  const marker = {
    schema_version: 1,
    archived: true,
    reason: 'duplicate_identity',
    app_id: appId,
    canonical_app_id: canonicalAppId,
    ...(canonicalDnaId && { canonical_dna_id: canonicalDnaId }),
    duplicate_key: duplicateKey,
    archived_at: new Date().toISOString(),
  };
  replaceFileSync(markerPath(appId), JSON.stringify(marker, null, 2), { flush: true });
}

export function unmarkArchivedApp(appId: string): void {
  rmSync(markerPath(appId), { force: true });
}

const markerPath = (appId: string) => join(getAppContainerDir(appId), ARCHIVED_APP_MARKER);
