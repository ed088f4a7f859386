// What each event of a run does to the transcript, the progress and the host.
import type { AuthoringPlan } from '../../../contracts/authoring/plan.ts';
import type { RunEvent, RunEventPayloads } from '../../../contracts/authoring/run-events.ts';
import { type ProgressAction, reduce } from '../../runtime/progress-reducer.ts';
import {
  closePlanCard,
  findWaitingPlanId,
  updatePlanMessage,
  updatePlanStreamMessage,
} from '../cards/plans.ts';
import { postToHost } from '../host/channel.ts';
import { upsertNotice } from '../items.ts';
import { settleMessages } from '../owed-messages.ts';
import { markRefusedMessage } from '../refused-messages.ts';
import { getState, type Run, setState, transcript } from '../state.ts';
import { getLocale, t } from '../texts/catalog.ts';
import { addCliText, addResultText, finishCliToolUse, upsertCliToolUse } from './cli-events.ts';
import type { RunEnd } from './end-run.ts';
import { formatRunErrorMessage } from './error-texts.ts';
import { describeModelStatus } from './wait-notice.ts';

/** The waiting plan was deleted, or decided by another client. */
const planGoneReasons = ['plan_not_found', 'approved_plan_immutable'];
const stopReasons = ['user-abort', 'interrupted'];

/** Returns how the run ended, if this event ends it. */
export function applyRunEvent(run: Run, { event, data }: RunEvent): RunEnd | undefined {
  run.lastEventAt = Date.now();
  if (event === 'cli_text' || event === 'cli_tool_use' || event === 'message') {
    delete run.modelNotice;
  }
  switch (event) {
    case 'cli_session':
      run.isOrchestrator = data.model === 'orchestrator';
      break;
    case 'cli_text':
      addCliText(run, data.text ?? '', data.isStep);
      break;
    case 'cli_tool_use':
      upsertCliToolUse(run, data);
      break;
    case 'cli_tool_result':
      finishCliToolUse(run, data);
      break;
    case 'cli_done':
      run.isOrchestrator = true;
      addResultText(run, data.resultText);
      if (data.isContentRefused) markRefusedMessage();
      return endOfCliRun(data);
    case 'message':
      run.isOrchestrator = false;
      transcript.ingest(data);
      break;
    case 'live_input_consumed': {
      const { followUps } = getState();
      settleMessages(followUps.find(({ id }) => id === data.clientInputId)?.messages);
      setState({ followUps: followUps.filter(({ id }) => id !== data.clientInputId) });
      break;
    }
    case 'app_preview_ready':
      run.hasAnnouncedPreview = true;
      postToHost({ type: 'app_preview_ready', appId: data.appId, entry: data.entry });
      break;
    case 'app_branch_event':
      if (data.type !== 'create_branch_promote_completed') break;
      postToHost({ type: data.type, appId: data.appId ?? run.appId, runId: run.id });
      break;
    case 'progress_event':
      advance(run, data.runId, { type: 'progress_event', event: data });
      break;
    case 'delivery_event': {
      const known = { ...run.progress.ledgerSnapshot?.gates, [data.gate]: { state: data.state } };
      // No status: a failed gate can still be repaired.
      const snapshot = { runId: run.id, gates: data.gates ?? known };
      advance(run, data.runId, { type: 'ledger_snapshot', snapshot });
      break;
    }
    case 'health_event':
      run.modelNotice = describeModelStatus(data) ?? run.modelNotice;
      if (data.kind !== 'recoverable_context_overflow') break;
      upsertNotice(`run-compacting-${run.id}`, t('chat.compacting'));
      break;
    case 'plan_event':
      if (data.type === 'draft_stream') {
        updatePlanStreamMessage(run.id, String(data.text || data.delta || ''));
      } else if (data.plan?.planId && ['draft', 'revision'].includes(data.type)) {
        updatePlanMessage(data.plan as AuthoringPlan);
      }
      break;
    case 'plan_waiting':
      return { kind: 'plan', planId: data.planId ?? undefined };
    case 'done':
      if (!data.ok) return { kind: 'failed', message: t('chat.failed') };
      return { kind: data.chatOnly || data.planOnly ? 'unchanged' : 'delivered' };
    case 'error':
      if (data.recoverable) break;
      if (planGoneReasons.includes(data.reason ?? '')) closePlanCard(findWaitingPlanId() ?? '');
      return { kind: 'failed', message: formatRunErrorMessage(data) };
    case 'aborted':
      if (stopReasons.includes(data.reason)) return { kind: 'stopped' };
      return { kind: 'failed', message: t('chat.serverLost') };
    case 'recoverable':
      // The server's own notice exists only in Chinese.
      return {
        kind: 'failed',
        message: (getLocale() === 'zh' && data.message) || t('chat.serverLost'),
      };
  }
  return undefined;
}

function endOfCliRun({ outcome, isError, resultText }: RunEventPayloads['cli_done']): RunEnd {
  if (outcome === 'stopped') return { kind: 'stopped' };
  if (!isError) return { kind: outcome === 'delivered' ? 'delivered' : 'unchanged' };
  const notice = t('chat.runFailed');
  return { kind: 'failed', message: resultText || notice, notice };
}

/** Ends nothing: after its last gate, a run still tests the app, and may repair or fail it. */
function advance(run: Run, runId: string, action: ProgressAction): void {
  if (runId !== run.id) return;
  run.progress = reduce(run.progress, action);
}
