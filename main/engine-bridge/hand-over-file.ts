// Gives the user copies of the files that the agent makes. All conversations share the agent's folder, so
// a file there can be written anew at any time.
import { isAscii, isUtf8 } from 'node:buffer';
import { constants, mkdirSync } from 'node:fs';
import { copyFile, readFile, rename, writeFile } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { findUserFolder } from '@kivostrell/node-kit/user-folders';
import { resolveCollisionFreePath, sanitizeDownloadFilename } from '../app-views/downloads.ts';
import { originalNameOf } from './uploads/uploads.ts';

/**
 * Returns the path of the copy. Only the agent knows whether a file is a new version of an earlier one: two
 * letters can have the same name. The user must not have changed the earlier copy.
 */
export async function handOverFile(filePath: string, earlierCopy?: string): Promise<string> {
  if (!earlierCopy || extname(earlierCopy) !== extname(filePath)) return addCopy(filePath);
  const staged = `${earlierCopy}.new`;
  await copyFile(filePath, staged);
  if (isTable(earlierCopy)) await markAsUtf8(staged);
  await rename(staged, earlierCopy);
  return earlierCopy;
}

async function addCopy(filePath: string): Promise<string> {
  // Not the downloads, which count as texts by others once the agent reads them again.
  const folder = findUserFolder('documents');
  mkdirSync(folder, { recursive: true });
  const originalName = await originalNameOf(filePath);
  const name = originalName ? sanitizeDownloadFilename(originalName) : basename(filePath);
  const path = resolveCollisionFreePath(folder, name);
  await copyFile(filePath, path, constants.COPYFILE_EXCL);
  if (isTable(path)) await markAsUtf8(path);
  return path;
}

const isTable = (path: string) => extname(path).toLowerCase() === '.csv';

/** Without a byte order mark, Excel reads the letters of a CSV file in the system's old encoding. */
async function markAsUtf8(path: string): Promise<void> {
  const bytes = await readFile(path);
  const mark = Buffer.from('\ufeff');
  if (isAscii(bytes) || !isUtf8(bytes) || bytes.subarray(0, mark.length).equals(mark)) return;
  await writeFile(path, Buffer.concat([mark, bytes]));
}
