// What the visitors of a shared app have saved. It lies in the app's container, where the user's agent finds
// it, and outlasts the app's deletion like the data that the app itself has saved.
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../contracts/message-of.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getAppContainerDir, sanitizeAppId } from './app-paths.ts';
import { retryableMv } from './win-ebusy-retry.ts';

export const VISITOR_DATA_FILE = 'share-storage.db';

const fileOf = (appId: string) => join(getAppContainerDir(appId), VISITOR_DATA_FILE);

export const hasVisitorData = (appId: string): boolean => existsSync(fileOf(appId));

/** No app's own database has such a name: an id holds no "@". */
const keptFileOf = (appId: string) =>
  join(getUserDataDir(), 'app-databases', `${sanitizeAppId(appId)}@${VISITOR_DATA_FILE}`);

/** For an app that is being deleted. Nothing may have the database open. Throws if it would be lost. */
export async function keepVisitorData(appId: string): Promise<void> {
  const file = fileOf(appId);
  if (!existsSync(file)) return;
  if (existsSync(`${file}-wal`)) mergeLog(file);
  const kept = keptFileOf(appId);
  mkdirSync(dirname(kept), { recursive: true });
  await retryableMv(file, kept);
}

/** For an app that is back. */
export function restoreVisitorData(appId: string): void {
  const kept = keptFileOf(appId);
  const file = fileOf(appId);
  if (!existsSync(kept) || existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  renameSync(kept, file);
}

/** A crash leaves the latest changes in a log beside the database. */
function mergeLog(file: string): void {
  try {
    const database = new DatabaseSync(file);
    database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    database.close();
  } catch (error) {
    console.warn(`[app-delete] the log of ${file} is lost:`, messageOf(error));
  }
}
