// Node only. The files that tie an authoring workspace to its app and run.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import type { AuthoringOp } from './commands.ts';
import type { RunState } from './workflow-events.ts';

export const WORKSPACE_SCHEMA = 'kivostrell.workspace.v1';
export const RUN_STATE_SCHEMA = 'kivostrell.run-state.v1';

/** All start with a dot: such entries are never packed, and the built-in agent cannot write them. */
export const WORKSPACE_FILES = {
  lock: '.kivostrell-workspace.json',
  context: '.kivostrell-authoring-context.json',
  sourceDiscovery: '.kivostrell-source-discovery.json',
  uploads: '.uploads',
  /** Exists once the agent has read texts by others. */
  readOthers: '.kivostrell-read-others',
  /** Cloned sources, and the files that the last edit prepare replaced. */
  toolFolder: '.kivostrell',
} as const;

/** What the entry page of a new workspace says. */
export const PLACEHOLDER_PAGE_TEXT = 'This app has not been written yet.';

export interface WorkspaceLockRecord {
  schema: typeof WORKSPACE_SCHEMA;
  appId: string;
  op: AuthoringOp;
  dir: string;
  createdAt: string;
  runId: string;
  sessionId: string;
  /** Absolute, or relative to the workspace. */
  eventsPath: string;
  runStatePath: string;
}

export interface RunStateRecord {
  schema: typeof RUN_STATE_SCHEMA;
  appId: string;
  runId: string;
  sessionId: string;
  state: RunState;
  heartbeatAt: string;
  updatedAt: string;
}

/** Takes the installed id. The tool, the authoring server and the desktop share this folder. */
export function getRunPaths(appId: string, runId: string) {
  const folder = join(homedir(), '.kivostrell', 'events', appId);
  return {
    folder,
    eventsPath: join(folder, `${runId}.events.jsonl`),
    runStatePath: join(folder, 'run-state.json'),
  };
}

export function readWorkspaceLock(
  dir: unknown,
): (WorkspaceLockRecord & { lockPath: string }) | null {
  if (typeof dir !== 'string' || !dir) return null;
  const lockPath = join(dir, WORKSPACE_FILES.lock);
  const lock = readJsonObject<WorkspaceLockRecord>(lockPath);
  return lock?.schema === WORKSPACE_SCHEMA ? { ...lock, lockPath } : null;
}
