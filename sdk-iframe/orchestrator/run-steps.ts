// The course of a create or edit run, from an unprepared workspace to its result.
import type { RunOutcome } from '../../contracts/authoring/run-request.ts';
import { writeStagingRunMeta } from '../delivery/install.ts';
import { promoteCreatedBranchToMain, sealAuthoringRunState } from '../delivery/promotion.ts';
import { extractSourceReferenceHints } from '../prompts/source-references.ts';
import { prepareWorkspace } from '../workspace/prepare.ts';
import { summarizeInstallFailure } from './repair-goal.ts';
import { deliverAndRepair } from './repair-loop.ts';
import type { OrchestratorRun } from './run-state.ts';
import { writeApp } from './write-app.ts';

export interface RunEnd {
  outcome: RunOutcome;
  isError: boolean;
  /** For the user. */
  text: string;
  /** The whole failure, for the diagnostic report. */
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
  const written = await writeApp(run, isEdit);
  switch (written.outcome) {
    case 'failed':
      return failed(t('run.agentFailed'), written.error);
    case 'asked':
      return { outcome: 'asked', isError: false, text: written.report };
    case 'unchanged':
      if (!isEdit) return { outcome: 'unchanged', isError: true, text: t('run.notCreated') };
      // An earlier run can have installed a new app without promoting it.
      if (!server.installedApps.hasMainCopy(appId)) return deliver(run, isEdit);
      return { outcome: 'unchanged', isError: false, text: t('run.notEdited') };
    case 'changed':
      return deliver(run, isEdit);
  }
}

async function deliver(run: OrchestratorRun, isEdit: boolean): Promise<RunEnd> {
  const { t } = run;
  const { failure, isInstalled } = await deliverAndRepair(run);
  if (failure) {
    const reason = summarizeInstallFailure(failure, t);
    return isInstalled
      ? unverified(t('run.testFailed', { reason }), failure)
      : failed(t('run.installFailed', { reason }), failure);
  }
  const promotion = await promoteCreatedBranchToMain(run);
  if (!promotion.ok) {
    return unverified(t('run.promotionFailed', { reason: promotion.error }));
  }
  await sealAuthoringRunState(run.installedAppId, run.runId, isEdit ? 'update' : 'create');
  const text = t(promotion.isPromoted ? 'run.created' : 'run.edited');
  return { outcome: 'delivered', isError: false, text };
}

export function failed(text: string, detail = text): RunEnd {
  return { outcome: 'failed', isError: true, text, detail };
}

function unverified(text: string, detail = text): RunEnd {
  return { outcome: 'unverified', isError: true, text, detail };
}
