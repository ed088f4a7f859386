// What the workspace holds, what the agent changed in it, and what is broken.
import { isUtf8 } from 'node:buffer';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { findSyntaxErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import { listAppFiles } from '../../../../contracts/package/read-app-folder.ts';
import { type FileHashes, hashFiles } from '../workflow/file-hashes.ts';
import { isBlocking, validateApp } from '../workflow/validate.ts';

const MAX_QUOTED_CHARACTERS = 40_000;
const MAX_LISTED_FILES = 300;
const firstFiles = ['manifest.json', 'index.html'];

export function listChanges(before: FileHashes, dir: string): string[] {
  const after = hashFiles(dir);
  const paths = new Set([...before.keys(), ...after.keys()]);
  return [...paths].filter((path) => before.get(path) !== after.get(path)).sort();
}

/** Lists the files and quotes as many as fit, which saves the model a round of reading. */
export function describeFiles(dir: string): string {
  const rank = (path: string) => (firstFiles.includes(path) ? 0 : 1);
  const paths = listAppFiles(dir)
    .sort()
    .sort((a, b) => rank(a) - rank(b));
  let room = MAX_QUOTED_CHARACTERS;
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

/** What would stop the delivery, and syntax errors in the files that the agent changed. */
export async function findProblems(dir: string, changed: string[]): Promise<string[]> {
  const { errors } = await findSyntaxErrors(dir);
  const isOwn = (error: string) =>
    changed.some((path) => error.startsWith(path) || error.includes(` names ${path},`));
  const findings = validateApp(dir).filter(isBlocking);
  return [...errors.filter(isOwn), ...findings.map(({ message }) => message)];
}
