import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { asideName } from './whole-file.ts';

/** Opens a database and brings its tables into being. A damaged one is set aside, not lost. */
export function openDatabase(path: string, schema: string): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true });
  try {
    return open(path, schema);
  } catch (error) {
    const { errcode } = error as { errcode?: number };
    // 11: the content is malformed, 26: the file is no database.
    if (errcode !== 11 && errcode !== 26) throw error;
    const aside = asideName(path);
    for (const suffix of ['', '-wal', '-shm']) {
      if (existsSync(path + suffix)) renameSync(path + suffix, aside + suffix);
    }
    return open(path, schema);
  }
}

function open(path: string, schema: string): DatabaseSync {
  const database = new DatabaseSync(path, { timeout: 2_000 });
  try {
    database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; ${schema}`);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
