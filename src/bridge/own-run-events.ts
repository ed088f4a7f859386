// Side effects of the events of the run that this frame dispatched.
import { MAX_EVENTS } from '../../contracts/engine/limits.ts';
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import { handleKivoAgentAppReady } from './app-ready.ts';
import { recoverBuild, showRetryGate } from './build-end.ts';
import { errorMarker } from './error-payload.ts';
import { extractToolDetail, type FoundMarker, findAppMarkers } from './event-text.ts';
import { openConfirmation } from './questions.ts';
import { offerResume } from './resume-offer.ts';
import { runs } from './run-dispatch.ts';
import { type CurrentRun, isBuildRun } from './run-types.ts';

const { setState: set } = useKivoAgentBridge;

/** Returns false when the event must not be rendered. */
export function actOnEvent(run: CurrentRun, event: RoutedAgentEvent): boolean {
  // The first event past the limit is the main process's own stop notice; the card replaces it.
  if (run.lastSeq > MAX_EVENTS) {
    stopFlood(run);
    return false;
  }
  switch (event.type) {
    case 'delta':
      for (const marker of takeMarkers(run, event.text)) actOnMarker(run, marker);
      break;
    case 'tool_start':
      if (isBuildRun(run)) {
        const detail = extractToolDetail(event.input);
        useBuildProgress.getState().addToolActivity('kivoagent', event.name, detail);
      }
      break;
    case 'usage_update':
      trackTokenUsageDelta(run.runId, event.totalTokens, { appId: run.appId, op: run.op });
      break;
    case 'confirm_request':
      openConfirmation(event.toolUseId, run.agentId);
      break;
    case 'input_request': {
      const { inputId, title, description } = event;
      const { appId, agentId } = run;
      runs.pauseForUser(appId);
      set({ pendingInputRequest: { inputId, title, description, appId, agentId } });
      if (isBuildRun(run)) useBuildProgress.getState().setAwaitingInput('kivoagent');
      break;
    }
    case 'run_ended':
      endRun(run, event);
      break;
  }
  return true;
}

function endRun(run: CurrentRun, event: Extract<RoutedAgentEvent, { type: 'run_ended' }>): void {
  if (run.op === 'update' && run.source === 'chat') runs.feedback.suppressOnce(run.appId);
  const isWaiting = event.waitingFor !== undefined || runs.isPaused(run.appId);
  const lacksApp = isBuildRun(run) && !run.gotAppReadyMarker && !isWaiting;
  // Deferred until the answer is rendered, so that the next run's text can't land in it.
  queueMicrotask(() => {
    const hasNextRun = runs.finish();
    // A run that the user stopped never gets here, so an aborted run counts as interrupted too.
    const wasInterrupted = event.reason !== 'completed' && event.resumable;
    if (wasInterrupted && !hasNextRun) offerResume(run.appId, run.agentId);
    // An interrupted run's file changes were rolled back, so there is no app to recover.
    if (lacksApp && event.reason === 'completed') void recoverBuild(run);
    if (lacksApp && event.reason === 'timeout' && !wasInterrupted) showRetryGate(run, 'timeout');
  });
}

/** Returns the markers that this chunk of text completes. */
export function takeMarkers(run: CurrentRun, text: string): FoundMarker[] {
  const { markers, rest } = findAppMarkers(run.unfinishedMarker + text);
  run.unfinishedMarker = rest;
  return markers;
}

function actOnMarker(run: CurrentRun, { name, payload }: FoundMarker): void {
  if (name === 'KIVO_PAUSE') {
    runs.pauseForUser(run.appId);
    useBuildProgress.getState().setPaused('kivoagent');
    return;
  }
  run.gotAppReadyMarker = true;
  const data = parseRecord(payload);
  const appId = typeof data.appId === 'string' && data.appId ? data.appId : run.appId;
  void handleKivoAgentAppReady(appId, run.op, data, run.agentId);
}

function stopFlood(run: CurrentRun): void {
  console.warn('[KivoAgent] Event safety valve triggered — too many events');
  const content = errorMarker({
    error: `Event stream exceeded ${MAX_EVENTS} events — auto-aborted to prevent runaway`,
    code: 'safety_valve_exceeded',
    recoverable: true,
    recoveryHint: t('bridge.floodHint'),
    appId: run.appId,
  });
  useChatStore.getState().addMessage(run.agentId, { role: 'assistant', content });
  runs.abort();
}

const countedTokens = new Map<string, number>();

/** A total below the previous one means that the count was reset. */
export function trackTokenUsageDelta(scope: string, totalTokens: number, meta: object): void {
  if (!Number.isFinite(totalTokens) || totalTokens <= 0) return;
  const before = countedTokens.get(scope) ?? 0;
  countedTokens.set(scope, totalTokens);
  const tokensUsed = totalTokens > before ? totalTokens - before : totalTokens;
  if (totalTokens === before) return;
  desktopAPI()
    ?.trackEvent?.('token_usage', { ...meta, tokensUsed, totalTokens })
    .catch(() => {});
}

function parseRecord(payload: string): Record<string, unknown> {
  try {
    const data: unknown = JSON.parse(payload);
    return data && typeof data === 'object' ? (data as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}
