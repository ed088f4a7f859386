import { readFile } from 'node:fs/promises';

/** Undefined without such a file. Throws when the disk fails: what cannot be read may still be there. */
export async function readTextIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
