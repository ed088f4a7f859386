import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findJourneyErrors } from '../../contracts/journeys/check-file.ts';
import { isText } from '../../contracts/records.ts';
import { isBlocking, validateApp } from '../../contracts/review/check-app.ts';
import { readServedManifest } from '../app-content/served-folder.ts';

/** What is wrong in an app's files, whatever its format. */
export function checkAppFolder(folder: string) {
  if (existsSync(join(folder, 'manifest.json'))) return validateApp(folder);
  const { entry, ...manifest } = readServedManifest(folder) ?? {};
  return validateApp(folder, { ...manifest, entry: isText(entry) ? entry : 'index.html' });
}

/** For the agent, so that it can fix them before it delivers. */
export const findAppErrors = (folder: string): string[] => [
  ...checkAppFolder(folder)
    .filter(isBlocking)
    .map(({ message }) => message),
  ...findJourneyErrors(folder),
];
