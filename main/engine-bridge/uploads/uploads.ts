// Files that users attach to a message. They are stored in one flat folder, each with a metadata file.
import { type FileHandle, mkdir, open, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { MAX_UPLOAD_SIZE } from '../../../contracts/engine/limits.ts';
import type { UploadRecord } from '../../../contracts/ipc/uploads.ts';
import { attachmentRecordEnd } from '../../../contracts/package/attachments.ts';
import { getKivoAgentWorkspaceDir } from '../engine-folders.ts';
import { canonicalUploadFileName } from './upload-names.ts';

const mebibyte = 1024 * 1024;

export const getUploadsDir = () => join(getKivoAgentWorkspaceDir(), 'uploads');

export async function storeUpload(fileName: string, content: string, modifiedMs?: number) {
  const names = canonicalUploadFileName(fileName);
  if (!names) throw new Error('Invalid filename');
  const size = Math.ceil((content.length * 3) / 4);
  if (size > MAX_UPLOAD_SIZE) {
    const shown = (size / mebibyte).toFixed(1);
    throw new Error(`File too large (~${shown} MB). Max ${MAX_UPLOAD_SIZE / mebibyte} MB.`);
  }
  const uploadsDir = getUploadsDir();
  await mkdir(uploadsDir, { recursive: true });
  const { file, safeFileName } = await claimName(uploadsDir, names.safeFileName);
  try {
    await file.writeFile(Buffer.from(content, 'base64'));
    // The agent may be asked to sort photos or letters by date. Some disks store no date before 1980.
    if (modifiedMs) await file.utimes(new Date(), new Date(modifiedMs)).catch(() => {});
  } finally {
    await file.close();
  }
  const { originalName } = names;
  const record: UploadRecord = { originalName, safeFileName, uploadedAt: new Date().toISOString() };
  const filePath = join(uploadsDir, safeFileName);
  await writeFile(filePath + attachmentRecordEnd, JSON.stringify(record, null, 2));
  return { filePath, originalName, safeFileName };
}

/** Creates the file under the first free name, so that no upload ever replaces another. */
async function claimName(
  folder: string,
  wanted: string,
): Promise<{ file: FileHandle; safeFileName: string }> {
  const extension = extname(wanted);
  const stem = wanted.slice(0, wanted.length - extension.length);
  for (let number = 0; number <= 999; number++) {
    const safeFileName = number === 0 ? wanted : `${stem}-${number}${extension}`;
    try {
      return { file: await open(join(folder, safeFileName), 'wx'), safeFileName };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw new Error('Too many files of this name at once');
}

export async function findUpload(fileName: string, sizeBytes = 0) {
  const uploadsDir = getUploadsDir();
  const names = await readdir(uploadsDir).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  const found: (UploadRecord & { filePath: string; mtimeMs: number })[] = [];
  for (const name of names.filter((one) => one.endsWith(attachmentRecordEnd))) {
    const record = await readRecord(join(uploadsDir, name));
    if (!fileName || record?.originalName !== fileName || !record.safeFileName) continue;
    const filePath = join(uploadsDir, record.safeFileName);
    const file = await stat(filePath).catch(() => undefined);
    if (!file || (sizeBytes > 0 && file.size !== sizeBytes)) continue;
    found.push({ ...record, uploadedAt: record.uploadedAt ?? '', filePath, mtimeMs: file.mtimeMs });
  }
  const [latest] = found.sort(
    (one, other) =>
      Date.parse(other.uploadedAt) - Date.parse(one.uploadedAt) || other.mtimeMs - one.mtimeMs,
  );
  if (!latest) throw new Error('not_found');
  return latest;
}

/** What the user calls an attached file. Undefined for any other file. */
export const originalNameOf = async (filePath: string): Promise<string | undefined> =>
  (await readRecord(filePath + attachmentRecordEnd))?.originalName;

const readRecord = (path: string): Promise<UploadRecord | undefined> =>
  readFile(path, 'utf8')
    .then(JSON.parse)
    .catch(() => undefined);
