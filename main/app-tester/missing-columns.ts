// Finds new columns that the user's tables never get: `CREATE TABLE IF NOT EXISTS` leaves a table that
// exists as it is.
import { existsSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import type { Finding } from '../../contracts/self-test/report.ts';
import { getPersistentAppDbPath } from '../host-services/app-databases.ts';
import type { TestedPage } from './tested-page.ts';

const createsTable = /^\s*create\s+table\s+if\s+not\s+exists\s+["'`[]?(\w+)/i;

/** Call it once the app has started, and has made its changes to the copy of the user's data. */
export function findMissingColumns({ calls, runtime }: TestedPage): Finding[] {
  const path = getPersistentAppDbPath(runtime.dataId);
  if (!existsSync(path)) return [];
  using database = new DatabaseSync(path, { readOnly: true, timeout: 1_000 });
  const statements = calls.flatMap(({ action, payload, error }) => {
    const { sql = '' } = (payload ?? {}) as { sql?: unknown };
    return action === 'db.exec' && !error ? String(sql) : [];
  });
  return [...new Set(statements)].flatMap((sql) => {
    const [, table] = createsTable.exec(sql) ?? [];
    if (!table) return [];
    const present = listColumns(database, table);
    const missing = listNewColumns(sql, table).filter((name) => !present.includes(name));
    // Without columns, the table is gone again.
    return present.length === 0
      ? []
      : missing.map((name) => ({ kind: 'missing-column' as const, subject: `${table}.${name}` }));
  });
}

function listNewColumns(sql: string, table: string): string[] {
  using empty = new DatabaseSync(':memory:');
  empty.exec(sql);
  return listColumns(empty, table);
}

const listColumns = (database: DatabaseSync, table: string): string[] =>
  database
    .prepare('SELECT lower(name) AS name FROM pragma_table_info(?)')
    .all(table)
    .map(({ name }) => String(name));
