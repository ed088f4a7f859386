// Stores the results of scheduled jobs until their app is open.
import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { openEngineDatabase } from '../files/database.ts';
import type { PendingPushEntry, PushStore } from '../interface.ts';

const schema = `CREATE TABLE IF NOT EXISTS pending_pushes (id TEXT PRIMARY KEY, app_id TEXT NOT NULL,
  schedule_id TEXT NOT NULL, idempotency_key TEXT, payload_json TEXT NOT NULL, fired_at TEXT NOT NULL);`;

/** Open it once per process; every engine shares it. */
export const openPushStore = (path: string): PushStore => new SqlitePushStore(path);

class SqlitePushStore implements PushStore {
  readonly #database: DatabaseSync;

  constructor(path: string) {
    this.#database = openEngineDatabase(path, schema);
  }

  add(entry: Omit<PendingPushEntry, 'id'>): void {
    this.#database
      .prepare('INSERT INTO pending_pushes VALUES (?, ?, ?, ?, ?, ?)')
      .run(
        randomUUID(),
        entry.app_id,
        entry.schedule_id,
        entry.idempotency_key,
        entry.payload_json,
        entry.fired_at,
      );
  }

  getPendingPayloads(appId: string): PendingPushEntry[] {
    const rows = this.#database
      .prepare('SELECT * FROM pending_pushes WHERE app_id = ? ORDER BY fired_at, rowid')
      .all(appId);
    return rows.map((row) => ({ ...row }) as unknown as PendingPushEntry);
  }

  markDelivered(ids: string[]): number {
    const remove = this.#database.prepare('DELETE FROM pending_pushes WHERE id = ?');
    return ids.reduce((count, id) => count + Number(remove.run(id).changes), 0);
  }

  close(): void {
    this.#database.close();
  }
}
