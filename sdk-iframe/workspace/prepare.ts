// Gets a workspace ready for an agent: moves a stale one aside, then has `kivoapp` fill it.
import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';
import { type AuthoringOp, reportsInstalledApp } from '../../contracts/authoring/commands.ts';
import { parseEventJsonl } from '../../contracts/authoring/workflow-events.ts';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import type { Locale } from '../../contracts/texts/translator.ts';
import {
  describeLockTimeout,
  type LockRetryOptions,
  type LockRetryResult,
} from '../children/run-cli.ts';
import { commandOutputText } from '../children/run-command.ts';
import { KivoappAuthoringWorkflow } from '../cli-workflow/authoring-workflow.ts';
import type { ServerContext } from '../server/context.ts';
import {
  getWorkspaceBindingState,
  isAutoSdkWorkspace,
  shouldResetAutoSdkWorkspace,
  type WorkspaceRequest,
} from './binding.ts';

export type PrepareHost = Pick<ServerContext, 'config' | 'runStore' | 'sessions'>;

export interface PrepareObserver extends Pick<LockRetryOptions, 'onLockWait'> {
  onStart(isEdit: boolean): void;
  onResult(result: LockRetryResult): void;
  /** A create met an installed app, and is retried as an edit. */
  onConflict(): void;
}

interface PrepareRequest extends WorkspaceRequest {
  runId: string;
  sourceRefs?: readonly string[];
  signal?: AbortSignal | undefined;
  observer?: PrepareObserver;
  /** The language of the error. */
  locale?: Locale | undefined;
}

/**
 * What an edit has done with changes that an earlier run had left undelivered. It keeps them if they
 * are based on the installed version. `dir` has the version that is not in the workspace.
 */
export interface UnfinishedWork {
  action: 'kept' | 'replaced';
  dir: string;
}

type WorkspacePreflightResult =
  | {
      ok: true;
      prepared: true;
      existingApp: boolean;
      unfinishedWork: UnfinishedWork | undefined;
    }
  | { ok: true; prepared: false; reason: 'not_auto_workspace' | 'lock_matches' }
  | { ok: false; status: 409 | 500; error: string; lockTimedOut: boolean; lockWaitMs: number };

const queues = new Map<string, Promise<unknown>>();

/** Runs the tasks of one workspace one after the other: a reset must not meet a running prepare. */
export function inWorkspaceTurn<Result>(cwd: string, task: () => Promise<Result>): Promise<Result> {
  const result = (queues.get(cwd) ?? Promise.resolve()).then(task);
  const last: Promise<unknown> = result
    .catch(() => {})
    .then(() => queues.get(cwd) === last && queues.delete(cwd));
  queues.set(cwd, last);
  return result;
}

/** For a conversation that lives on between turns: a workspace that has its lock is left alone. */
export function ensureCliChatPreparedWorkspace(host: PrepareHost, request: PrepareRequest) {
  return inWorkspaceTurn(request.cwd, async (): Promise<WorkspacePreflightResult> => {
    if (!isAutoSdkWorkspace(host.config.draftsRoot, request)) {
      return { ok: true, prepared: false, reason: 'not_auto_workspace' };
    }
    const { lockExists, mismatches } = getWorkspaceBindingState(request.cwd, request.appId);
    if (lockExists && mismatches.length === 0) {
      return { ok: true, prepared: false, reason: 'lock_matches' };
    }
    return prepareWorkspace(host, request);
  });
}

/** An edit starts from the installed branch copy. Call it in the workspace's turn. */
export async function prepareWorkspace(
  host: PrepareHost,
  request: PrepareRequest,
): Promise<Exclude<WorkspacePreflightResult, { prepared: false }>> {
  if (shouldResetAutoSdkWorkspace(host.config.draftsRoot, request)) {
    resetAutoSdkWorkspace(host, request);
  }
  request.observer?.onStart(request.existingApp);
  const result = await runPrepare(host, request.existingApp ? 'update' : 'create', request);
  request.observer?.onResult(result);
  if (result.code === 0) {
    const { existingApp } = request;
    return { ok: true, prepared: true, existingApp, unfinishedWork: readUnfinishedWork(result) };
  }

  const output = commandOutputText(result);
  if (!request.existingApp && reportsInstalledApp(output)) {
    console.log(`[cli-chat] host preflight prepare conflict; retrying as edit ${idsOf(request)}`);
    request.observer?.onConflict();
    return prepareWorkspace(host, { ...request, existingApp: true });
  }
  const { lockTimedOut, lockWaitMs } = result;
  const error = lockTimedOut
    ? describeLockTimeout(result, request.locale)
    : (result.stderr.trim() || output).slice(0, 2000) || 'host preflight prepare failed';
  return { ok: false, status: lockTimedOut ? 409 : 500, error, lockTimedOut, lockWaitMs };
}

function readUnfinishedWork({ stdout }: LockRetryResult): UnfinishedWork | undefined {
  const event = parseEventJsonl(stdout).find(({ kind }) => kind === 'unfinished_work');
  if (event?.installedDir) return { action: 'kept', dir: event.installedDir };
  return event?.replacedDir ? { action: 'replaced', dir: event.replacedDir } : undefined;
}

function runPrepare({ config }: PrepareHost, op: AuthoringOp, request: PrepareRequest) {
  const { cwd, appId, runId, sourceRefs, signal } = request;
  const verb = op === 'update' ? 'edit' : 'create';
  const ids = idsOf(request);
  console.log(`[cli-chat] host preflight prepare: ${ids} op=${verb} prepare cwd=${cwd}`);
  return new KivoappAuthoringWorkflow(config).prepare({
    op,
    appId,
    dir: cwd,
    runId,
    sourceRefs,
    signal,
    onLockWait: (wait) => {
      console.log(
        `[cli-chat] host preflight prepare waiting for director lock ${ids} attempt=${wait.attempt} waitMs=${wait.waitMs}`,
      );
      request.observer?.onLockWait?.(wait);
    },
  });
}

/** Keeps the old folder in the history, and the uploads in the new one. Never throws. */
function resetAutoSdkWorkspace(
  { config, runStore, sessions }: PrepareHost,
  request: PrepareRequest,
) {
  const { cwd, appId, runId } = request;
  const history = join(config.draftsRoot, '.history', appId);
  const backup = join(history, `${runId}-${Date.now().toString(36)}`);
  const details = getWorkspaceBindingState(cwd, appId).mismatches.join('; ') || 'no lock';
  try {
    mkdirSync(history, { recursive: true });
    renameWithRetrySync(cwd, backup);
    mkdirSync(cwd);
    const uploads = join(backup, WORKSPACE_FILES.uploads);
    if (existsSync(uploads)) {
      cpSync(uploads, join(cwd, WORKSPACE_FILES.uploads), { recursive: true });
    }
    sessions.clearSdkSessionId(appId);
    runStore.clearSession('cli', appId);
    console.warn(
      `[chat] reset stale SDK workspace ${idsOf(request)} backup=${backup} details=${details}`,
    );
  } catch (error) {
    console.warn(`[chat] failed to reset SDK workspace ${idsOf(request)}: ${messageOf(error)}`);
  }
}

const idsOf = ({ appId, runId }: PrepareRequest) => `appId=${appId} runId=${runId}`;
