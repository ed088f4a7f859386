// Marks a container as a stale duplicate of another app. The scan leaves marked containers out.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { writeJsonStore } from './json-store.ts';

export const ARCHIVED_APP_MARKER = '.kivostrell-archived.json';

export function isArchivedApp(appId: string): boolean {
  const marker = readJsonRecord(getAppContainerDir(appId), ARCHIVED_APP_MARKER);
  return marker?.archived === true && marker.reason === 'duplicate_identity';
}

export function markArchivedApp(appId: string, canonicalAppId: string, duplicateKey: string): void {
  writeJsonStore(getAppContainerDir(appId), ARCHIVED_APP_MARKER, {
    schema_version: 1,
    archived: true,
    reason: 'duplicate_identity',
    app_id: appId,
    canonical_app_id: canonicalAppId,
    duplicate_key: duplicateKey,
    archived_at: new Date().toISOString(),
  });
}

export function unmarkArchivedApp(appId: string): void {
  rmSync(join(getAppContainerDir(appId), ARCHIVED_APP_MARKER), { force: true });
}
