// Visitors' data, in one SQLite file per app, and the audit trail of all shares.
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { openDatabase } from '@kivostrell/node-kit/open-database';
import { MAX_MESSAGE_BYTES } from '@kivostrell/share-relay/protocol';
import type { AuditRow, AuditRowRead } from '../../contracts/ipc/share.ts';
import { DB_MAX_QUOTA_BYTES } from '../../contracts/limits.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { APP_STATE_KEY } from '../../contracts/share/rpc.ts';
import { getAppContainerDir, getAppsRoot } from '../app-home/app-paths.ts';
import { restoreVisitorData, VISITOR_DATA_FILE } from '../app-home/visitor-data.ts';
import { openOrReplace } from '../core/damaged-database.ts';
import { ShareCallError } from './call-error.ts';
import { applyChange, type Change } from './state-changes.ts';

const SQLITE_FULL = 13;
/** Longer than a tab stays open without saving anything. */
const TAB_LIFETIME_MS = 30 * 86_400_000;
/**
 * One visitor can fill what belongs to single ones, but must not keep all others from saving the common
 * state. Its part is more than twice as large as the longest state.
 */
const STATE_PART = 1 / 50;
const MAKE_ROOM_INTERVAL_MS = 86_400_000;
/** The main process stands still while it reads them. */
const MAX_LISTED_CHARS = 1024 * 1024;
const AUDIT_RETENTION_MS = 7 * 86_400_000;
const PRUNE_INTERVAL_MS = 3_600_000;
const AUDIT_BATCH_ROWS = 100;
const AUDIT_FLUSH_MS = 200;
/** At most some 400 MB: anyone with the link can make a new row with every call. */
const MAX_AUDIT_ROWS = 100_000;

function openShareDatabase(folder: string, name: string, schema: string): DatabaseSync {
  mkdirSync(folder, { recursive: true });
  const file = join(folder, name);
  // With NORMAL a commit does not wait for the disk, which would block the main process.
  const pragmas =
    'PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON;';
  return openOrReplace(file, () => openDatabase(file, pragmas + schema));
}

/** The state that all visitors of an app have in common. */
interface CommonState {
  value: unknown;
  revision: string;
  /** The latest changes, each with the revision that it was made to. */
  history: { revision: string; change: Change; length: number }[];
  /** What a page without an earlier revision loads, written once for all of them. */
  whole?: Buffer;
}

const MAX_HISTORY = 100;

function openAppStore(appId: string, maxBytes: number) {
  restoreVisitorData(appId);
  const database = openShareDatabase(
    getAppContainerDir(appId),
    VISITOR_DATA_FILE,
    `CREATE TABLE IF NOT EXISTS kv
       (key TEXT PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL)`,
  );
  // A file that is larger already keeps its size.
  const { page_size } = database.prepare('PRAGMA page_size').get() as { page_size: number };
  const maxPages = Math.floor(maxBytes / page_size);
  database.exec(`PRAGMA max_page_count = ${maxPages}`);
  const usedPages = database.prepare(
    'SELECT page_count - freelist_count AS count FROM pragma_page_count, pragma_freelist_count',
  );
  return {
    database,
    makesRoomAt: 0,
    state: undefined as CommonState | undefined,
    hasRoomForVisitors: () => Number(usedPages.get()?.count) < maxPages * (1 - STATE_PART),
    get: database.prepare('SELECT value FROM kv WHERE key = ?'),
    set: database.prepare('INSERT OR REPLACE INTO kv VALUES (?, ?, ?)'),
    remove: database.prepare('DELETE FROM kv WHERE key = ?'),
    removeOld: database.prepare('DELETE FROM kv WHERE updated_at < ? AND key <> ?'),
    // No UTF-8 text holds the byte FF, so this range is exactly the keys with the prefix.
    list: database.prepare(
      "SELECT key FROM kv WHERE key >= :prefix AND key < :prefix || x'ff' ORDER BY key",
    ),
  };
}

export class VisitorStorage {
  readonly #stores = new Map<string, ReturnType<typeof openAppStore>>();
  readonly #maxBytes: number;

  /** All visitors of an app together get as much as the app's own database. */
  constructor({ maxBytes = DB_MAX_QUOTA_BYTES } = {}) {
    this.#maxBytes = maxBytes;
  }

  get(appId: string, key: string): unknown {
    const row = this.#storeOf(appId).get.get(key);
    try {
      return row ? JSON.parse(String(row.value)) : null;
    } catch {
      console.warn(`[share-storage] failed to parse value for ${appId}/${key}`);
      return null;
    }
  }

  set(appId: string, key: string, value: unknown): void {
    this.#setText(appId, key, JSON.stringify(value ?? null));
  }

  getState(appId: string): CommonState {
    const store = this.#storeOf(appId);
    store.state ??= { value: this.get(appId, APP_STATE_KEY), revision: randomUUID(), history: [] };
    return store.state;
  }

  /** JSON of what leads from an earlier revision to the present one. */
  getChanges(appId: string, since: string): Buffer {
    const state = this.getState(appId);
    const { value, revision, history } = state;
    const write = (changes: Change[]) => Buffer.from(JSON.stringify({ revision, changes }));
    if (since === revision) return write([]);
    const first = history.findIndex((one) => one.revision === since);
    if (first >= 0) return write(history.slice(first).map(({ change }) => change));
    state.whole ??= write([{ to: value }]);
    return state.whole;
  }

  /** Returns the new revision. */
  changeState(appId: string, change: Change): string {
    const old = this.getState(appId);
    const value = applyChange(old.value, change);
    const text = JSON.stringify(value);
    if (Buffer.byteLength(text) > MAX_MESSAGE_BYTES) {
      throw new ShareCallError('QUOTA_EXCEEDED', 'the state of this app is full');
    }
    const { length } = JSON.stringify(change);
    const history = [...old.history, { revision: old.revision, change, length }];
    // Beyond the length of the state, it takes less to load that.
    const isTooLong = () => history.reduce((sum, one) => sum + one.length, 0) > text.length;
    while (history.length > MAX_HISTORY || isTooLong()) history.shift();
    this.#setText(appId, APP_STATE_KEY, text);
    const revision = randomUUID();
    this.#storeOf(appId).state = { value, revision, history };
    return revision;
  }

  #setText(appId: string, key: string, text: string): void {
    const isSaved =
      this.#save(appId, key, text) || (this.#makeRoom(appId) && this.#save(appId, key, text));
    if (isSaved) return;
    const message = 'the storage that the visitors of this app share is full';
    throw new ShareCallError('QUOTA_EXCEEDED', message);
  }

  /** False if the storage is full. */
  #save(appId: string, key: string, text: string): boolean {
    const store = this.#storeOf(appId);
    if (key !== APP_STATE_KEY && !store.hasRoomForVisitors()) return false;
    try {
      store.set.run(key, text, Date.now());
      return true;
    } catch (error) {
      if ((error as { errcode?: number }).errcode !== SQLITE_FULL) throw error;
      return false;
    }
  }

  /** Removes the keys of closed browser tabs, which nobody can reach any more. */
  #makeRoom(appId: string): boolean {
    const store = this.#storeOf(appId);
    // It reads the whole file, and visitors can go on trying.
    if (performance.now() < store.makesRoomAt) return false;
    store.makesRoomAt = performance.now() + MAKE_ROOM_INTERVAL_MS;
    return store.removeOld.run(Date.now() - TAB_LIFETIME_MS, APP_STATE_KEY).changes > 0;
  }

  remove(appId: string, key: string): void {
    this.#storeOf(appId).remove.run(key);
  }

  list(appId: string, prefix: string): string[] {
    const keys: string[] = [];
    let chars = 0;
    for (const row of this.#storeOf(appId).list.iterate({ prefix })) {
      const key = String(row.key);
      chars += key.length;
      if (chars > MAX_LISTED_CHARS) {
        throw new Error('too many keys to list at once; name a prefix');
      }
      keys.push(key);
    }
    return keys;
  }

  /** Lets go of the file, so that the app can be deleted. */
  close(appId: string): void {
    this.#stores.get(appId)?.database.close();
    this.#stores.delete(appId);
  }

  #storeOf(appId: string) {
    const store = this.#stores.get(appId) ?? openAppStore(appId, this.#maxBytes);
    this.#stores.set(appId, store);
    return store;
  }
}

/** Rows are written in batches: a commit for each would cost more than the call that it records. */
export class ShareAudit {
  readonly #database = openShareDatabase(
    getAppsRoot(),
    'share-audit.db',
    `CREATE TABLE IF NOT EXISTS share_audit (
       id INTEGER PRIMARY KEY AUTOINCREMENT, ts INTEGER NOT NULL, app_id TEXT NOT NULL,
       shortcode TEXT NOT NULL, session_id TEXT NOT NULL, method TEXT NOT NULL, key TEXT,
       status TEXT NOT NULL, error TEXT, visitor_ip_hint TEXT);
     CREATE INDEX IF NOT EXISTS idx_audit_ts ON share_audit (ts);
     CREATE INDEX IF NOT EXISTS idx_audit_app_shortcode ON share_audit (app_id, shortcode);`,
  );
  readonly #insert = this.#database.prepare(
    `INSERT INTO share_audit VALUES (NULL, :ts, :app_id, :shortcode, :session_id, :method, :key,
       :status, :error, :visitor_ip_hint)`,
  );
  readonly #dropExcess = this.#database.prepare(
    'DELETE FROM share_audit WHERE id <= (SELECT max(id) FROM share_audit) - ?',
  );
  readonly #maxRows: number;
  readonly #pruneTimer = setInterval(() => this.#prune(), PRUNE_INTERVAL_MS).unref();
  #unwritten: AuditRow[] = [];
  #flushTimer: NodeJS.Timeout | undefined;

  constructor({ maxRows = MAX_AUDIT_ROWS } = {}) {
    this.#maxRows = maxRows;
    this.#prune();
  }

  /** Never throws. */
  append(row: AuditRow): void {
    if (this.#unwritten.push(row) >= AUDIT_BATCH_ROWS) this.#flush();
    else this.#flushTimer ??= setTimeout(() => this.#flush(), AUDIT_FLUSH_MS).unref();
  }

  recent(shortcode: string, limit: number): AuditRowRead[] {
    this.#flush();
    return this.#database
      .prepare('SELECT * FROM share_audit WHERE shortcode = ? ORDER BY ts DESC, id DESC LIMIT ?')
      .all(shortcode, limit)
      .map((row) => ({ ...row, status: row.status === 'ok' ? 'ok' : 'error' }) as AuditRowRead);
  }

  dispose(): void {
    clearInterval(this.#pruneTimer);
    this.#flush();
    this.#database.close();
  }

  #flush(): void {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const rows = this.#unwritten.splice(0);
    this.#write(() => {
      for (const row of rows) this.#insert.run({ ...row });
      this.#dropExcess.run(this.#maxRows);
    });
  }

  #prune(): void {
    const cutoff = Date.now() - AUDIT_RETENTION_MS;
    this.#write(() => this.#database.prepare('DELETE FROM share_audit WHERE ts < ?').run(cutoff));
  }

  #write(work: () => void): void {
    const database = this.#database;
    try {
      database.exec('BEGIN');
      work();
      database.exec('COMMIT');
    } catch (error) {
      console.warn('[share-storage] the audit trail was not written:', messageOf(error));
      if (database.isOpen && database.isTransaction) database.exec('ROLLBACK');
    }
  }
}
