// Which state of the installed app a run works from, so that it never overwrites newer work.
import { hash } from 'node:crypto';
import { readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { hashFiles } from './file-hashes.ts';
import type { WorkflowRun } from './run.ts';

interface Baseline {
  /** Of the installed copy, at the run's edit prepare or its last delivery. */
  contentHash: string;
  /** Of the workspace at that moment. Runs of older versions have none. */
  filesHash: string | undefined;
  writtenAtMs: number;
}

/** Outside the workspace, where neither an agent nor a Git reset can change it. */
const pathOf = ({ paths }: WorkflowRun, runId: string) => join(paths.folder, `${runId}.baseline`);

export async function readBaseline(run: WorkflowRun, runId = run.runId) {
  const text = await readFile(pathOf(run, runId), 'utf8').catch(() => undefined);
  if (text === undefined) return undefined;
  const [contentHash = '', filesHash] = text.split('\n');
  const { mtimeMs } = await stat(pathOf(run, runId));
  return { contentHash, filesHash, writtenAtMs: mtimeMs } satisfies Baseline;
}

export const writeBaseline = (
  run: WorkflowRun,
  contentHash: string | null,
  filesHash = hashWorkspace(run),
) => atomicWrite(pathOf(run, run.runId), `${contentHash ?? ''}\n${filesHash}`);

/** For an app that has been deleted since: its next delivery creates it. */
export const removeBaseline = (run: WorkflowRun) => rm(pathOf(run, run.runId), { force: true });

/** Whether the workspace holds changes that were never delivered. */
export const hasUnfinishedWork = (run: WorkflowRun, { filesHash }: Baseline): boolean =>
  filesHash !== undefined && filesHash !== hashWorkspace(run);

export const hashWorkspace = ({ dir }: WorkflowRun) =>
  hash('sha256', JSON.stringify([...hashFiles(dir)].sort()));
