import type { DatabaseSync, SQLInputValue } from 'node:sqlite';
import { openDatabase } from '@kivostrell/node-kit/open-database';

const schema = `
CREATE TABLE IF NOT EXISTS publishers (
  publisher_id TEXT PRIMARY KEY, username TEXT NOT NULL UNIQUE COLLATE NOCASE,
  display_name TEXT NOT NULL, email TEXT UNIQUE, phone TEXT UNIQUE, email_changed_at INTEGER);
CREATE TABLE IF NOT EXISTS tokens (
  token_hash TEXT PRIMARY KEY, publisher_id TEXT NOT NULL, expires_at INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS families (
  family_id TEXT PRIMARY KEY, dna_id TEXT NOT NULL UNIQUE, created_by TEXT NOT NULL,
  root_variant_id TEXT NOT NULL, details TEXT NOT NULL, is_listed INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS variants (
  variant_id TEXT PRIMARY KEY, family_id TEXT NOT NULL, dna_variant_id TEXT,
  author_id TEXT NOT NULL, created_at TEXT NOT NULL, parent_variant_id TEXT,
  forked_from_release_id TEXT, current_release_id TEXT);
CREATE INDEX IF NOT EXISTS variants_of_family ON variants (family_id);
CREATE TABLE IF NOT EXISTS releases (
  release_id TEXT PRIMARY KEY, variant_id TEXT NOT NULL, version TEXT NOT NULL,
  created_at TEXT NOT NULL, changelog TEXT NOT NULL, artifact_sha256 TEXT NOT NULL,
  artifact_size INTEGER NOT NULL, manifest_app_id TEXT NOT NULL, capabilities TEXT NOT NULL,
  is_pinned INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS releases_of_variant ON releases (variant_id);
CREATE INDEX IF NOT EXISTS releases_of_artifact ON releases (artifact_sha256);
CREATE TABLE IF NOT EXISTS images (
  release_id TEXT PRIMARY KEY, content_type TEXT NOT NULL, bytes BLOB NOT NULL);
CREATE TABLE IF NOT EXISTS drafts (
  release_id TEXT PRIMARY KEY, publisher_id TEXT NOT NULL, artifact_sha256 TEXT NOT NULL,
  upload_key TEXT NOT NULL UNIQUE, expires_at INTEGER NOT NULL, request TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS event_counts (
  day TEXT, event_type TEXT, count INTEGER NOT NULL, PRIMARY KEY (day, event_type));`;

export class Database {
  readonly #db: DatabaseSync;

  constructor(path: string) {
    this.#db = openDatabase(path, schema, { timeout: 5000 });
  }

  get<Row>(sql: string, ...params: SQLInputValue[]): Row | undefined {
    return this.#db.prepare(sql).get(...params) as Row | undefined;
  }

  all<Row>(sql: string, ...params: SQLInputValue[]): Row[] {
    return this.#db.prepare(sql).all(...params) as Row[];
  }

  run(sql: string, ...params: SQLInputValue[]): void {
    this.#db.prepare(sql).run(...params);
  }

  /** The table and the row's keys come from our code, never from a request. */
  insert(table: string, row: Record<string, SQLInputValue>): void {
    const columns = Object.keys(row);
    const slots = columns.map(() => '?');
    this.run(`INSERT INTO ${table} (${columns}) VALUES (${slots})`, ...Object.values(row));
  }

  transaction<T>(work: () => T): T {
    this.#db.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.#db.exec('COMMIT');
      return result;
    } catch (error) {
      this.#db.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    this.#db.close();
  }
}
