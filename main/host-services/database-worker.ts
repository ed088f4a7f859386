// The child process that runs the statements of one app's database. See `database-process.ts`.
import { mkdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { Worker } from 'node:worker_threads';
import type { QueriedRows } from '../../contracts/ipc/host-services.ts';
import { DB_MAX_QUERY_ROWS, DB_MAX_QUOTA_BYTES } from '../../contracts/limits.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { skipSqlBlanks, sqlWordAt } from '../../contracts/sql-text.ts';
import { onDamagedFile } from '../core/damage-reports.ts';
import {
  openOrReplace,
  rebuildDatabase,
  requireHealthy,
  SQLITE_CORRUPT,
} from '../core/damaged-database.ts';
import { setSqlClock } from './sql-clock.ts';
import { setUnicodeLike } from './sql-like.ts';

export interface Statement {
  /** The last one commits a transaction for an app that has abandoned it. */
  kind: 'query' | 'exec' | 'commit';
  sql: string;
  parameters: unknown[];
  /** What time it is for the statement, where a test moves the clock. */
  now?: number | undefined;
}

export interface StatementOutcome {
  result?: unknown;
  error?: string;
  isInTransaction: boolean;
}

/** The main process has to serialize a result, and does nothing else meanwhile. */
const maxResultMiB = 64;
const quotaError = `Database size exceeds ${DB_MAX_QUOTA_BYTES / 1024 / 1024}MB quota`;
const SQLITE_FULL = 13;

const [, , path = '', maxTransactionMs] = process.argv;
let database: DatabaseSync | undefined;
let transactionLimit: NodeJS.Timeout | undefined;
/** The transaction was committed for the app, whose own COMMIT may still come. */
let isCommitted = false;

onDamagedFile((report) => process.send?.(report));

process.on('message', (statement: Statement) => {
  const outcome = statement.kind === 'commit' ? commitAbandoned() : attempt(statement);
  if (statement.kind !== 'query') limitTransaction();
  const message = { ...outcome, isInTransaction: database?.isTransaction ?? false };
  // The main process may have ended. The statements that it has sent still run.
  process.send?.(message, undefined, undefined, () => {});
});
// Closing checkpoints the write-ahead log.
process.on('disconnect', () => database?.close());
// Ctrl+C reaches the whole process group; the main process closes us in order.
process.on('SIGINT', () => {});
watchParent();
process.send?.('started', undefined, undefined, () => {});

/** For a page that never stops working on it or asking the user: see `abandoned-transactions.ts`. */
function limitTransaction(): void {
  if (!database?.isTransaction) {
    clearTimeout(transactionLimit);
    transactionLimit = undefined;
    return;
  }
  if (transactionLimit) return;
  isCommitted = false;
  transactionLimit = setTimeout(() => {
    transactionLimit = undefined;
    commitAbandoned();
  }, Number(maxTransactionMs)).unref();
}

function commitAbandoned(): Pick<StatementOutcome, 'error'> {
  try {
    database?.exec('COMMIT');
    isCommitted = true;
    return {};
  } catch (error) {
    console.warn(`[database] ${path} keeps its transaction open: ${messageOf(error)}`);
    return { error: messageOf(error) };
  }
}

function attempt(
  statement: Statement,
  mayRebuild = true,
): Pick<StatementOutcome, 'result' | 'error'> {
  const { kind, sql, parameters, now } = statement;
  try {
    const values = parameters.map((value) => (typeof value === 'boolean' ? Number(value) : value));
    if (now !== undefined) setSqlClock(openDatabase(), now);
    return { result: (kind === 'query' ? query : exec)(sql, values as SQLInputValue[]) };
  } catch (error) {
    const { errcode = 0 } = error as { errcode?: number };
    if (errcode === SQLITE_FULL) return { error: `${quotaError}, or the disk is full` };
    const isCorrupt = (errcode & 0xff) === SQLITE_CORRUPT;
    if (isCorrupt && mayRebuild && rebuildIfDamaged()) return attempt(statement, false);
    return { error: messageOf(error) };
  }
}

/** Says whether the statement that found the damage can run again. */
function rebuildIfDamaged(): boolean {
  const opened = openDatabase();
  try {
    requireHealthy(opened);
    // Only an index for searching text is damaged.
    return false;
  } catch {
    const { isTransaction } = opened;
    opened.close();
    database = undefined;
    return rebuild() && !isTransaction;
  }
}

function rebuild(): boolean {
  try {
    rebuildDatabase(path);
    return true;
  } catch (error) {
    console.warn(`[database] ${path} was not rebuilt: ${messageOf(error)}`);
    return false;
  }
}

function query(sql: string, values: SQLInputValue[]): QueriedRows {
  const statement = prepare(sql);
  if (statement.columns().length === 0) {
    throw new Error('This statement does not return data. Run it with exec');
  }
  const rows: Record<string, unknown>[] = [];
  let total = 0;
  let size = 0;
  for (const row of statement.iterate(...values)) {
    if (++total > DB_MAX_QUERY_ROWS) continue;
    const columns = Object.entries(row);
    for (const [name, value] of columns) size += name.length + sizeAsJson(value);
    if (size > maxResultMiB * 1024 * 1024) {
      const advice = 'Select pictures one at a time, not with the list.';
      throw new Error(`The result exceeds ${maxResultMiB} MB. ${advice}`);
    }
    rows.push(Object.fromEntries(columns.map(([name, value]) => [name, toPlainValue(value)])));
  }
  return total > DB_MAX_QUERY_ROWS ? { rows, truncated: true, total } : { rows };
}

function exec(sql: string, values: SQLInputValue[]): { changes: number; lastInsertRowid: number } {
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  if (size > DB_MAX_QUOTA_BYTES) throw new Error(quotaError);
  const statement = prepare(sql);
  if (isCommitted && ['COMMIT', 'END'].includes(sqlWordAt(sql, skipSqlBlanks(sql)))) {
    isCommitted = false;
    return { changes: 0, lastInsertRowid: 0 };
  }
  const changesBefore = countAllChanges();
  const { changes, lastInsertRowid } = statement.run(...values);
  // A statement that can change no rows, such as CREATE TABLE, reports those of the one before.
  const hasChanged = countAllChanges() !== changesBefore;
  return { changes: hasChanged ? Number(changes) : 0, lastInsertRowid: Number(lastInsertRowid) };
}

const countAllChanges = () =>
  database?.prepare('SELECT total_changes() AS count').get()?.count as number;

function prepare(sql: string): StatementSync {
  const statement = openDatabase().prepare(sql);
  // SQLite would run the first statement and silently ignore the rest.
  if (skipSqlBlanks(sql, statement.sourceSQL.length) < sql.length) {
    throw new Error('The supplied SQL string contains more than one statement');
  }
  statement.setReadBigInts(true);
  return statement;
}

const openDatabase = () => (database ??= openOrReplace(path, open));

function open(): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true });
  // The timeout covers a predecessor that is still closing.
  const opened = new DatabaseSync(path, { timeout: 5000 });
  try {
    const pageBytes = Number(opened.prepare('PRAGMA page_size').get()?.page_size);
    opened.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON');
    opened.exec(`PRAGMA max_page_count = ${Math.floor(DB_MAX_QUOTA_BYTES / pageBytes)}`);
    setUnicodeLike(opened);
    return opened;
  } catch (error) {
    opened.close();
    throw error;
  }
}

/** Bytes travel to a page as a list of numbers. */
function sizeAsJson(value: unknown): number {
  if (typeof value === 'string') return value.length;
  return value instanceof Uint8Array ? value.length * 4 : 8;
}

function toPlainValue(value: unknown): unknown {
  // Numbers beyond what JavaScript holds exactly would otherwise fail the whole query.
  if (typeof value === 'bigint') return Number(value);
  // A Buffer reaches the page as bytes.
  return value instanceof Uint8Array ? Buffer.from(value) : value;
}

/** An endless statement would outlive a crashed main process: only another thread can notice. */
function watchParent(): void {
  const watch = `setInterval(() => {
    try { process.kill(${process.ppid}, 0); } catch { process.kill(process.pid, 'SIGKILL'); }
  }, 2000);`;
  new Worker(watch, { eval: true }).unref();
}
