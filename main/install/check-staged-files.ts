// Runs the contract's package checks on a staging folder, reading only the files that they parse.
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { KivoManifestV2 } from '../../contracts/manifest/types.ts';
import { mapConcurrently } from '../../contracts/map-concurrently.ts';
import { type UnreadBlob, validateV2PackageFiles } from '../../contracts/package/check-files.ts';
import {
  KIVO_REQUIRED_FILES,
  validateInstallBlobs,
} from '../../contracts/package/check-install.ts';
import { findCompanionProblems } from '../../contracts/package/companion-files.ts';
import {
  type PackageBlob,
  type PackageCheck,
  type PackageIssue,
  textOfFile,
  toPackageBlob,
} from '../../contracts/package/files.ts';
import { detectManifestKind } from '../../contracts/package/manifest-kind.ts';
import { parseRecord } from '../../contracts/records.ts';
import { listTree } from './file-tree.ts';

export async function checkStagedFiles(folder: string): Promise<PackageIssue[]> {
  const { files: paths } = await listTree(folder);
  const files = new Map<string, PackageBlob>();
  const load = async (wanted: readonly unknown[]) => {
    for (const path of paths.filter((path) => wanted.includes(path) && !files.has(path))) {
      const blob = toPackageBlob(path, await readFile(join(folder, path)));
      files.set(path, path === 'manifest.json' ? withoutByteOrderMark(blob) : blob);
    }
  };

  await load(KIVO_REQUIRED_FILES);
  const found = detectManifestKind({ files });
  if (found.kind === 'unknown') return found.errors;
  if (found.kind === 'v1') {
    await load([parseRecord(textOfFile({ files }, 'manifest.json') ?? '')?.entry_html]);
    return errorsOf(validateInstallBlobs({ files }));
  }
  const { manifest } = found;
  await load([manifest.entry, manifest.icon?.svg]);
  const blobs = await mapConcurrently(paths, async (path) => {
    const blob = regeneratedDatabase(path, manifest) ?? files.get(path);
    return [path, blob ?? (await unread(join(folder, path)))] as const;
  });
  return [
    ...errorsOf(validateV2PackageFiles({ files: new Map(blobs) }, manifest)),
    ...findCompanionProblems({ files }),
  ];
}

const errorsOf = (check: PackageCheck) => (check.ok ? [] : check.errors);

/** The install has replaced a shipped identity database, so its declared size no longer applies. */
function regeneratedDatabase(path: string, manifest: KivoManifestV2): UnreadBlob | undefined {
  const declared = path === 'dna.db' && manifest.entries.find((entry) => entry.path === path);
  return declared ? { kind: 'unread', size: declared.size } : undefined;
}

async function unread(path: string): Promise<UnreadBlob> {
  return { kind: 'unread', size: (await stat(path)).size };
}

function withoutByteOrderMark(blob: PackageBlob): PackageBlob {
  return blob.kind === 'text' ? { ...blob, content: blob.content.replace(/^\uFEFF/, '') } : blob;
}
