import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setAside } from '@kivostrell/node-kit/damaged-file';
import { openDatabase } from '@kivostrell/node-kit/open-database';
import { reportDamage } from './state-file.ts';

const options = { timeout: 2_000 };

/** Opens a database and creates its tables. A corrupt database is backed up and replaced. */
export function openEngineDatabase(path: string, schema: string): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true });
  // Check up front: one corrupt page would fail every run that reads it.
  if (existsSync(path) && isDamaged(path)) reportDamage(path, setAside(path));
  return openDatabase(
    path,
    `PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; ${schema}`,
    options,
  );
}

function isDamaged(path: string): boolean {
  const database = new DatabaseSync(path, options);
  try {
    return database.prepare('PRAGMA quick_check(1)').get()?.quick_check !== 'ok';
  } catch (error) {
    const { errcode } = error as { errcode?: number };
    // 11 is SQLITE_CORRUPT, 26 is SQLITE_NOTADB.
    if (errcode === 11 || errcode === 26) return true;
    throw error;
  } finally {
    database.close();
  }
}
