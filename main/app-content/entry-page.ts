import { existsSync } from 'node:fs';
import { isText } from '../../contracts/records.ts';
import { resolveInside } from '../app-home/app-paths.ts';
import { readServedManifest } from './served-folder.ts';

/**
 * The app's entry page, if its manifest names another than `index.html`. The install gives such an app
 * an `index.html` that leads there, since every other part of the program looks for that.
 */
export function findOtherEntryPage(folder: string): string | undefined {
  const entry = readServedManifest(folder)?.entry;
  if (!isText(entry) || entry === 'index.html' || !/\.html?$/i.test(entry)) return undefined;
  const path = resolveInside(folder, entry);
  return path && existsSync(path) ? entry : undefined;
}
