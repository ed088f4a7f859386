// The course of a create or edit run, from an unprepared workspace to its result.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { reportsChangedApp } from '../../contracts/authoring/commands.ts';
import type { RunOutcome } from '../../contracts/authoring/run-request.ts';
import { JOURNEYS_FILE } from '../../contracts/journeys/journeys.ts';
import { acceptFindings } from '../../contracts/self-test/accepted-findings.ts';
import { listChangedJourneys } from '../../contracts/self-test/changed-journeys.ts';
import { writeStagingRunMeta } from '../delivery/install.ts';
import { promoteCreatedBranchToMain, sealAuthoringRunState } from '../delivery/promotion.ts';
import { extractSourceReferenceHints } from '../prompts/source-references.ts';
import { buildReapplyGoal } from '../prompts/unfinished-work.ts';
import { prepareWorkspace, type UnfinishedWork } from '../workspace/prepare.ts';
import { deliverAndRepair } from './repair-loop.ts';
import { runAgent } from './run-agent.ts';
import type { OrchestratorRun } from './run-state.ts';
import { writeApp } from './write-app.ts';

export interface RunEnd {
  outcome: RunOutcome;
  isError: boolean;
  /** For the user. */
  text: string;
  /** What was wrong with the model. The conversation has it already. */
  cause?: string | undefined;
  /** The whole failure, for the diagnostic report and for who wants to read it. */
  detail?: string;
}

/** Rejects when the run is aborted. */
export async function performRun(run: OrchestratorRun): Promise<RunEnd> {
  const { server, appId, prompt, references, signal, t } = run;
  signal.throwIfAborted();
  writeStagingRunMeta(run, run.supersedesAppId);
  const workspace = await prepareWorkspace(server, {
    ...run,
    existingApp: server.installedApps.getInstalledAppReference(appId) !== null,
    sourceRefs: extractSourceReferenceHints(prompt, references),
  });
  signal.throwIfAborted();
  if (!workspace.ok) return failed(t('run.notPrepared', { reason: workspace.error }));

  const isEdit = workspace.existingApp;
  noteUnfinishedWork(run, workspace.unfinishedWork);
  run.journeysBefore = readJourneys(run);
  const written = await writeApp(run, isEdit);
  switch (written.outcome) {
    case 'failed':
      return { ...failed(t('run.agentFailed'), written.error), cause: written.cause };
    case 'asked':
      return { outcome: 'asked', isError: false, text: written.report };
    case 'answered':
    case 'unchanged':
      if (!isEdit) return { outcome: 'unchanged', isError: true, text: t('run.notCreated') };
      // An earlier run can have installed a new app without promoting it.
      if (server.installedApps.isUnfinished(appId)) return deliver(run, isEdit);
      return { outcome: 'unchanged', isError: false, text: t('run.notEdited') };
    case 'changed':
      return deliver(run, isEdit);
  }
}

async function deliver(run: OrchestratorRun, isEdit: boolean): Promise<RunEnd> {
  const { t } = run;
  let attempt = await deliverAndRepair(run);
  if (reportsChangedApp(attempt.failure ?? '') && (await reapplyWork(run))) {
    attempt = await deliverAndRepair(run);
  }
  const { isInstalled, misses, hasPassedAll } = attempt;
  const failure = attempt.failure ?? (misses.join('\n') || undefined);
  if (reportsChangedApp(failure ?? '')) return failed(t('run.appChanged'), failure);
  if (failure) {
    if (isInstalled) return unverified(t('run.testFailed'), failure);
    // No edit of the app would help, so the user must know the reason.
    // Notes can stand before the error.
    const reason = /^Error \[\w+\]: (.+)/m.exec(failure)?.[1] ?? failure.trim().split('\n', 1)[0];
    const text = attempt.isFinal ? t('run.notInstallable', { reason }) : t('run.installFailed');
    return failed(text, failure);
  }
  const promotion = await promoteCreatedBranchToMain(run);
  if (!promotion.ok) {
    return unverified(t('run.promotionFailed', { reason: promotion.error }));
  }
  const container = join(run.server.config.appDataRoot, run.installedAppId);
  await acceptFindings(container, attempt.open, run.asked);
  await sealAuthoringRunState(run.installedAppId, run.runId, isEdit ? 'update' : 'create');
  const changed = listChangedJourneys(run.journeysBefore, readJourneys(run));
  if (changed.length > 0) run.say(t('run.journeysChanged', { goals: changed.join('; ') }));
  const { state } = promotion;
  const isProven = hasPassedAll || state === 'restored';
  const text = t(isProven ? `run.${state}` : `run.${state}Unproven`);
  return { outcome: 'delivered', isError: false, text };
}

const readJourneys = ({ cwd }: OrchestratorRun): string | undefined =>
  existsSync(join(cwd, JOURNEYS_FILE)) ? readFileSync(join(cwd, JOURNEYS_FILE), 'utf8') : undefined;

function noteUnfinishedWork(run: OrchestratorRun, work: UnfinishedWork | undefined): void {
  run.unfinishedWork = work;
  if (work) run.say(run.t(work.action === 'kept' ? 'run.workKept' : 'run.workReplaced'));
}

/** Somebody changed the app during the run. Has the agent make its change in the new version. */
async function reapplyWork(run: OrchestratorRun): Promise<boolean> {
  run.say(run.t('run.reapplying'));
  const workspace = await prepareWorkspace(run.server, { ...run, existingApp: true });
  run.signal.throwIfAborted();
  if (!workspace.ok || workspace.unfinishedWork?.action !== 'replaced') return false;
  const { dir } = workspace.unfinishedWork;
  const goal = buildReapplyGoal(run.prompt, dir, run.locale);
  const references = [...run.references, { path: dir, type: 'directory' as const, size: null }];
  const applied = await runAgent({ ...run, references }, { mode: 'edit', kind: 'fix', goal });
  if (!applied.ok) return false;
  const { outcome } = applied.result;
  return outcome === 'changed' || (run.hasInstalled === true && outcome !== 'asked');
}

export function failed(text: string, detail = text): RunEnd {
  return { outcome: 'failed', isError: true, text, detail };
}

function unverified(text: string, detail = text): RunEnd {
  return { outcome: 'unverified', isError: true, text, detail };
}
