import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { atomicWrite, renameWithRetrySync } from '@kivostrell/node-kit/atomic-write';
import type { AuthoringOp, PrepareResult } from '../../../../contracts/authoring/commands.ts';
import {
  WORKSPACE_FILES,
  WORKSPACE_SCHEMA,
  type WorkspaceLockRecord,
} from '../../../../contracts/authoring/workspace.ts';
import type { ReplacedVersion } from '../../../../contracts/cli-bridge/messages.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import { checkFitsIntoPackage } from '../../../../contracts/package/zip/pack.ts';
import { CliError } from '../cli-error.ts';
import { NO_DESKTOP_CODE, notInstalled } from '../desktop.ts';
import { hasUnfinishedWork, readBaseline, removeBaseline, writeBaseline } from './baseline.ts';
import { describeContext, describeSource } from './context-files.ts';
import { describeApp, holdSameApp } from './file-hashes.ts';
import type { WorkflowRun } from './run.ts';
import {
  copyInstalledApp,
  repairManifest,
  toJsonFile,
  writeStartingFiles,
} from './starting-files.ts';

/** Each change adds one, so this is how far back the user can ask for how something was. The oldest one stays too. */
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
  const { appId, editDir, contentHash, replaced } = await run.findApp();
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
  // What is here was replaced by the first of the updates since the last run.
  const update = replaced.find(({ replacedAtMs }) => last && replacedAtMs > last.writtenAtMs);
  const replacedDir = setFilesAside(run, isCurrent ? undefined : update?.replacedAtMs);
  copyInstalledApp(editDir, run.dir, appId);
  if (!isCurrent) {
    keepReplacedVersions(run, replaced, appId);
    // The user may want back what this edit begins with, and no earlier run has held it here.
    setFilesAside(run);
    copyInstalledApp(editDir, run.dir, appId);
  }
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
function setFilesAside({ dir }: WorkflowRun, replacedAtMs = Date.now()): string | undefined {
  const names = listVisible(dir);
  if (names.length === 0) return undefined;
  const history = historyOf(dir);
  mkdirSync(history, { recursive: true });
  // The names are in order also after the computer's clock was set back.
  const newest = Math.max(0, ...listVisible(history).map((name) => Number.parseInt(name, 10) || 0));
  const target = mkdtempSync(join(history, `${Math.max(Math.round(replacedAtMs), newest) + 1}-`));
  for (const name of names) renameWithRetrySync(join(dir, name), join(target, name));
  removeOldReplacements(dir);
  return target;
}

/** Imports and updates replace versions that no workspace has held. What was set aside later stays before them. */
function keepReplacedVersions(
  { dir }: WorkflowRun,
  versions: ReplacedVersion[],
  appId: string,
): void {
  mkdirSync(historyOf(dir), { recursive: true });
  // Read each only once: an app can have hundreds of megabytes.
  const known = new Set([dir, ...listReplacements(dir)].map(describeApp));
  // Two places are for what the workspace held and for what the edit begins with.
  for (const version of versions.slice(2 - KEPT_REPLACEMENTS)) {
    const target = mkdtempSync(join(historyOf(dir), `${Math.round(version.replacedAtMs)}-`));
    copyInstalledApp(version.dir, target, appId);
    const app = describeApp(target);
    if (known.has(app)) rmSync(target, { recursive: true, force: true });
    known.add(app);
  }
  removeOldReplacements(dir);
}

/** The oldest one stays: people say “as it was at the beginning”. */
function removeOldReplacements(dir: string): void {
  for (const old of listReplacements(dir).slice(KEPT_REPLACEMENTS, -1)) {
    rmSync(old, { recursive: true, force: true });
  }
}

/** Folders with the app as it was before its last changes, the newest first. */
export function listEarlierVersions(dir: string): string[] {
  const folders = listReplacements(dir);
  return folders
    .filter((folder, i) => !holdSameApp(folder, folders[i - 1] ?? dir))
    .map((folder) => relative(dir, folder));
}

/** The newest first. */
function listReplacements(dir: string): string[] {
  const history = historyOf(dir);
  const names = existsSync(history) ? listVisible(history) : [];
  return names
    .sort()
    .reverse()
    .map((name) => join(history, name));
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
