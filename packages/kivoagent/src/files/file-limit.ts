// Which files an answer may send. The hosts that send them import this without loading the engine.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import type { FileLimit } from '../events.ts';

/** For the text of a run that has not ended properly. */
export const noFiles: FileLimit = { folder: '', since: Number.POSITIVE_INFINITY, allowed: [] };

/** The clock of a file system can be behind by this much. */
const clockLagMs = 20;

export function maySend(path: string, limit: FileLimit | undefined): boolean {
  if (!limit || limit.allowed.includes(path)) return true;
  const { folder, since } = limit;
  const isOwn = isReallyWithin(folder, path) && !isReallyWithin(join(folder, 'uploads'), path);
  const changedAt = isOwn ? statSync(path, { throwIfNoEntry: false })?.ctimeMs : undefined;
  return changedAt !== undefined && changedAt >= since - clockLagMs;
}
