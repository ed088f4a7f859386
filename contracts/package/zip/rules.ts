// What the packer and the unpacker both require of an archive.
import { isPackagePath } from '../paths.ts';

export class KivoZipError extends Error {
  override name = 'KivoZipError';
}

const MAX_PACKAGE_FILES = 20_000;
/** A package is verified in memory before anything is written. */
export const MAX_UNPACKED_BYTES = 512 * 1024 * 1024;
export const MAX_MANIFEST_BYTES = 16 * 1024 * 1024;

/** Small packages may compress as well as they like; a large one that does is a ZIP bomb. */
const maxCompressionRatio = 100;
const ratioExemptBytes = 32 * 1024 * 1024;

export interface PackageFile {
  path: string;
  bytes: Uint8Array;
  isExecutable?: boolean;
}

export function isV2ZipHeader(bytes: Uint8Array): boolean {
  return [0x50, 0x4b, 0x03, 0x04].every((byte, index) => bytes[index] === byte);
}

export function checkUnpackedSize(unpackedBytes: number, archiveBytes = unpackedBytes): void {
  const limit = Math.min(
    MAX_UNPACKED_BYTES,
    Math.max(ratioExemptBytes, archiveBytes * maxCompressionRatio),
  );
  if (unpackedBytes > limit) {
    throw new KivoZipError(
      `package is too large: unpacks to ${unpackedBytes} bytes, limit ${limit}`,
    );
  }
}

export function checkFileCount(count: number): void {
  if (count > MAX_PACKAGE_FILES) {
    throw new KivoZipError(`package has too many files: ${count}, limit ${MAX_PACKAGE_FILES}`);
  }
}

export function checkPath(path: string): void {
  // On Windows a colon names an alternate data stream, and trailing dots and spaces are dropped.
  const isAliased = process.platform === 'win32' && /:|[. ](\/|$)/.test(path);
  if (!isPackagePath(path) || isAliased) throw new KivoZipError(`path traversal blocked: ${path}`);
}

/** The files must be able to coexist, also on a case-insensitive file system. */
export function checkFilePaths(paths: readonly string[]): void {
  checkFileCount(paths.length);
  const files = new Map<string, string>();
  for (const path of paths) {
    checkPath(path);
    const key = path.normalize('NFC').toLowerCase();
    const other = files.get(key);
    if (other === path) throw new KivoZipError(`duplicate entry: ${path}`);
    if (other) throw new KivoZipError(`entry names differ only in case: ${other}, ${path}`);
    files.set(key, path);
  }
  for (const key of files.keys()) {
    for (let end = key.indexOf('/'); end >= 0; end = key.indexOf('/', end + 1)) {
      const parent = files.get(key.slice(0, end));
      if (parent) throw new KivoZipError(`entry is both a file and a folder: ${parent}`);
    }
  }
}
