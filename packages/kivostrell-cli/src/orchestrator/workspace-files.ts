// What the workspace holds, what the agent changed in it, and what is broken.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findSyntaxErrors } from '@kivostrell/kivoagent/files/syntax-errors';
import { JOURNEYS_FILE, parseJourneys } from '../../../../contracts/journeys/journeys.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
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
    ...(changed.includes(JOURNEYS_FILE) ? await findJourneyProblems(dir) : []),
  ];
}

async function findJourneyProblems(dir: string): Promise<string[]> {
  const text = await readFile(join(dir, JOURNEYS_FILE), 'utf8').catch(() => undefined);
  try {
    if (text !== undefined) parseJourneys(text);
    return [];
  } catch (error) {
    return [`${JOURNEYS_FILE}: ${messageOf(error)}`];
  }
}
