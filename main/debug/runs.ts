// Debug runs: one folder of evidence each, under ~/.kivostrell/app-data/runs.
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { RUN_ID_RE, type RunSummary } from '../../contracts/debug/refs.ts';
import { getDotFolder } from '../core/paths.ts';
import { RefStore } from './ref-store.ts';

const DEFAULT_PRUNE_AGE_MS = 7 * 24 * 3_600_000;

const stores = new Map<string, RefStore>();

export const isRunId = (value: unknown): value is string =>
  typeof value === 'string' && RUN_ID_RE.test(value);
export const newRunId = () => `run-${randomUUID()}`;
export const hasRun = (runId: string) => stores.has(runId) || existsSync(safeRunDir(runId));

export function createRun(): { runId: string } {
  const runId = newRunId();
  getOrCreateRunStore(runId);
  return { runId };
}

export const getOrCreateRunStore = (runId: string): RefStore => {
  const store = stores.get(runId) ?? new RefStore(safeRunDir(runId));
  stores.set(runId, store);
  return store;
};

/** Also opens a run that was closed, or made before a restart. */
export const getRunStore = (runId: string) =>
  hasRun(runId) ? getOrCreateRunStore(runId) : undefined;

/** The run's files stay. */
export const disposeRunStore = (runId: string) => void stores.delete(runId);

export const baselineFilePath = (runId: string) => join(safeRunDir(runId), 'baseline.json');

export function resetBaseline(runId: string): boolean {
  const existed = existsSync(baselineFilePath(runId));
  rmSync(baselineFilePath(runId), { force: true });
  return existed;
}

export function listRuns(): RunSummary[] {
  if (!existsSync(getRunsDir())) return [];
  const folders = readdirSync(getRunsDir(), { withFileTypes: true });
  return folders
    .filter((entry) => entry.isDirectory() && isRunId(entry.name))
    .map(({ name }) => summarize(name));
}

/** Returns the ids of the deleted runs. */
export function pruneExpiredRuns(olderThanMs = DEFAULT_PRUNE_AGE_MS): string[] {
  const expired = listRuns().filter(({ lastModified }) => lastModified < Date.now() - olderThanMs);
  for (const { runId } of expired) {
    disposeRunStore(runId);
    rmSync(safeRunDir(runId), { recursive: true, force: true });
  }
  return expired.map(({ runId }) => runId);
}

function summarize(runId: string): RunSummary {
  const folder = safeRunDir(runId);
  const files = readdirSync(folder).map((name) => statSync(join(folder, name)));
  const times = (files.length > 0 ? files : [statSync(folder)]).map(({ mtimeMs }) => mtimeMs);
  return {
    runId,
    bytes: files.reduce((sum, { size }) => sum + size, 0),
    lastModified: Math.floor(Math.max(...times)),
    baseline: existsSync(baselineFilePath(runId)),
  };
}

const getRunsDir = () => join(getDotFolder(), 'app-data', 'runs');

function safeRunDir(runId: string): string {
  if (!isRunId(runId)) throw new Error(`Invalid runId: "${runId}"`);
  return join(getRunsDir(), runId);
}
