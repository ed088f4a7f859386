import { readFileSync } from 'node:fs';
import { setAside } from '@kivostrell/node-kit/damaged-file';
import { messageOf } from '../../contracts/message-of.ts';
import { reportDamagedFile } from './damage-reports.ts';

/**
 * The content of a JSON file that the program keeps for itself; undefined if there is none to use.
 * A damaged file is reported and set aside, so that the next write doesn't destroy what is left.
 */
export function readStateFile<T>(
  path: string,
  isValid: (content: unknown) => content is T,
): T | undefined {
  try {
    const content = parseJson(readFileSync(path, 'utf8'));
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

/** The parser's message is dropped: it quotes the text, which may hold a secret. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch {
    return undefined;
  }
}
