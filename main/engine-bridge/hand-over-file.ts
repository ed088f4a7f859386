// Gives the user copies of the files that the agent makes. All conversations share the agent's folder, so
// a file there can be written anew at any time.
import { createHash } from 'node:crypto';
import { constants, mkdirSync } from 'node:fs';
import { copyFile, readFile, rename } from 'node:fs/promises';
import { basename } from 'node:path';
import { findUserFolder } from '@kivostrell/node-kit/user-folders';
import { resolveCollisionFreePath } from '../app-views/downloads.ts';

/** The copies, by conversation and original, and what they held. */
const handedOver = new Map<string, { path: string; hash: string }>();

/** Returns the path of the copy. It takes the place of an earlier one only while nobody has changed that. */
export async function handOverFile(filePath: string, sessionId: string): Promise<string> {
  const key = JSON.stringify([sessionId, filePath]);
  const earlier = handedOver.get(key);
  const isUnchanged = earlier && (await hashOf(earlier.path)) === earlier.hash;
  const path = isUnchanged ? earlier.path : await addCopy(filePath);
  if (isUnchanged) {
    const staged = `${path}.new`;
    await copyFile(filePath, staged);
    await rename(staged, path);
  }
  handedOver.set(key, { path, hash: (await hashOf(path)) ?? '' });
  return path;
}

async function addCopy(filePath: string): Promise<string> {
  // Not the downloads, which count as texts by others once the agent reads them again.
  const folder = findUserFolder('documents');
  mkdirSync(folder, { recursive: true });
  const path = resolveCollisionFreePath(folder, basename(filePath));
  await copyFile(filePath, path, constants.COPYFILE_EXCL);
  return path;
}

/** Undefined if the file is gone. */
async function hashOf(path: string): Promise<string | undefined> {
  const bytes = await readFile(path).catch(() => undefined);
  return bytes && createHash('sha256').update(bytes).digest('hex');
}
