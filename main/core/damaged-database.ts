import { existsSync, renameSync } from 'node:fs';
import { messageOf } from '../../contracts/message-of.ts';
import { reportDamagedFile } from './damage-reports.ts';

/** SQLITE_ERROR (a foreign schema), SQLITE_CORRUPT and SQLITE_NOTADB; not a busy or full disk. */
const damageCodes = [1, 11, 26];

/** If `open` finds the file damaged, sets it aside and opens a new one. */
export function openOrReplace<T>(file: string, open: () => T): T {
  try {
    return open();
  } catch (error) {
    const { errcode = 0 } = error as { errcode?: number };
    if (!damageCodes.includes(errcode & 0xff)) throw error;
    const aside = `${file}.damaged-${Date.now()}`;
    // The journal goes first: it must never meet the new file.
    for (const suffix of ['-wal', '-shm', '']) {
      if (existsSync(file + suffix)) renameSync(file + suffix, aside + suffix);
    }
    console.warn(`[database] ${file} is damaged (${messageOf(error)}); moved to ${aside}`);
    reportDamagedFile({ kind: 'set-aside', path: file, copyPath: aside });
    return open();
  }
}
