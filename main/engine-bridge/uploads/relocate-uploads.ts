// Attachments are stored outside the working folder of a run, and only for a day. They are copied
// there, and the paths in the message are rewritten.
import { copyFile, lstat, mkdir, readdir, realpath, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_UPLOAD_SIZE } from '../../../contracts/engine/limits.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { attachmentRecordEnd } from '../../../contracts/package/attachments.ts';
import { getUploadsDir } from './uploads.ts';

const maxFiles = 20;
const maxRecordBytes = 1024 * 1024;

/** Never fails: a file that cannot be copied keeps its old path in the message. */
export async function relocateUploadedFiles(message: string, folder: string): Promise<string> {
  const uploadsDir = getUploadsDir();
  if (!message.includes(uploadsDir)) return message;
  if (!(await lstat(uploadsDir).catch(() => undefined))?.isDirectory()) return message;
  const names = (await readdir(uploadsDir).catch(() => []))
    .filter((name) => !name.includes('\\') && message.includes(join(uploadsDir, name)))
    .slice(0, maxFiles)
    // Longest first, since one name can be a prefix of another.
    .sort((one, other) => other.length - one.length);

  const targetDir = join(folder, 'uploads');
  let relocated = message;
  for (const name of names) {
    const source = join(uploadsDir, name);
    if (!relocated.includes(source)) continue;
    try {
      await mkdir(targetDir, { recursive: true });
      if (!(await copyPlainFile(source, join(targetDir, name), MAX_UPLOAD_SIZE))) continue;
      const record = name + attachmentRecordEnd;
      await copyPlainFile(join(uploadsDir, record), join(targetDir, record), maxRecordBytes).catch(
        () => {},
      );
      relocated = relocated.replaceAll(source, () => `uploads/${name}`);
    } catch (error) {
      console.warn(`[upload-relocate] relocate failed for ${name}: ${messageOf(error)}`);
    }
  }
  return relocated;
}

/** Follows no link, neither at the source nor at the target. */
async function copyPlainFile(source: string, target: string, maxBytes: number): Promise<boolean> {
  const file = await lstat(source);
  const present = await lstat(target).catch(() => undefined);
  if (!file.isFile() || file.size > maxBytes || present?.isSymbolicLink()) return false;
  await copyFile(await realpath(source), target);
  await utimes(target, file.atime, file.mtime).catch(() => {});
  return true;
}
