// Reads a run's events until the run ends, across lost connections. Neither function rejects.
import { type RunEvent, SERVER_RESTARTED_REASON } from '../../../contracts/authoring/run-events.ts';
import type { PlannedRunRequest } from '../../../contracts/authoring/run-request.ts';
import type { RunStateReply } from '../../../contracts/authoring/server-routes.ts';
import { cardsOf, replaceItem, upsertNotice } from '../items.ts';
import { fetchRunState, RequestRefused, reopenRunStream, startRunStream } from '../server-api.ts';
import { markChanged, type Run } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { correctStopNotice, type RunEnd, reconnectNoticeId } from './end-run.ts';
import { formatClientErrorMessage, formatRunErrorMessage } from './error-texts.ts';
import { hasDelivered } from './ledger.ts';
import { applyRunEvent } from './run-events.ts';

const maxFailures = 60;
const stopped: RunEnd = { kind: 'stopped' };

/** Neither field is set if the stream closed early. */
interface Reading {
  end?: RunEnd;
  error?: unknown;
}

export async function followNewRun(run: Run, request: PlannedRunRequest): Promise<RunEnd> {
  const start = await read(run, startRunStream(run, request));
  const refusal = start.error instanceof RequestRefused ? start.error : undefined;
  // Only the events route can tell whether a refused run exists all the same.
  let { end, error } = refusal ? await read(run, reopenRunStream(run)) : start;
  for (let failures = 0; !end; ) {
    failures = error ? failures + 1 : 0;
    const isUnknownRun = error instanceof RequestRefused && error.status === 404;
    if (isUnknownRun || failures > maxFailures) {
      return { kind: 'failed', message: formatClientErrorMessage(refusal ?? error) };
    }
    const breakdown = error ? breakdownOf(await fetchRunState(run)) : undefined;
    if (breakdown) return breakdown;
    if (run.controller.signal.aborted) return stopped;
    if (error) upsertNotice(reconnectNoticeId(run), t('chat.reconnecting'), 'warning');
    await new Promise((resolve) => setTimeout(resolve, Math.min(1000 + 500 * failures, 5000)));
    ({ end, error } = await read(run, reopenRunStream(run)));
  }
  return end;
}

/** Reads the stream once: a resumed run that breaks again is not retried. */
export async function followResumedRun(run: Run): Promise<RunEnd> {
  const delivered = (): RunEnd => {
    run.isOrchestrator = false;
    return { kind: 'delivered' };
  };
  const before = await fetchRunState(run);
  const hasDoneCard = cardsOf('done').some(({ runId }) => runId === run.id);
  if (hasDelivered(before) || hasDoneCard) return delivered();
  if (before?.authoringRun?.status === 'stuck') return { kind: 'stuck' };

  const { end, error } = await read(run, reopenRunStream(run));
  if (end) return end;
  console.info('[iframe] resume stream unavailable', run.id, error);
  const after = await fetchRunState(run);
  return hasDelivered(after) ? delivered() : (breakdownOf(after) ?? { kind: 'unreachable' });
}

/**
 * Waits for the server's own end of a run that the user has stopped: by then, the app may have been
 * installed already.
 */
export async function followStoppedRun(run: Run): Promise<void> {
  try {
    const events = await reopenRunStream({ ...run, controller: new AbortController() });
    for await (const { event, data } of events) {
      if (event === 'cli_done' && data.installedAppId) correctStopNotice(run, data.resultText);
    }
  } catch (error) {
    // The stop has overtaken the start of the run, or the server has gone.
    console.info('[iframe] result of the stopped run unavailable', run.id, error);
  }
}

async function read(run: Run, open: Promise<AsyncIterable<RunEvent>>): Promise<Reading> {
  const { signal } = run.controller;
  try {
    const events = await open;
    replaceItem(reconnectNoticeId(run));
    for await (const event of events) {
      if (signal.aborted) break;
      run.lastEvent = event;
      if (event.data.sseSeq <= run.lastSeq) continue;
      const end = applyRunEvent(run, event);
      markChanged();
      if (end) return { end };
      run.lastSeq = event.data.sseSeq ?? run.lastSeq;
    }
    if (signal.aborted) return { end: stopped };
    // A planned run closes its stream after a recoverable error, which an earlier read may have had.
    const last = run.lastEvent;
    if (last?.event !== 'error') return {};
    return { end: { kind: 'failed', message: formatRunErrorMessage(last.data) } };
  } catch (error) {
    return signal.aborted ? { end: stopped } : { error };
  }
}

function breakdownOf(state: RunStateReply | undefined): RunEnd | undefined {
  const { status, recoverableReason } = state?.authoringRun ?? {};
  if (status === 'stuck') return { kind: 'stuck' };
  const isLost = status === 'failed_recoverable' && recoverableReason === SERVER_RESTARTED_REASON;
  return isLost ? { kind: 'failed', message: t('chat.serverLost') } : undefined;
}
