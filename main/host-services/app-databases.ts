// Every app has one database of its own, which the app, the shell and the agent share.
import { basename, join } from 'node:path';
import type { QueriedRows } from '../../contracts/ipc/host-services.ts';
import { validateAppDatabaseSql } from '../../contracts/requests/sql.ts';
import {
  getAppContainerDir,
  isPreinstallProbeAppId,
  sanitizeAppId,
} from '../app-home/app-paths.ts';
import { findTrialCopy, findTrialFolder } from '../app-home/trial-copies.ts';
import { getUserDataDir } from '../core/paths.ts';
import { DatabaseProcess } from './database-process.ts';
import type { Statement } from './database-worker.ts';

const STATEMENT_TIME_LIMIT_MS = 20_000;
/**
 * After this, a transaction counts as abandoned, whatever its page still does. An app may delete its old
 * rows, wait for a slow site, and roll back if that fails.
 */
const MAX_TRANSACTION_MS = 600_000;

/** Ids that share one container share one database. */
function getPersistentDataScopeAppId(appId: string): string {
  return sanitizeAppId(appId);
}

/** Outside the app's container, so that its data survives a deletion and a reinstall. */
export function getPersistentAppDbPath(scopeAppId: string): string {
  const trialFolder = findTrialFolder(scopeAppId);
  if (trialFolder) return join(trialFolder, 'app.db');
  return join(getUserDataDir(), 'app-databases', `${basename(getAppContainerDir(scopeAppId))}.db`);
}

/** Each database has its own process, so that one app's slow query doesn't hold up the others. */
export class AppDatabases {
  readonly #open = new Map<string, DatabaseProcess>();
  readonly #timeLimitMs: number;
  readonly #maxTransactionMs: number;

  constructor(timeLimitMs = STATEMENT_TIME_LIMIT_MS, maxTransactionMs = MAX_TRANSACTION_MS) {
    this.#timeLimitMs = timeLimitMs;
    this.#maxTransactionMs = maxTransactionMs;
  }

  query(appId: string, sql: string, parameters?: unknown[] | null): Promise<QueriedRows> {
    return this.#run(appId, { kind: 'query', sql, parameters: parameters ?? [] });
  }

  exec(
    appId: string,
    sql: string,
    parameters?: unknown[] | null,
  ): Promise<{ changes: number; lastInsertRowid: number }> {
    return this.#run(appId, { kind: 'exec', sql, parameters: parameters ?? [] });
  }

  isOpen(appId: string): boolean {
    return this.#open.get(getPersistentDataScopeAppId(appId))?.isOpen === true;
  }

  isInTransaction(appId: string): boolean {
    return this.#open.get(getPersistentDataScopeAppId(appId))?.isInTransaction === true;
  }

  /** The app's own COMMIT may still come, and then succeeds. */
  async commitAbandoned(appId: string): Promise<void> {
    const database = this.#open.get(getPersistentDataScopeAppId(appId));
    if (database?.isInTransaction) await database.run({ kind: 'commit', sql: '', parameters: [] });
  }

  /** Await it before removing an app's container: on some systems an open file blocks the removal. */
  async close(appId: string): Promise<void> {
    await this.#open.get(getPersistentDataScopeAppId(appId))?.close();
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.#open.values()].map((database) => database.finish()));
  }

  async #run<T>(appId: string, statement: Omit<Statement, 'now'>): Promise<T> {
    const { valid, error } = validateAppDatabaseSql(statement.sql);
    if (!valid) throw new Error(error);
    const now = findTrialCopy(appId)?.now;
    const database = this.#database(getPersistentDataScopeAppId(appId));
    return database.run({ ...statement, now }) as Promise<T>;
  }

  #database(scope: string): DatabaseProcess {
    const known = this.#open.get(scope);
    if (known?.isOpen) return known;
    // A package that is only being test-rendered has no container.
    const path = isPreinstallProbeAppId(scope) ? ':memory:' : getPersistentAppDbPath(scope);
    const database = new DatabaseProcess(path, this.#timeLimitMs, this.#maxTransactionMs);
    this.#open.set(scope, database);
    void database.exited.then(() => this.#open.get(scope) === database && this.#open.delete(scope));
    return database;
  }
}

let databases: AppDatabases | undefined;
export const getAppDatabases = () => (databases ??= new AppDatabases());
