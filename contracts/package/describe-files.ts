// Node only.
import { isUtf8 } from 'node:buffer';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listAppFiles } from './read-app-folder.ts';

const MAX_LISTED_FILES = 300;
const firstFiles = ['manifest.json', 'index.html'];

/** An app's files for a model: all are listed, and as many quoted as fit. */
export function describeFiles(dir: string, maxQuotedCharacters = 40_000): string {
  const rank = (path: string) => (firstFiles.includes(path) ? 0 : 1);
  const paths = listAppFiles(dir)
    .sort()
    .sort((a, b) => rank(a) - rank(b));
  let room = maxQuotedCharacters;
  const described = paths.slice(0, MAX_LISTED_FILES).map((path) => {
    const bytes = readFileSync(join(dir, path));
    const text = isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : undefined;
    if (text === undefined || text.length > room) {
      return `<file path="${path}" bytes="${bytes.length}" content="not shown"/>`;
    }
    room -= text.length;
    return `<file path="${path}">\n${text}</file>`;
  });
  const unlisted = paths.length - described.length;
  return [...described, ...(unlisted > 0 ? [`${unlisted} more files.`] : [])].join('\n');
}
