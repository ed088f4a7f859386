// Node only. Reads the entries of an untrusted ZIP archive that is held in memory.
import { isUtf8 } from 'node:buffer';
import { promisify } from 'node:util';
import { constants, crc32, inflateRaw } from 'node:zlib';
import yauzl, { type Entry, type ZipFile } from 'yauzl';
import { messageOf } from '../../message-of.ts';
import { checkFileCount, KivoZipError } from './rules.ts';

export interface ArchiveEntry {
  /** Unchecked; without the trailing "/" of a folder. */
  path: string;
  kind: 'file' | 'folder' | 'special';
  /** As declared; `read` never returns more. */
  size: number;
  isExecutable: boolean;
  read(): Promise<Buffer>;
}

const inflate = promisify(inflateRaw);
const [stored, deflated] = [0, 8];
const [fileTypeMask, regularFileType, folderType] = [0o170000, 0o100000, 0o040000];

export async function listArchive(bytes: Uint8Array): Promise<ArchiveEntry[]> {
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  try {
    const zip = await yauzl.fromBufferPromise(archive, { decodeStrings: false });
    checkFileCount(zip.entryCount);
    const entries: ArchiveEntry[] = [];
    for await (const entry of zip.eachEntry()) entries.push(describe(archive, zip, entry));
    return entries;
  } catch (error) {
    if (error instanceof KivoZipError) throw error;
    throw new KivoZipError(`archive is corrupt or truncated: ${messageOf(error)}`);
  }
}

function describe(archive: Buffer, zip: ZipFile, entry: Entry): ArchiveEntry {
  const name = decodeName(entry);
  const mode = entry.externalFileAttributes >>> 16;
  const isOrdinary = [0, regularFileType, folderType].includes(mode & fileTypeMask);
  return {
    path: name.replace(/\/$/, ''),
    kind: !isOrdinary ? 'special' : name.endsWith('/') ? 'folder' : 'file',
    size: entry.uncompressedSize,
    isExecutable: (mode & 0o100) !== 0,
    read: () =>
      readEntry(archive, zip, entry).catch((error) => {
        throw new KivoZipError(`entry ${name} is corrupt: ${messageOf(error)}`);
      }),
  };
}

/** Many archivers write UTF-8 names without setting the flag that says so. */
function decodeName({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry): string {
  return isUtf8(fileNameRaw)
    ? fileNameRaw.toString('utf8')
    : yauzl.getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true);
}

/** Inflates in one call: a stream per entry takes several times as long for small files. */
async function readEntry(archive: Buffer, zip: ZipFile, entry: Entry): Promise<Buffer> {
  const { compressionMethod, compressedSize, uncompressedSize } = entry;
  if (entry.isEncrypted()) throw new Error('it is encrypted');
  if (compressionMethod !== stored && compressionMethod !== deflated) {
    throw new Error(`compression method ${compressionMethod} is not supported`);
  }
  const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
  const raw = archive.subarray(fileDataStart, fileDataStart + compressedSize);
  const bytes =
    compressionMethod === stored
      ? raw
      : await inflate(raw, {
          maxOutputLength: uncompressedSize + 1,
          chunkSize: Math.max(uncompressedSize + 1, constants.Z_MIN_CHUNK),
        });
  if (bytes.length !== uncompressedSize) throw new Error('its size is not the declared one');
  if (crc32(bytes) !== entry.crc32) throw new Error('CRC mismatch');
  return bytes;
}
