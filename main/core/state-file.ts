import { readFileSync } from 'node:fs';
import { retryWhileOpenElsewhere } from '@kivostrell/node-kit/atomic-write';
import { setAside } from '@kivostrell/node-kit/damaged-file';
import { messageOf } from '../../contracts/message-of.ts';
import { reportDamagedFile } from './damage-reports.ts';

/**
 * The content of a JSON file that the program keeps for itself; undefined if there is none to use.
 * A damaged or unreadable file is reported and set aside, so that the next write doesn't destroy what is
 * left.
 */
export function readStateFile<T>(
  path: string,
  isValid: (content: unknown) => content is T,
): T | undefined {
  try {
    const content = parseJson(readText(path));
    if (isValid(content)) return content;
    setAsideDamaged(path);
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    if (!isMissing) console.warn(`[state] ${path} cannot be used:`, messageOf(error));
  }
  return undefined;
}

/** Also for a database. Returns its new path. */
export function setAsideDamaged(path: string): string {
  const copyPath = setAside(path);
  console.warn(`[state] ${path} is damaged; moved to ${copyPath}`);
  reportDamagedFile({ kind: 'set-aside', path, copyPath });
  return copyPath;
}

/** Empty if the disk fails or the file belongs to another user, who may have started the program once. */
function readText(path: string): string {
  try {
    return retryWhileOpenElsewhere(() => readFileSync(path, 'utf8'));
  } catch (error) {
    if (!['EACCES', 'EIO', 'EPERM'].includes(`${(error as NodeJS.ErrnoException).code}`))
      throw error;
    console.warn(`[state] ${path} cannot be read:`, messageOf(error));
    return '';
  }
}

/** The parser's message is dropped: it quotes the text, which may hold a secret. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch {
    return undefined;
  }
}
