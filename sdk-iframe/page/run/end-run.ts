// The end of a run: what the transcript says, and the one end message that the host gets.
import type { SdkIframeMessage } from '../../../contracts/authoring/page-messages.ts';
import { inferDoneCardPayload } from '../cards/done-payload.ts';
import { foldEarlierCards, holdDoneCards } from '../cards/lifecycle.ts';
import { removePlanStreamMessage } from '../cards/plans.ts';
import { postToHost } from '../host/channel.ts';
import { cardsOf, replaceItem, upsertNotice } from '../items.ts';
import { queueNoticeId } from '../owed-messages.ts';
import { saveNow } from '../persistence/save.ts';
import { getState, markChanged, type Run, setState, transcript } from '../state.ts';
import { t } from '../texts/catalog.ts';
import { closeOpenText } from './cli-events.ts';
import { cutShortNoticeId } from './cut-short.ts';

export type RunEnd =
  | { kind: 'delivered' }
  /** The agent only answered, or asked a question. */
  | { kind: 'unchanged' }
  | { kind: 'plan'; planId?: string }
  | { kind: 'stopped' }
  /** `notice` replaces `message` in the transcript. */
  | { kind: 'failed'; message: string; notice?: string }
  | { kind: 'stuck' }
  /** A resumed run could not be followed; it may still be working. */
  | { kind: 'unreachable' };

const doneDelayMs = 1200;
/** Longer than the host's own limit, for a host that reports neither success nor timeout. */
const hostSilenceMs = 35_000;
const retryPromptWindow = 10;

const hostTimeoutNoticeId = (runId: string) => `run-host-ready-timeout-${runId}`;
export const reconnectNoticeId = (run: Run) => `run-reconnect-${run.id}`;

let closingTimer: ReturnType<typeof setTimeout> | undefined;
/** The closing run's app is on screen, and only the delay before `done` is left. */
let isReleased = false;

export function endRun(run: Run, end: RunEnd): void {
  run.controller.abort();
  setState(({ endedRunIds }) => ({ run: null, endedRunIds: [...endedRunIds, run.id] }));
  replaceItem(queueNoticeId(run));
  replaceItem(reconnectNoticeId(run));
  removePlanStreamMessage(run.id);
  settleOpenWork(workStatusOf(end));
  holdDoneCards(run);
  if (end.kind === 'delivered') {
    awaitHost(run);
  } else {
    const message = showEnd(run.id, end);
    report(message);
    if (run.isDirect && message.type !== 'chat_done') {
      postToHost({ type: 'chat_done', runId: run.id });
    }
  }
}

/** Returns the message for the host. */
function showEnd(runId: string, end: Exclude<RunEnd, { kind: 'delivered' }>): SdkIframeMessage {
  // Fixed, because a resume gets the end event again.
  const noticeId = cutShortNoticeId(runId);
  switch (end.kind) {
    case 'unchanged':
      return { type: 'chat_done', runId };
    case 'plan':
      return { type: 'plan_waiting', runId, planId: end.planId };
    case 'stopped':
      upsertNotice(noticeId, t('chat.stopped'));
      return { type: 'aborted', runId };
    case 'failed':
      upsertNotice(noticeId, end.notice ?? end.message, 'error', end.message);
      return { type: 'error', runId, message: end.message };
    case 'stuck':
      showStuckCard(runId);
      return { type: 'error', runId, message: t('cards.stuck') };
    case 'unreachable':
      upsertNotice(noticeId, t('chat.resumeFailed'), 'warning');
      return { type: 'chat_done', runId };
  }
}

/** Tells in the same place what a stopped run has left, unless the conversation was cleared. */
export function correctStopNotice({ id: runId }: Run, text: string): void {
  const id = cutShortNoticeId(runId);
  replaceItem(id, { type: 'system', id, text, severity: 'info', defaultVisible: true });
}

/** Leaves nothing in the transcript that looks like work in progress. */
export function settleOpenWork(status: 'success' | 'error' | 'canceled'): void {
  closeOpenText();
  transcript.finishOpenWork(status);
  for (const { payload } of cardsOf('ask')) delete payload.autoContinueIn;
  markChanged();
}

/** The host's word on whether the app is on screen. Before the run's end it is only remembered. */
export function noteHostSignal(signal: 'ready' | 'timeout', runId?: string): void {
  // The app has appeared after all.
  if (signal === 'ready' && runId) replaceItem(hostTimeoutNoticeId(runId));
  const { run: activeRun, closingRun } = getState();
  const run = activeRun ?? closingRun;
  if (!run || (runId && runId !== run.id)) return;
  if (run.hostSignal !== 'ready') run.hostSignal = signal;
  if (run === closingRun && !isReleased) release(run);
}

/** Reports the delivered run at once, without waiting any longer for the host. */
export function closeDeliveredRun(): void {
  const { closingRun: run } = getState();
  if (!run) return;
  clearTimeout(closingTimer);
  setState({ closingRun: null });
  report({ type: 'done', runId: run.id });
}

function awaitHost(run: Run): void {
  isReleased = false;
  setState({ closingRun: run });
  // The host's signal for a resumed run may have gone to the page before this one.
  const needsSignal = getState().isEmbedded && (run.hasAnnouncedPreview || !run.isResumed);
  if (run.hostSignal || !needsSignal) release(run);
  else closingTimer = setTimeout(noteHostSignal, hostSilenceMs, 'timeout');
}

function release(run: Run): void {
  isReleased = true;
  if (run.hostSignal === 'timeout') {
    upsertNotice(hostTimeoutNoticeId(run.id), t('chat.hostTimedOut'));
  }
  foldEarlierCards();
  if (!run.isOrchestrator) {
    const payload = { ...run.heldDoneCard, ...inferDoneCardPayload() };
    transcript.addCard('done', payload, { source: 'client_fallback', runId: run.id });
  }
  markChanged();
  clearTimeout(closingTimer);
  closingTimer = setTimeout(closeDeliveredRun, doneDelayMs);
}

/** The snapshot comes first: it clears the host's resume point. */
function report(message: SdkIframeMessage): void {
  saveNow();
  postToHost(message);
}

function workStatusOf({ kind }: RunEnd) {
  if (kind === 'stopped' || kind === 'unreachable') return 'canceled';
  return kind === 'failed' || kind === 'stuck' ? 'error' : 'success';
}

function showStuckCard(runId: string): void {
  const cardKey = `stuck-${runId}`;
  if (cardsOf('stuck').some((card) => card.cardKey === cardKey)) return;
  const request = transcript
    .getMessages()
    .slice(-retryPromptWindow)
    .filter((item) => item.type === 'user_message')
    .findLast(({ text }) => text.trim());
  const payload = { text: t('cards.stuck'), retryPrompt: request?.text.trim() ?? t('cards.retry') };
  transcript.addCard('stuck', payload, { source: 'client_decision', cardKey, runId });
}
