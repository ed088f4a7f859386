// What the workspace holds, what the agent changed in it, and what is broken.
import { findSyntaxErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import { findJourneyErrors } from '../../../../contracts/journeys/check-file.ts';
import { JOURNEYS_FILE } from '../../../../contracts/journeys/journeys.ts';
import { isBlocking, validateApp } from '../../../../contracts/review/check-app.ts';
import { type FileHashes, hashFiles } from '../workflow/file-hashes.ts';

export function listChanges(before: FileHashes, dir: string): string[] {
  const after = hashFiles(dir);
  const paths = new Set([...before.keys(), ...after.keys()]);
  return [...paths].filter((path) => before.get(path) !== after.get(path)).sort();
}

/** What would stop the delivery, and syntax errors in the files that the agent changed. */
export async function findProblems(dir: string, changed: string[]): Promise<string[]> {
  const { errors } = await findSyntaxErrors(dir);
  const isOwn = (error: string) =>
    changed.some((path) => error.startsWith(path) || error.includes(` names ${path},`));
  const findings = validateApp(dir).filter(isBlocking);
  return [
    ...errors.filter(isOwn),
    ...findings.map(({ message }) => message),
    ...(changed.includes(JOURNEYS_FILE) ? findJourneyErrors(dir) : []),
  ];
}
