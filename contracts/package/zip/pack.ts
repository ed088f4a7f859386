// Node only.
import { statSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { Zip, type ZipInputFile } from 'fflate';
import { validateManifestV2 } from '../../manifest/validate.ts';
import { mapConcurrently } from '../../map-concurrently.ts';
import { readAppV2Manifest } from '../app-dir-reader.ts';
import { listPackagedFiles } from '../attachments.ts';
import { unlistedFiles } from '../check-files.ts';
import { hexDigest } from './digest.ts';
import { checkFilePaths, checkUnpackedSize, KivoZipError, type PackageFile } from './rules.ts';

const deflate = promisify(deflateRaw);
/** The manifest is written afresh, and every install creates its own identity database. */
const omittedFiles = ['manifest.json', 'manifest.v2.json', 'dna.db'];
/** A fixed date makes the same files give the same bytes. */
const entryDate = new Date(2000, 0, 1);
const unixHost = 3;

export interface PackOptions {
  /** Leaves out further files. */
  omit?(path: string): boolean;
  /** Fields that the packed manifest gets in place of the folder's. */
  manifest?: Record<string, unknown>;
}

/**
 * Packs an app folder with a fresh `entries` list, without hidden files, links, run-time data and
 * what the user only attached to messages. A folder in the translated layout is packed with its v2
 * manifest.
 */
export async function packAppDir(folder: string, options: PackOptions = {}): Promise<Buffer> {
  const source = readAppV2Manifest(folder);
  if (!source)
    throw new KivoZipError('packAppDir: no readable manifest.json with schema_version 2');
  const paths = listFilesToPack(folder, options);
  const files = await mapConcurrently(paths.sort(), (path) => readUnchanged(folder, path));
  const entries = await mapConcurrently(
    files.filter(({ path }) => !unlistedFiles.includes(path)),
    async ({ path, bytes }) => ({ path, sha256: await hexDigest(bytes), size: bytes.length }),
  );
  const manifest = { ...source, ...options.manifest, entries };
  validateManifestV2(manifest);

  const manifestBytes = Buffer.from(`${JSON.stringify(manifest, null, 2)}\n`);
  const archive = await zipFiles([{ path: 'manifest.json', bytes: manifestBytes }, ...files]);
  const unpackedBytes = files.reduce((sum, { bytes }) => sum + bytes.length, manifestBytes.length);
  checkUnpackedSize(unpackedBytes, archive.length);
  return archive;
}

function listFilesToPack(folder: string, { omit }: PackOptions = {}): string[] {
  const paths = listPackagedFiles(folder).filter(
    (path) => !omittedFiles.includes(path) && !omit?.(path),
  );
  checkFilePaths(['manifest.json', ...paths]);
  return paths;
}

/** Throws if the folder has too many files for a package, or too large ones. */
export function checkFitsIntoPackage(folder: string): void {
  const sizes = listFilesToPack(folder).map((path) => statSync(join(folder, path)).size);
  checkUnpackedSize(sizes.reduce((sum, size) => sum + size, 0));
}

async function readUnchanged(folder: string, path: string): Promise<PackageFile> {
  const file = join(folder, path);
  const before = await stat(file);
  checkUnpackedSize(before.size);
  const bytes = await readFile(file);
  if (bytes.length !== before.size || (await stat(file)).mtimeMs !== before.mtimeMs) {
    throw new KivoZipError(`packAppDir: size mismatch, ${path} changed while it was being packed`);
  }
  return { path, bytes, isExecutable: (before.mode & 0o100) !== 0 };
}

/** Compresses with zlib, which works off the main thread; fflate writes the container. */
async function zipFiles(files: PackageFile[]): Promise<Buffer> {
  const compressed = await mapConcurrently(files, async (file) => {
    const entry: ZipInputFile = {
      filename: file.path,
      size: file.bytes.length,
      crc: crc32(file.bytes),
      compression: 8,
      mtime: entryDate,
      os: unixHost,
      attrs: (file.isExecutable ? 0o100755 : 0o100644) * 2 ** 16,
    };
    return { entry, data: await deflate(file.bytes) };
  });
  const chunks: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    chunks.push(chunk);
  });
  for (const { entry, data } of compressed) {
    zip.add(entry);
    entry.ondata?.(null, data, true);
  }
  zip.end();
  return Buffer.concat(chunks);
}
