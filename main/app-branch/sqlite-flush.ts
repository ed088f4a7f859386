// Checkpoints the write-ahead logs of an app copy's databases before the copy is moved.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';

interface CheckpointResult {
  walFramesCheckpointed: number;
  walFramesReset: number;
}

type PreflushOutcome =
  { ok: true; framesCheckpointed: number; framesReset: number } | { ok: false; error: string };

interface PreflushReport {
  dbPath: string;
  outcome: PreflushOutcome;
}

class DependencyMissingError extends Error {
  override name = 'DependencyMissingError';
  readonly code = 'DEPENDENCY_MISSING';
}

const SKIP_DIRS: readonly string[] = ['.trash', 'node_modules', '.git'];
const maxDepth = 3;
const busyWaitMs = 5_000;
const busyPauseMs = 50;

/** Checkpoints every database of a copy, one after another; a failure is only reported. */
export async function preflushAppSqlite(folder: string): Promise<PreflushReport[]> {
  const reports: PreflushReport[] = [];
  for (const dbPath of await findAppSqliteFiles(folder)) {
    reports.push({ dbPath, outcome: await preflush(dbPath) });
  }
  return reports;
}

async function preflush(dbPath: string): Promise<PreflushOutcome> {
  try {
    const result = await checkpointSqliteWal(dbPath);
    return {
      ok: true,
      framesCheckpointed: result.walFramesCheckpointed,
      framesReset: result.walFramesReset,
    };
  } catch (error) {
    const prefix = error instanceof DependencyMissingError ? `${error.code}: ` : '';
    return { ok: false, error: prefix + (error as Error).message };
  }
}

/** The `.sqlite` files of a copy, down to three folders deep. */
export async function findAppSqliteFiles(folder: string, depth = 0): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found: string[] = [];
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isFile() && entry.name.endsWith('.sqlite')) found.push(path);
    if (entry.isDirectory() && depth < maxDepth && !SKIP_DIRS.includes(entry.name)) {
      found.push(...(await findAppSqliteFiles(path, depth + 1)));
    }
  }
  return found;
}

/**
 * Checkpoints and truncates the write-ahead log. Waits up to 5 s for other connections, then
 * accepts a partial checkpoint.
 */
export async function checkpointSqliteWal(dbPath: string): Promise<CheckpointResult> {
  const database = await openExisting(dbPath);
  try {
    const deadline = performance.now() + busyWaitMs;
    for (;;) {
      const row = runCheckpoint(database, performance.now() < deadline);
      // Wait asynchronously: SQLite's busy timeout would block the whole process.
      if (row) return row;
      await sleep(busyPauseMs);
    }
  } finally {
    try {
      database.close();
    } catch (error) {
      console.warn(
        `[app-branch/sqlite-flush] db.close() failed at ${dbPath}: ${(error as Error).message}`,
      );
    }
  }
}

/** The result, or undefined when others use the database and `mayWait` allows another try. */
function runCheckpoint(database: DatabaseSync, mayWait: boolean): CheckpointResult | undefined {
  try {
    const row = database.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get();
    if (row?.busy === 1 && mayWait) return undefined;
    // SQLite reports -1 for a database without a write-ahead log.
    return {
      walFramesCheckpointed: Math.max(0, Number(row?.checkpointed ?? 0)),
      walFramesReset: Math.max(0, Number(row?.log ?? 0)),
    };
  } catch (error) {
    const isBusy = (error as { errcode?: number }).errcode === 5;
    if (isBusy && mayWait) return undefined;
    throw error;
  }
}

async function openExisting(dbPath: string): Promise<DatabaseSync> {
  const sqlite = await import('node:sqlite').catch((error: Error) => {
    throw new DependencyMissingError(`The SQLite library is unavailable: ${error.message}`);
  });
  const url = pathToFileURL(dbPath);
  url.searchParams.set('mode', 'rw');
  return new sqlite.DatabaseSync(url, { timeout: 0 });
}
