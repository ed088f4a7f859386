import { readFile } from 'node:fs/promises';
import { CliError } from './cli-error.ts';

/** Reads a file that the user named. */
export function readInputFile(path: string): Promise<Buffer> {
  return readFile(path).catch(({ code }: NodeJS.ErrnoException) => {
    throw new CliError('E_IO', `cannot read ${path} (${code}). Check the path.`);
  });
}
