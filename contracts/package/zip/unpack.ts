// Node only.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { withCleanNames } from '../../manifest/clean-names.ts';
import type { KivoManifestV2, ManifestEntry } from '../../manifest/types.ts';
import { validateManifestV2 } from '../../manifest/validate.ts';
import { mapConcurrently } from '../../map-concurrently.ts';
import { messageOf } from '../../message-of.ts';
import { isRecord } from '../../records.ts';
import { unlistedFiles } from '../check-files.ts';
import { type ArchiveEntry, listArchive } from './archive.ts';
import { hexDigest } from './digest.ts';
import {
  checkFilePaths,
  checkPath,
  checkUnpackedSize,
  KivoZipError,
  MAX_MANIFEST_BYTES,
  type PackageFile,
} from './rules.ts';

/** The archive's `manifest.json`, unvalidated but with clean names; undefined if there is no readable one. */
export async function peekManifestJson(
  bytes: Uint8Array,
): Promise<Record<string, unknown> | undefined> {
  try {
    const manifest = await readManifest(await listArchive(bytes));
    return isRecord(manifest) ? withCleanNames(manifest) : undefined;
  } catch {
    return undefined;
  }
}

/** The archive's files, unread; none if `unpackKivo` would refuse the archive. */
export async function listPackageFiles(bytes: Uint8Array): Promise<ArchiveEntry[]> {
  try {
    return selectFiles(await listArchive(bytes), bytes.length);
  } catch {
    return [];
  }
}

/**
 * Verifies the whole package in memory, then writes it. A bad package throws `KivoZipError` or
 * `ManifestValidationError` and writes nothing.
 */
export async function unpackKivo(
  bytes: Uint8Array,
  destination: string,
): Promise<{ manifest: KivoManifestV2; filesWritten: string[] }> {
  const entries = selectFiles(await listArchive(bytes), bytes.length);
  const manifest = await readManifest(entries);
  validateManifestV2(manifest);
  const declared = matchDeclaredFiles(entries, manifest);
  const files = await mapConcurrently(entries, (entry) =>
    readVerified(entry, declared.get(entry.path)),
  );
  await writePackageFiles(files, destination);
  return { manifest, filesWritten: files.map(({ path }) => path) };
}

/** The paths must have passed `checkFilePaths`. */
export async function writePackageFiles(
  files: readonly PackageFile[],
  destination: string,
): Promise<void> {
  const folders = new Set(files.map(({ path }) => dirname(join(destination, path))));
  await mapConcurrently([...folders], (folder) => mkdir(folder, { recursive: true }));
  await mapConcurrently(files, ({ path, bytes, isExecutable }) =>
    writeFile(join(destination, path), bytes, { mode: isExecutable ? 0o755 : 0o644 }),
  );
}

function selectFiles(entries: ArchiveEntry[], archiveBytes: number): ArchiveEntry[] {
  for (const { path, kind } of entries) {
    checkPath(path);
    if (kind === 'special') throw new KivoZipError(`links and devices are not allowed: ${path}`);
  }
  const files = entries.filter(({ kind }) => kind === 'file');
  checkFilePaths(files.map(({ path }) => path));
  checkUnpackedSize(
    files.reduce((sum, { size }) => sum + size, 0),
    archiveBytes,
  );
  return files;
}

async function readManifest(entries: ArchiveEntry[]): Promise<unknown> {
  const entry = entries.find(({ path }) => path === 'manifest.json');
  if (!entry) throw new KivoZipError('manifest.json missing');
  if (entry.size > MAX_MANIFEST_BYTES) throw new KivoZipError('manifest.json is too large');
  const text = new TextDecoder().decode(await entry.read());
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new KivoZipError(`manifest.json is not valid JSON: ${messageOf(error)}`);
  }
}

function matchDeclaredFiles(
  entries: ArchiveEntry[],
  manifest: KivoManifestV2,
): Map<string, ManifestEntry> {
  const declared = new Map(manifest.entries.map((entry) => [entry.path, entry]));
  const present = new Set(entries.map(({ path }) => path));
  for (const [index, { path }] of manifest.entries.entries()) {
    if (present.has(path)) continue;
    throw new KivoZipError(`entries[${index}] file not found in package: ${path}`);
  }
  for (const path of present) {
    if (declared.has(path) || unlistedFiles.includes(path)) continue;
    throw new KivoZipError(`package file not declared in manifest.entries[]: ${path}`);
  }
  return declared;
}

async function readVerified(
  { path, isExecutable, read }: ArchiveEntry,
  declared: ManifestEntry | undefined,
): Promise<PackageFile> {
  const bytes = await read();
  if (declared && (await hexDigest(bytes)) !== declared.sha256) {
    throw new KivoZipError(`sha256 mismatch: ${path} is not the file that the manifest lists`);
  }
  return { path, bytes, isExecutable };
}
