import type { ManifestEntry } from '../manifest/types.ts';
import { parseRecord } from '../records.ts';
import { unlistedFiles } from './check-files.ts';
import { blobBytes, type PackageBlob, type PackageFileMap } from './files.ts';

/**
 * Adds the file list to the manifest, as packing does. An unparsable manifest is left unchanged.
 */
export function withFileList(
  { files }: PackageFileMap,
  sha256: (content: PackageBlob['content']) => string,
): PackageFileMap {
  const manifest = parseManifest(files.get('manifest.json'));
  if (!manifest) return { files };
  const entries: ManifestEntry[] = [...files]
    .filter(([path]) => !unlistedFiles.includes(path))
    .map(([path, blob]) => ({ path, sha256: sha256(blob.content), size: blobBytes(blob) }));
  const content = JSON.stringify({ ...manifest, entries });
  return { files: new Map([...files, ['manifest.json', { kind: 'text', content }]]) };
}

export const parseManifest = (blob: PackageBlob | undefined) =>
  blob?.kind === 'text' ? parseRecord(blob.content) : undefined;
