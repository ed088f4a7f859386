// Finds the buttons and fields that an edit has added. A test can't know what they are to do, so their
// author is asked for a journey if none uses them.
import { existsSync } from 'node:fs';
import type { Finding } from '../../contracts/self-test/report.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { OwnSources } from './own-sources.ts';

/** Labels that are made up of the user's data stand in no source, and so are never new. */
export function findNewControls(
  labels: Iterable<string>,
  sources: OwnSources,
  appId: string,
): Finding[] {
  const stableFolder = resolveAppDir(appId, 'main');
  if (!existsSync(stableFolder)) return [];
  const stable = new OwnSources(stableFolder);
  return [...labels]
    .filter((label) => sources.hasPhrase(label) && !stable.hasPhrase(label))
    .map((subject) => ({ kind: 'untried', subject, step: undefined }));
}
