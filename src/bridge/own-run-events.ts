// What an event changes for the run that this frame has dispatched.
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { handleKivoAgentAppReady } from './app-ready.ts';
import { useKivoAgentBridge } from './bridge-store.ts';
import { recoverBuild, showRetryGate } from './build-end.ts';
import { errorMarker } from './error-payload.ts';
import { extractToolDetail, type FoundMarker, findAppMarkers } from './event-text.ts';
import { offerResume } from './resume-offer.ts';
import {
  type CurrentRun,
  feedback,
  finishRun,
  isPaused,
  pauseForUser,
  sendAbort,
} from './run-dispatch.ts';
import { isBuildRun } from './run-types.ts';

/** The main process stops a run at the same number; this one holds when it doesn't. */
export const MAX_EVENTS = 60_000;

const { setState: set } = useKivoAgentBridge;

/** False when the event is dropped altogether. */
export function actOnEvent(run: CurrentRun, event: RoutedAgentEvent): boolean {
  if (run.heard > MAX_EVENTS) {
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
      set({ activeGateId: event.toolUseId, activeGateAgentId: run.agentId });
      break;
    case 'input_request': {
      const { inputId, title, description } = event;
      const { appId, agentId } = run;
      pauseForUser(appId);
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
  if (run.op === 'update' && run.source === 'chat') feedback.suppressOnce(run.appId);
  const isWaiting = event.waitingFor !== undefined || isPaused(run.appId);
  const lacksApp = isBuildRun(run) && !run.gotAppReadyMarker && !isWaiting;
  // The answer is drawn first, so that the next run's text can't land in it.
  queueMicrotask(() => {
    const goesOn = finishRun();
    // Whoever stops a run here doesn't wait for its end, so even an aborted one has broken off.
    const hasBrokenOff = event.reason !== 'completed' && event.resumable;
    if (hasBrokenOff && !goesOn) offerResume(run.appId, run.agentId);
    // The files of a run that broke off are as they were before it.
    if (lacksApp && event.reason === 'completed') void recoverBuild(run);
    if (lacksApp && event.reason === 'timeout' && !hasBrokenOff) showRetryGate(run, 'timeout');
  });
}

/** The markers that this piece of text completes. */
export function takeMarkers(run: CurrentRun, text: string): FoundMarker[] {
  const { markers, rest } = findAppMarkers(run.unfinishedMarker + text);
  run.unfinishedMarker = rest;
  return markers;
}

function actOnMarker(run: CurrentRun, { name, payload }: FoundMarker): void {
  if (name === 'KIVO_PAUSE') {
    pauseForUser(run.appId);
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
    recoveryHint: '建议拆分长任务或 /new 开启新会话',
    appId: run.appId,
  });
  useChatStore.getState().addMessage(run.agentId, { role: 'assistant', content });
  sendAbort();
}

const countedTokens = new Map<string, number>();

/** A smaller total than before means a fresh count. */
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
