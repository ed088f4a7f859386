// Saves an app's database page by page. Unlike copying rows back, restoring it is one transaction
// that fires no trigger and no cascade, whatever the tables' number and size.
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { getAppDatabases, getPersistentAppDbPath } from '../host-services/app-databases.ts';

/** Everything in one step; a write between two steps would start the copy over. */
const inOneStep = { rate: 2 ** 30 };

export async function saveDatabase(appId: string) {
  const path = getPersistentAppDbPath(appId);
  const folder = await mkdtemp(join(tmpdir(), 'kivo-probe-'));
  const copyPath = join(folder, 'saved.db');
  let source: DatabaseSync | undefined;
  const readVersion = () => source?.prepare('PRAGMA data_version').get()?.data_version;
  const dispose = async () => {
    source?.close();
    await rm(folder, { recursive: true, force: true });
  };
  let savedVersion: unknown;
  try {
    if (existsSync(path)) source = new DatabaseSync(path, { timeout: 1_000 });
    savedVersion = readVersion();
    if (source) await backup(source, copyPath, inOneStep);
  } catch (error) {
    await dispose();
    throw error;
  }

  const hasChanged = async () => (source ? readVersion() !== savedVersion : existsSync(path));
  const restore = async () => {
    // Also rolls back a transaction that the page has left open.
    await getAppDatabases().close(appId);
    if (!(await hasChanged())) return;
    if (!source) {
      for (const suffix of ['', '-wal', '-shm']) await rm(path + suffix, { force: true });
      return;
    }
    using copy = new DatabaseSync(copyPath);
    await backup(copy, path, inOneStep);
  };
  return { hasChanged, restore, [Symbol.asyncDispose]: dispose };
}
