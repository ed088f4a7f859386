// Which state of the installed app a run works from, so that it never overwrites newer work.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import type { WorkflowRun } from './run.ts';

/** Outside the workspace, where neither an agent nor a Git reset can change it. */
const pathOf = ({ paths }: WorkflowRun, runId: string) => join(paths.folder, `${runId}.baseline`);

/** The content hash that the run saw at its edit prepare or its last delivery. */
export const readBaseline = (run: WorkflowRun, runId = run.runId) =>
  readFile(pathOf(run, runId), 'utf8').catch(() => undefined);

export const writeBaseline = (run: WorkflowRun, contentHash: string | null) =>
  atomicWrite(pathOf(run, run.runId), contentHash ?? '');
