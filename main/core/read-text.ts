import { readFile } from 'node:fs/promises';

/** Undefined when the file doesn't exist. Other errors throw: an unreadable file is not a missing one. */
export async function readTextIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
