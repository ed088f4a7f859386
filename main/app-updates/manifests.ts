import { isAbsolute } from 'node:path';
import type { UpdateSource } from '../../contracts/install/update-state.ts';
import {
  RUNTIME_MANIFEST_FILENAMES,
  readJsonRecord,
} from '../../contracts/package/app-dir-reader.ts';
import { isRecord, isText } from '../../contracts/records.ts';

/** The folder's readable manifests, the authoritative one first. */
export function readManifests(folder: string): Record<string, unknown>[] {
  return RUNTIME_MANIFEST_FILENAMES.flatMap((name) => {
    try {
      const stored = readJsonRecord(folder, name);
      const manifest = name === 'kivo.json' ? stored?.manifest : stored;
      return isRecord(manifest) ? [manifest] : [];
    } catch {
      return [];
    }
  });
}

export function parseUpdateSource(value: unknown): UpdateSource | undefined {
  if (!isRecord(value)) return undefined;
  const { type, repo, app_path, branch, path, base_url, family_id, variant_id, release_id } = value;
  if (type === 'github' && isText(repo) && isText(app_path)) {
    return { type, repo, app_path, ...(isText(branch) && { branch }) };
  }
  if (type === 'directory' && isText(path) && isLocalFolder(path)) return { type, path };
  const hasVariant = isString(family_id) && isString(variant_id) && isString(release_id);
  if (type === 'marketplace' && isString(base_url) && hasVariant) {
    return { type, base_url, family_id, variant_id, release_id };
  }
  return undefined;
}

/** Looking at a network folder would make Windows sign in to a server that the package has chosen. */
const isLocalFolder = (path: string) => isAbsolute(path) && !/^[\\/]{2}/.test(path);

const isString = (value: unknown) => typeof value === 'string';
