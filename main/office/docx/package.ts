// Reads and writes the parts of a `.docx`, which is a ZIP archive.
import { access, constants, copyFile, readFile, stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { type AsyncZipOptions, type AsyncZippable, zip } from 'fflate';
import { listArchive } from '../../../contracts/package/zip/archive.ts';
import { MAX_UNPACKED_BYTES } from '../../../contracts/package/zip/rules.ts';

/** By part name, in archive order. */
export type Parts = Map<string, Buffer>;

const pack = promisify<AsyncZippable, AsyncZipOptions, Uint8Array>(zip);
const textPart = /^word\/(document|header\d*|footer\d*|footnotes|endnotes|comments)\.xml$/;

export async function readParts(path: string): Promise<Parts> {
  const entries = (await listArchive(await readFile(path))).filter(({ kind }) => kind !== 'folder');
  if (entries.reduce((sum, { size }) => sum + size, 0) > MAX_UNPACKED_BYTES) {
    throw new Error(`document is too large: ${path}`);
  }
  const parts: Parts = new Map();
  for (const entry of entries) parts.set(entry.path, await entry.read());
  return parts;
}

/** The parts that hold visible text. */
export const textPartsOf = (parts: Parts): [name: string, xml: string][] =>
  [...parts].filter(([name]) => textPart.test(name)).map(([name, xml]) => [name, xml.toString()]);

/** Backs the document up, replaces it atomically, and returns the path of the backup. */
export async function writeParts(
  path: string,
  parts: Parts,
  compression: 'stored' | 'deflate',
): Promise<string> {
  // A rename would also replace a write-protected file.
  await access(path, constants.W_OK);
  const archive = await pack(Object.fromEntries(parts), {
    level: compression === 'stored' ? 0 : 6,
  });
  const backupPath = `${path}.kivostrell-backup-${Date.now()}`;
  await copyFile(path, backupPath, constants.COPYFILE_EXCL);
  await atomicWrite(path, archive, { mode: (await stat(path)).mode & 0o777 });
  return backupPath;
}
