// Node only. The identity database as a SQLite file.
import { existsSync, rmSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import type { DnaAdapter, DnaHandle } from './adapter.ts';

const SQLITE_BUSY = 5;
const SQLITE_LOCKED = 6;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

export function createBetterSqliteDnaAdapter(): DnaAdapter {
  return {
    exists: existsSync,
    open: (path) => new SqliteHandle(path),
    remove: (path) => {
      for (const suffix of ['', '-journal', '-wal', '-shm']) rmSync(path + suffix, { force: true });
    },
    withTxn: (handle, mode, work) => {
      handle.exec(`BEGIN ${mode}`);
      try {
        const result = work();
        handle.exec('COMMIT');
        return result;
      } catch (error) {
        try {
          handle.exec('ROLLBACK');
        } catch {
          // After some errors, such as a full disk, SQLite has already rolled back.
        }
        throw error;
      }
    },
    isLockedError: (error) => [SQLITE_BUSY, SQLITE_LOCKED].includes(errorCode(error)),
    isCorruptError: (error) => [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errorCode(error)),
  };
}

class SqliteHandle implements DnaHandle {
  readonly #database: DatabaseSync;

  constructor(path: string) {
    this.#database = new DatabaseSync(path);
  }

  exec(sql: string, parameters: readonly unknown[] = []): void {
    this.#database.prepare(sql).run(...(parameters as SQLInputValue[]));
  }

  all(sql: string, parameters: readonly unknown[] = []) {
    return this.#database.prepare(sql).all(...(parameters as SQLInputValue[]));
  }

  get(sql: string, parameters: readonly unknown[] = []) {
    return this.#database.prepare(sql).get(...(parameters as SQLInputValue[]));
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close();
  }
}

/** The lowest byte of an extended result code is the primary code. */
function errorCode(error: unknown): number {
  return Number((error as { errcode?: number }).errcode) & 0xff;
}
