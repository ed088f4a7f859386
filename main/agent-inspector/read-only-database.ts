import { DatabaseSync } from 'node:sqlite';

/** Opens one of the engine's databases for a single read, apart from the engine's own handle. */
export function readDatabase<T>(path: string, read: (database: DatabaseSync) => T): T {
  using database = new DatabaseSync(path, { readOnly: true, timeout: 1000 });
  database.exec('PRAGMA query_only = ON');
  return read(database);
}
