// Every app has one database of its own, which the shell and the app itself open.
import { mkdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import type { QueriedRows } from '../../contracts/ipc/host-services.ts';
import { DB_MAX_QUOTA_BYTES } from '../../contracts/limits.ts';
import { validateAppDatabaseSql } from '../../contracts/requests/sql.ts';
import { skipSqlBlanks } from '../../contracts/sql-text.ts';
import { getAppContainerDir, sanitizeAppId } from '../app-home/app-paths.ts';

export const MAX_QUERY_ROWS = 50_000;

/** Ids that share one container share one database. */
export function getPersistentDataScopeAppId(appId: string): string {
  return sanitizeAppId(appId);
}

/** Beside the app's copies, so that merging and discarding leave its data alone. */
export function getPersistentAppDbPath(scopeAppId: string): string {
  return join(getAppContainerDir(scopeAppId), 'app.db');
}

export class AppDatabases {
  readonly #open = new Map<string, DatabaseSync>();

  query(appId: string, sql: string, parameters?: unknown[] | null): QueriedRows {
    assertSqlStaysInside(sql);
    const statement = this.#prepare(appId, sql);
    if (statement.columns().length === 0) {
      throw new Error('This statement does not return data. Run it with exec');
    }
    const rows: Record<string, unknown>[] = [];
    let total = 0;
    for (const row of statement.iterate(...((parameters ?? []) as SQLInputValue[]))) {
      if (++total <= MAX_QUERY_ROWS) rows.push(withPlainValues(row));
    }
    return total > MAX_QUERY_ROWS ? { rows, truncated: true, total } : { rows };
  }

  exec(
    appId: string,
    sql: string,
    parameters?: unknown[] | null,
  ): { changes: number; lastInsertRowid: number } {
    assertSqlStaysInside(sql);
    const path = getPersistentAppDbPath(getPersistentDataScopeAppId(appId));
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    if (size > DB_MAX_QUOTA_BYTES) {
      throw new Error(`Database size exceeds ${DB_MAX_QUOTA_BYTES / 1024 / 1024}MB quota`);
    }
    const done = this.#prepare(appId, sql).run(...((parameters ?? []) as SQLInputValue[]));
    return { changes: Number(done.changes), lastInsertRowid: Number(done.lastInsertRowid) };
  }

  /** Call before removing an app's container: on some systems an open file blocks the removal. */
  close(appId: string): void {
    const scope = getPersistentDataScopeAppId(appId);
    const database = this.#open.get(scope);
    this.#open.delete(scope);
    if (!database) return;
    try {
      database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    } catch (error) {
      console.warn(`[app-databases] ${scope} was not checkpointed:`, error);
    }
    database.close();
  }

  dispose(): void {
    for (const scope of [...this.#open.keys()]) {
      try {
        this.close(scope);
      } catch (error) {
        console.warn(`[app-databases] ${scope} was not closed:`, error);
      }
    }
  }

  #prepare(appId: string, sql: string): StatementSync {
    const statement = this.#database(appId).prepare(sql);
    // SQLite would run the first statement and silently ignore the rest.
    if (skipSqlBlanks(sql, statement.sourceSQL.length) < sql.length) {
      throw new Error('The supplied SQL string contains more than one statement');
    }
    statement.setReadBigInts(true);
    return statement;
  }

  #database(appId: string): DatabaseSync {
    const scope = getPersistentDataScopeAppId(appId);
    const known = this.#open.get(scope);
    if (known) return known;
    const path = getPersistentAppDbPath(scope);
    mkdirSync(dirname(path), { recursive: true });
    const database = new DatabaseSync(path);
    database.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON');
    this.#open.set(scope, database);
    return database;
  }
}

function assertSqlStaysInside(sql: string): void {
  const { valid, error } = validateAppDatabaseSql(sql);
  if (!valid) throw new Error(error);
}

function withPlainValues(row: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => [column, toPlainValue(value)]),
  );
}

function toPlainValue(value: unknown): unknown {
  // Numbers beyond what JavaScript holds exactly would otherwise fail the whole query.
  if (typeof value === 'bigint') return Number(value);
  // A Buffer reaches the page as bytes.
  return value instanceof Uint8Array ? Buffer.from(value) : value;
}

let databases: AppDatabases | undefined;
export const getAppDatabases = () => (databases ??= new AppDatabases());
