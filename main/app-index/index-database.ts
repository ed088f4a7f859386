// The durable record of installed packages and their tools; the shadow registry is its cache.
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { openDatabase } from '@kivostrell/node-kit/open-database';
import type { PackageTool } from '../../contracts/install/records.ts';
import type { ShadowRegistryEntry } from '../../contracts/ipc/apps-index.ts';
import { openOrReplace } from '../core/damaged-database.ts';
import { getUserDataDir } from '../core/paths.ts';

const schema = `
  PRAGMA journal_mode = WAL;
  PRAGMA foreign_keys = ON;
  CREATE TABLE IF NOT EXISTS schema_meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS apps (
    app_id TEXT PRIMARY KEY,
    app_version TEXT NOT NULL,
    name TEXT,
    description TEXT,
    runtime_version TEXT,
    registry_rev INTEGER NOT NULL DEFAULT 0,
    install_dir TEXT NOT NULL,
    installed_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS capabilities (
    app_id TEXT NOT NULL REFERENCES apps(app_id) ON DELETE CASCADE,
    tool_name TEXT NOT NULL,
    description TEXT,
    input_schema TEXT NOT NULL,
    version TEXT NOT NULL,
    PRIMARY KEY (app_id, tool_name)
  );
  INSERT OR IGNORE INTO schema_meta VALUES ('version', '1');`;

const upsertApp = `
  INSERT INTO apps VALUES (:app_id, :app_version, :name, :description, :runtime_version,
    :registry_rev, :install_dir, :now, :now)
  ON CONFLICT (app_id) DO UPDATE SET app_version = :app_version, name = :name,
    description = :description, runtime_version = :runtime_version, registry_rev = :registry_rev,
    install_dir = :install_dir, updated_at = :now`;

const selectApps = `
  SELECT app_id, app_version, coalesce(name, app_id) AS name,
    coalesce(description, '') AS description,
    coalesce(runtime_version, 'node@20') AS runtime_version, registry_rev, install_dir
  FROM apps`;

const selectTools = `
  SELECT tool_name, coalesce(description, '') AS description, input_schema, version
  FROM capabilities WHERE app_id = ? ORDER BY rowid`;

type AppRow = Omit<ShadowRegistryEntry, 'process_state' | 'tools'>;
type ToolRow = Omit<PackageTool, 'input_schema'> & { input_schema: string };

let connection: { path: string; database: DatabaseSync } | undefined;

/** Replaces the app's row and all its tools in one transaction. */
export function upsertAppIndex({ tools, process_state: _, ...app }: ShadowRegistryEntry): void {
  const database = open();
  database.exec('BEGIN IMMEDIATE');
  try {
    database.prepare(upsertApp).run({ ...app, now: new Date().toISOString() });
    database.prepare('DELETE FROM capabilities WHERE app_id = ?').run(app.app_id);
    const insertTool = database.prepare('INSERT INTO capabilities VALUES (?, ?, ?, ?, ?)');
    for (const { tool_name, description, input_schema, version } of tools) {
      insertTool.run(app.app_id, tool_name, description, JSON.stringify(input_schema), version);
    }
    database.exec('COMMIT');
  } catch (error) {
    // SQLite rolls back by itself on a full disk.
    if (database.isTransaction) database.exec('ROLLBACK');
    throw error;
  }
}

/** False if the app had no row. */
export function removeAppIndex(appId: string): boolean {
  return open().prepare('DELETE FROM apps WHERE app_id = ?').run(appId).changes > 0;
}

export function loadAllAppIndex(): ShadowRegistryEntry[] {
  const toolsOf = open().prepare(selectTools);
  return (open().prepare(selectApps).all() as AppRow[]).map((app) => ({
    ...app,
    process_state: 'not_spawned',
    tools: (toolsOf.all(app.app_id) as ToolRow[]).map((tool) => ({
      ...tool,
      input_schema: parseSchema(tool.input_schema),
    })),
  }));
}

export function listInstalledVersions(): { app_id: string; app_version: string }[] {
  const rows = open().prepare('SELECT app_id, app_version FROM apps').all() as AppRow[];
  return rows.map(({ app_id, app_version }) => ({ app_id, app_version }));
}

export function closeAppIndex(): void {
  connection?.database.close();
  connection = undefined;
}

function open(): DatabaseSync {
  const path = process.env.KIVOSTRELL_APPS_INDEX_DB || join(getUserDataDir(), 'apps-index.db');
  if (connection?.path === path) return connection.database;
  closeAppIndex();
  mkdirSync(dirname(path), { recursive: true });
  connection = { path, database: openOrReplace(path, () => openDatabase(path, schema)) };
  return connection.database;
}

function parseSchema(text: string): PackageTool['input_schema'] {
  try {
    const parsed = JSON.parse(text);
    return typeof parsed === 'object' && parsed !== null ? parsed : {};
  } catch {
    return {};
  }
}
