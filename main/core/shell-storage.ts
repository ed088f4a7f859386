// The database behind the shell page's `localStorage` and the key-value storage of apps.
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { openDatabase } from '@kivostrell/node-kit/open-database';
import { messageOf } from '../../contracts/message-of.ts';
import {
  CHATS_STORAGE_KEY,
  type StorageChange,
  type StoredChat,
  type StoredEntry,
} from '../../contracts/shell-storage.ts';
import { listDamagedFiles, reportDamagedFile } from './damage-reports.ts';
import { copyReadableRows, openOrReplace, requireHealthy } from './damaged-database.ts';
import { getBrowserProfileDir, getUserDataDir } from './paths.ts';

/** The page never sees the entries of apps. */
export const APP_ENTRY_PREFIX = 'kivo-app:';
const RETRY_MS = 3000;
const SQLITE_READONLY = 8;

/** A conversation that the user deletes must not stay readable in the file. */
const schema = `
  PRAGMA secure_delete = ON;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE IF NOT EXISTS entries (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS chat_messages (
    chat TEXT NOT NULL, position INTEGER NOT NULL, message TEXT NOT NULL,
    PRIMARY KEY (chat, position)
  );`;

const selectPageEntries = `
  SELECT key, CASE WHEN octet_length(value) < 20000 THEN value END AS value
  FROM entries WHERE key NOT BETWEEN :apps AND :appsEnd`;

let storage: ShellStorageDatabase | undefined;

export function getShellStorage(): ShellStorageDatabase {
  const file = join(getUserDataDir(), 'shell-storage.db');
  if (storage?.file === file) return storage;
  closeStorage();
  // The page saves until the browser has ended. Closing writes everything to the one file.
  process.off('exit', closeStorage).once('exit', closeStorage);
  storage = new ShellStorageDatabase(file);
  return storage;
}

function closeStorage(): void {
  const open = storage;
  storage = undefined;
  open?.close();
}

/**
 * What the page starts with. If the file has been damaged since it was opened, opening it again repairs it:
 * without an answer, the page would start on what an earlier version has left to the browser.
 */
export function readForPage(): { stored: StoredEntry[]; isComplete: boolean } {
  try {
    return entriesOf(getShellStorage());
  } catch (error) {
    console.warn('[shell-storage] opened again:', messageOf(error));
    closeStorage();
    return entriesOf(getShellStorage());
  }
}

const entriesOf = (database: ShellStorageDatabase) => ({
  stored: database.listPageEntries(),
  isComplete: database.isComplete,
});

export class ShellStorageDatabase {
  readonly file: string;
  /** Resolves when the database has taken over what earlier versions left to the browser. */
  readonly whenComplete: Promise<void>;
  isComplete: boolean;
  #complete: () => void;
  #database: DatabaseSync;
  #statements = new Map<string, StatementSync>();
  /** Changes that could not be written, as the disk is full. Of each key, only the last one. */
  #unsaved: StorageChange[] = [];
  #retry: NodeJS.Timeout | undefined;
  #isReadOnly = false;

  constructor(file: string) {
    this.file = file;
    mkdirSync(dirname(file), { recursive: true });
    this.#database = openOrReplace(
      file,
      () => openFile(file),
      (database, copyPath) => copyReadableRows(copyPath, database, ['entries', 'chat_messages']),
    );
    const { promise, resolve } = Promise.withResolvers<void>();
    this.whenComplete = promise;
    this.#complete = resolve;
    const { user_version } = this.#database.prepare('PRAGMA user_version').get() ?? {};
    this.isComplete = user_version !== 0;
    // After a loss, the browser's data is long outdated: its model route may not belong to the key.
    const isLost = listDamagedFiles().some(({ path }) => path === file);
    if (this.isComplete) resolve();
    else if (isLost || !existsSync(getBrowserProfileDir())) this.save([]);
  }

  /** All entries that the shell page may see. Chats and what else is long come without their content. */
  listPageEntries(): StoredEntry[] {
    const rows = this.#database.prepare(selectPageEntries).all({
      apps: APP_ENTRY_PREFIX,
      appsEnd: endOf(APP_ENTRY_PREFIX),
    }) as { key: string; value: string | null }[];
    const hasChats = this.#database.prepare('SELECT 1 FROM chat_messages LIMIT 1').get();
    const chats: StoredEntry[] = hasChats ? [[CHATS_STORAGE_KEY, null]] : [];
    return [...rows.map(({ key, value }): StoredEntry => [key, value]), ...chats];
  }

  listChats(): [id: string, chat: StoredChat][] {
    const rows = this.#database
      .prepare('SELECT chat, position, message FROM chat_messages ORDER BY chat, position')
      .all() as { chat: string; position: number; message: string }[];
    const chats = Map.groupBy(rows, ({ chat }) => chat);
    return [...chats].map(([id, ofChat]) => [
      id,
      { first: ofChat[0]?.position ?? 0, messages: ofChat.map(({ message }) => message) },
    ]);
  }

  /** What the page stores and that contains this text: messages, transcripts and other values. */
  listTextsWith(text: string): string[] {
    const rows = this.#database
      .prepare(
        `SELECT message AS text FROM chat_messages WHERE instr(message, :text)
         UNION ALL SELECT value FROM entries
         WHERE key NOT BETWEEN :apps AND :appsEnd AND instr(value, :text)`,
      )
      .all({ text, apps: APP_ENTRY_PREFIX, appsEnd: endOf(APP_ENTRY_PREFIX) });
    return rows.map((row) => String(row.text));
  }

  read(key: string): string | null {
    const row = this.#database.prepare('SELECT value FROM entries WHERE key = ?').get(key);
    return (row?.value as string | undefined) ?? null;
  }

  /** Sorted by key. */
  list(
    prefix: string,
    { maxEntries = -1, maxChars = Number.MAX_SAFE_INTEGER } = {},
  ): { key: string; value: string }[] {
    return this.#database
      .prepare(
        `SELECT key, substr(value, 1, ?) AS value FROM entries
         WHERE key BETWEEN ? AND ? ORDER BY key LIMIT ?`,
      )
      .all(maxChars, prefix, endOf(prefix), maxEntries) as { key: string; value: string }[];
  }

  /** The characters that the entries with this prefix take. */
  measure(prefix: string): number {
    const row = this.#database
      .prepare(
        'SELECT total(length(key) + length(value)) AS sum FROM entries WHERE key BETWEEN ? AND ?',
      )
      .get(prefix, endOf(prefix));
    return Number(row?.sum);
  }

  /** Throws if it can't be stored. */
  write(key: string, value: string | null): void {
    this.#apply({ key, value });
  }

  /**
   * Stores all of the changes or none; on a full disk they are tried again. The first ones that a
   * page sends to an incomplete database include all that the browser has held.
   */
  save(changes: readonly StorageChange[]): void {
    if (this.#unsaved.length > 0) {
      const keys = new Set(changes.map((change) => 'key' in change && change.key));
      this.#unsaved = this.#unsaved.filter((one) => !('key' in one && keys.has(one.key)));
    }
    this.#unsaved.push(...changes);
    if (!this.#retry) this.#saveAll();
  }

  #saveAll(): void {
    this.#retry = undefined;
    const database = this.#database;
    try {
      database.exec('BEGIN IMMEDIATE');
      for (const change of this.#unsaved) this.#apply(change);
      if (!this.isComplete) database.exec('PRAGMA user_version = 1');
      database.exec('COMMIT');
    } catch (error) {
      // SQLite rolls back by itself on a full disk.
      if (database.isTransaction) database.exec('ROLLBACK');
      console.warn('[shell-storage] changes could not be saved yet:', messageOf(error));
      if (!this.#isReadOnly && (error as { errcode?: number }).errcode === SQLITE_READONLY) {
        this.#isReadOnly = true;
        reportDamagedFile({ kind: 'read-only', path: this.file });
      }
      this.#retry = setTimeout(() => this.#saveAll(), RETRY_MS).unref();
      return;
    }
    this.#unsaved = [];
    this.isComplete = true;
    this.#complete();
  }

  close(): void {
    if (this.#retry) this.#saveAll();
    clearTimeout(this.#retry);
    this.#database.close();
  }

  #apply(change: StorageChange): void {
    const run = (sql: string, ...values: (string | number)[]) => {
      const statement = this.#statements.get(sql) ?? this.#database.prepare(sql);
      this.#statements.set(sql, statement);
      statement.run(...values);
    };
    if ('chat' in change) {
      const { chat, first, from, messages } = change;
      run('DELETE FROM chat_messages WHERE chat = ? AND position < ?', chat, first);
      run('DELETE FROM chat_messages WHERE chat = ? AND position >= ?', chat, from);
      for (const [index, message] of messages.entries()) {
        run('INSERT INTO chat_messages VALUES (?, ?, ?)', chat, from + index, message);
      }
    } else if (change.value === null) run('DELETE FROM entries WHERE key = ?', change.key);
    else run('INSERT OR REPLACE INTO entries VALUES (?, ?)', change.key, change.value);
  }
}

function openFile(file: string): DatabaseSync {
  const database = openDatabase(file, schema, { timeout: 1000 });
  try {
    requireHealthy(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Follows every key that begins with this prefix. */
const endOf = (prefix: string) => `${prefix}\u{10FFFF}`;
