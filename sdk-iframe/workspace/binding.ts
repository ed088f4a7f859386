// Whether a workspace belongs to an app, so that one app's draft never leaks into another's run.
import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { WORKSPACE_FILES } from '../../contracts/authoring/workspace.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { toReverseDnsAppId } from '../../contracts/package/app-id.ts';
import { isRecord, isText } from '../../contracts/records.ts';

export interface WorkspaceRequest {
  cwd: string;
  appId: string;
  /** Whether the app is installed. */
  existingApp: boolean;
  runId?: string;
}

interface WorkspaceBindingState {
  lockExists: boolean;
  /** The lock alone says whose folder it is: a stopped agent can leave any manifest. */
  hasOwnLock: boolean;
  lockAppId: string | null;
  lockOp: string | null;
  lockRunId: string | null;
  lockDir: string | null;
  manifestAppId: string | null;
  /** Why the folder does not belong to the app. */
  mismatches: string[];
}

export function getWorkspaceBindingState(cwd: string, appId: string): WorkspaceBindingState {
  const lock = readJsonFileIfPresent(join(cwd, WORKSPACE_FILES.lock));
  const manifest = readJsonFileIfPresent(join(cwd, 'manifest.json'));
  const lockAppId = lock.text('appId');
  const manifestAppId = manifest.text('id');
  // A draft's files carry the id under which it is installed.
  const namesApp = (id: string | null) => id === appId || id === toReverseDnsAppId(appId);
  const mismatches = [
    lock.exists &&
      !namesApp(lockAppId) &&
      `workspace lock appId=${lockAppId ?? '<invalid>'} target=${appId}`,
    manifestAppId && !namesApp(manifestAppId) && `manifest id=${manifestAppId} target=${appId}`,
    manifest.error && `manifest parse failed: ${manifest.error}`,
    lock.error && `workspace lock parse failed: ${lock.error}`,
  ].filter(isText);
  return {
    lockExists: lock.exists,
    hasOwnLock: namesApp(lockAppId),
    lockAppId,
    lockOp: lock.text('op'),
    lockRunId: lock.text('runId'),
    lockDir: lock.text('dir'),
    manifestAppId,
    mismatches,
  };
}

/** Whether the folder is prepared for exactly this request. */
export function workspaceLockReadyForRequest(request: WorkspaceRequest): boolean {
  const { cwd, appId, existingApp, runId } = request;
  const { mismatches, lockOp, lockDir, lockRunId } = getWorkspaceBindingState(cwd, appId);
  return (
    mismatches.length === 0 &&
    lockOp === (existingApp ? 'update' : 'create') &&
    (!lockDir || resolve(cwd, lockDir) === resolve(cwd)) &&
    (!runId || !lockRunId || runId === lockRunId)
  );
}

export const isAutoSdkWorkspace = (draftsRoot: string, { cwd, appId }: WorkspaceRequest) =>
  resolve(cwd) === resolve(draftsRoot, appId);

export function shouldResetAutoSdkWorkspace(draftsRoot: string, request: WorkspaceRequest) {
  if (!isAutoSdkWorkspace(draftsRoot, request) || !hasWorkspaceContent(request.cwd)) return false;
  const state = getWorkspaceBindingState(request.cwd, request.appId);
  if (state.hasOwnLock) return false;
  if (state.mismatches.length > 0) return true;
  // An edit prepare adopts an unlocked folder that holds the app's own files.
  return !state.lockExists && !(request.existingApp && state.manifestAppId);
}

/** Uploads arrive before the workspace is prepared, and a plan may have read some. So they don't count. */
function hasWorkspaceContent(cwd: string): boolean {
  try {
    const { uploads, readOthers } = WORKSPACE_FILES;
    return readdirSync(cwd).some((name) => name !== uploads && name !== readOthers);
  } catch {
    return false;
  }
}

function readJsonFileIfPresent(path: string) {
  let value: unknown;
  let error: string | undefined;
  try {
    value = JSON.parse(readFileSync(path, 'utf8'));
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== 'ENOENT') error = messageOf(failure);
  }
  const text = (field: string) => (isRecord(value) && isText(value[field]) ? value[field] : null);
  return { exists: value !== undefined || error !== undefined, error, text };
}
