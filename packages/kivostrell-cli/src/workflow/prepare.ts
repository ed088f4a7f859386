import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { atomicWrite, renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';
import type { AuthoringOp, PrepareResult } from '../../../../contracts/authoring/commands.ts';
import {
  WORKSPACE_FILES,
  WORKSPACE_SCHEMA,
  type WorkspaceLockRecord,
} from '../../../../contracts/authoring/workspace.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { checkFitsIntoPackage } from '../../../../contracts/package/zip/pack.ts';
import { CliError } from '../cli-error.ts';
import { NO_DESKTOP_CODE, notInstalled } from '../desktop.ts';
import { hasUnfinishedWork, readBaseline, removeBaseline, writeBaseline } from './baseline.ts';
import { describeContext, describeSource } from './context-files.ts';
import { holdSameApp } from './file-hashes.ts';
import type { WorkflowRun } from './run.ts';
import {
  copyInstalledApp,
  repairManifest,
  toJsonFile,
  writeStartingFiles,
} from './starting-files.ts';

/** Each change adds one, so this is also how far back the user can ask for how something was. */
const KEPT_REPLACEMENTS = 6;

/** The caller holds the director lock. */
export async function prepareWorkspace(
  run: WorkflowRun,
  op: AuthoringOp,
  sourceRefs: string[],
  keepsUnfinishedWork = false,
): Promise<PrepareResult> {
  const { appId, dir, runId } = run;
  run.emitStage('prepare', 'started');
  try {
    mkdirSync(dir, { recursive: true });
    if (!run.readLock() && listVisible(dir).length > 0) {
      throw new CliError('E_WORKSPACE', `workspace is not empty: ${dir}. Choose an empty folder.`);
    }
    await (op === 'create' ? prepareCreate(run) : prepareEdit(run, keepsUnfinishedWork));
    await writeRecord(run, WORKSPACE_FILES.context, describeContext(run, op));
    if (sourceRefs.length > 0) {
      const references = sourceRefs.map(describeSource);
      await writeRecord(run, WORKSPACE_FILES.sourceDiscovery, { references });
    }
  } catch (error) {
    run.emitStage('prepare', 'failed', messageOf(error));
    throw error;
  }
  await run.enter('Prepared');
  run.emitStage('prepare', 'completed');
  run.emit({ type: 'next_action', op, action: 'author' });
  return { appId, op, dir, runId };
}

async function prepareCreate(run: WorkflowRun): Promise<void> {
  const app = await run.findApp().catch((error: CliError) => {
    // Writing a new app needs no desktop; the delivery finds a conflict too.
    if (error.code !== NO_DESKTOP_CODE) throw error;
  });
  if (app?.installed) {
    const advice = 'Use `kivoapp edit prepare` to change it, or choose another id.';
    throw new CliError('E_CONFLICT', `appId already installed: ${app.appId}. ${advice}`);
  }
  if (app) await removeBaseline(run);
  await writeLock(run, 'create');
  repairManifest(run.dir, run.installId);
  writeStartingFiles(run.dir, run.installId);
}

async function prepareEdit(run: WorkflowRun, keepsUnfinishedWork: boolean): Promise<void> {
  const { appId, editDir, contentHash } = await run.findApp();
  if (!editDir) throw notInstalled(appId);
  checkSize(editDir);
  const lastRunId = run.readLock()?.runId;
  const last = lastRunId ? await readBaseline(run, lastRunId) : undefined;
  // Otherwise somebody else has changed the app since, and what is here could not be delivered.
  const isCurrent = last?.contentHash === (contentHash ?? '');
  const isUnfinished = last !== undefined && hasUnfinishedWork(run, last);
  await writeLock(run, 'update');
  if (isCurrent && lastRunId === run.runId) return;
  if (isCurrent && isUnfinished && keepsUnfinishedWork) {
    await writeBaseline(run, contentHash, last.filesHash);
    const work = { kind: 'unfinished_work', action: 'kept', installedDir: editDir };
    return run.emit({ type: 'audit', ...work });
  }
  const replacedDir = setFilesAside(run);
  copyInstalledApp(editDir, run.dir, appId);
  // Last, so that a copy that broke off is repeated.
  await writeBaseline(run, contentHash);
  // A delivery that is stopped can still be installed, and nothing is undone then.
  if (!isUnfinished || (replacedDir && holdSameApp(replacedDir, run.dir))) return;
  run.emit({ type: 'audit', kind: 'unfinished_work', action: 'replaced', replacedDir });
}

/** Before an agent works on what could not be delivered. */
function checkSize(editDir: string): void {
  try {
    checkFitsIntoPackage(editDir);
  } catch (error) {
    throw new CliError('E_VALIDATION', `this app can't be edited here: ${messageOf(error)}`);
  }
}

/** Returns their new folder. They may be somebody's only copy of undelivered work. */
function setFilesAside({ dir }: WorkflowRun): string | undefined {
  const names = listVisible(dir);
  if (names.length === 0) return undefined;
  const history = historyOf(dir);
  mkdirSync(history, { recursive: true });
  // The names are in order also after the computer's clock was set back.
  const newest = Math.max(0, ...listVisible(history).map((name) => Number.parseInt(name, 10) || 0));
  const target = mkdtempSync(join(history, `${Math.max(Date.now(), newest + 1)}-`));
  for (const name of names) renameWithRetrySync(join(dir, name), join(target, name));
  for (const old of listVisible(history).sort().slice(0, -KEPT_REPLACEMENTS)) {
    rmSync(join(history, old), { recursive: true, force: true });
  }
  return target;
}

/** Folders with the app as it was before its last changes, the newest first. */
export function listEarlierVersions(dir: string): string[] {
  const history = historyOf(dir);
  if (!existsSync(history)) return [];
  const folders = listVisible(history)
    .sort()
    .reverse()
    .map((name) => join(history, name));
  return folders
    .filter((folder, i) => !holdSameApp(folder, folders[i - 1] ?? dir))
    .map((folder) => relative(dir, folder));
}

const historyOf = (dir: string) => join(dir, WORKSPACE_FILES.toolFolder, 'replaced');

function writeLock(run: WorkflowRun, op: AuthoringOp): Promise<void> {
  const { appId, dir, runId, paths } = run;
  return writeRecord(run, WORKSPACE_FILES.lock, {
    schema: WORKSPACE_SCHEMA,
    appId,
    op,
    dir,
    createdAt: new Date().toISOString(),
    runId,
    sessionId: runId,
    eventsPath: paths.eventsPath,
    runStatePath: paths.runStatePath,
  } satisfies WorkspaceLockRecord);
}

const writeRecord = ({ dir }: WorkflowRun, name: string, record: object) =>
  atomicWrite(join(dir, name), toJsonFile(record));

const listVisible = (dir: string) => readdirSync(dir).filter((name) => !name.startsWith('.'));
