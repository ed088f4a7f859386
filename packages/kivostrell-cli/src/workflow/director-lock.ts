// One run at a time works on an app, across all processes.
import {
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { CliError } from '../cli-error.ts';
import type { WorkflowRun } from './run.ts';

interface Holder {
  runId: string;
  pid: number;
}

export async function withDirectorLock<T>(run: WorkflowRun, work: () => Promise<T>): Promise<T> {
  const path = join(run.paths.folder, 'director.lock');
  mkdirSync(run.paths.folder, { recursive: true });
  // An agent may call the tool in the middle of its own run; the outer call keeps the lock.
  if (!acquire(path, run)) return work();
  const release = () => rmSync(path, { force: true });
  process.once('exit', release);
  // By default these signals end the process without its exit handlers.
  process.once('SIGINT', () => process.exit(130));
  process.once('SIGTERM', () => process.exit(143));
  try {
    return await work();
  } finally {
    process.off('exit', release);
    release();
  }
}

/** Returns false if the same run holds the lock already. */
function acquire(path: string, { appId, runId }: WorkflowRun): boolean {
  // Linking a finished file means that nobody reads a half-written lock.
  const claim = `${path}.${process.pid}`;
  writeFileSync(claim, JSON.stringify({ runId, pid: process.pid } satisfies Holder));
  try {
    while (!tryLink(claim, path)) {
      const holder = readLiveHolder(path);
      if (holder?.runId === runId) return false;
      if (holder) {
        throw new CliError(
          'E_LOCKED',
          `app ${appId} already has a running director session: ${holder.runId} (process ${holder.pid}). Wait for it to finish, or stop it.`,
        );
      }
      removeStale(path, `${claim}.stale`);
    }
    return true;
  } finally {
    rmSync(claim, { force: true });
  }
}

/** Another process may have replaced the stale lock meanwhile; its lock is put back. */
function removeStale(path: string, aside: string): void {
  try {
    renameSync(path, aside);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return;
    throw error;
  }
  if (readLiveHolder(aside)) tryLink(aside, path);
  rmSync(aside);
}

function tryLink(existing: string, path: string): boolean {
  try {
    linkSync(existing, path);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

function readLiveHolder(path: string): Holder | undefined {
  try {
    const holder: Holder = JSON.parse(readFileSync(path, 'utf8'));
    // After a restart of the system, the holder's id can belong to any process.
    const isFromThisBoot = statSync(path).mtimeMs >= Date.now() - uptime() * 1000;
    return isFromThisBoot && holder.pid > 0 && isProcessAlive(holder.pid) ? holder : undefined;
  } catch {
    return undefined;
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;
