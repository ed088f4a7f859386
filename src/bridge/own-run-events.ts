// Side effects of the events of the run that this frame dispatched.
import { MAX_EVENTS } from '../../contracts/engine/limits.ts';
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { previewAgentFeedback } from '../feedback/agent-feedback.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { t } from '../store/translate.ts';
import { endBuild } from './build-end.ts';
import { errorMarker } from './error-payload.ts';
import type { FoundMarker } from './marker-reader.ts';
import { openConfirmation } from './questions.ts';
import { runs, sendAbort } from './run-dispatch.ts';
import type { CurrentRun } from './run-types.ts';

const { setState: set } = useKivoAgentBridge;

/** Returns false when the event must not be rendered. */
export function actOnEvent(run: CurrentRun, event: RoutedAgentEvent): boolean {
  // The first event past the limit is the main process's own stop notice; the card replaces it.
  if (run.lastSeq > MAX_EVENTS) {
    stopFlood(run);
    return false;
  }
  const markers = followBuild(run, event);
  for (const marker of markers) if (marker.name === 'KIVO_PROBE') void answerProbe(run, marker);
  if (markers.some(({ name }) => name === 'KIVO_PAUSE')) {
    runs.pauseForUser(run.appId);
    if (run.build.session) useBuildProgress.getState().setPaused('kivoagent');
  }
  switch (event.type) {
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
      if (run.build.session) useBuildProgress.getState().setAwaitingInput('kivoagent');
      break;
    }
    case 'run_ended':
      void endRun(run, event);
      break;
  }
  return true;
}

const endTexts = {
  merge: 'bridge.endedByMerge',
  discard: 'bridge.endedByDiscard',
  install: 'bridge.endedByInstall',
  delete: 'bridge.endedByDelete',
} as const;

async function endRun(
  run: CurrentRun,
  event: Extract<RoutedAgentEvent, { type: 'run_ended' }>,
): Promise<void> {
  if (run.op === 'update' && run.source === 'chat') {
    runs.feedback.suppressOnce(run.appId, run.agentId);
  }
  run.isEnding = true;
  run.timers.expectNoMore();
  // Wait until the answer is rendered, so that neither a card nor the next run's text lands in it.
  await Promise.resolve();
  // The run stays the current one meanwhile: a repair must start before the user's queued runs.
  await endBuild(run, event);
  if (run.platformReport) previewAgentFeedback(run.agentId, run.platformReport);
  if (runs.current !== run) return;
  if (event.endedBy) {
    const content = t(endTexts[event.endedBy]);
    useChatStore.getState().addMessage(run.agentId, { role: 'assistant', content });
  }
  // A run that the user stopped never gets here, so an aborted run counts as interrupted too, unless the user
  // has merged, replaced or deleted its app. A card has told of a repair, whose chat the user may not see.
  const isInterrupted = event.reason !== 'completed' && event.resumable && !event.endedBy;
  if (isInterrupted && run.source !== 'feedback') runs.finishInterrupted(run);
  else runs.finish();
}

/** Also for events that are replayed after a reload. Returns the markers that the event completes. */
export function followBuild(run: CurrentRun, event: RoutedAgentEvent): FoundMarker[] {
  run.build.takeEvent(event);
  if (event.type !== 'delta') return [];
  const markers = run.markers.take(event.text);
  for (const marker of markers) {
    if (marker.name === 'KIVO_PLATFORM_REPORT') run.platformReport = marker.payload;
    else run.build.takeMarker(marker);
  }
  return markers;
}

/** The report starts a run of its own. That run's markers are ignored, or the agent could loop. */
async function answerProbe(run: CurrentRun, marker: FoundMarker): Promise<void> {
  if (run.source === 'probe') return;
  const { handleProbeMarker } = await import('./probe-handler.ts');
  const mayProbe = (appId: string) => run.build.mayOperate(appId, marker);
  const report = await handleProbeMarker(`<!--${marker.name}:${marker.payload}-->`, mayProbe);
  if (!report || runs.isAbandoned(run.runId)) return;
  await runs.dispatch({ message: report, appId: run.appId, agentId: run.agentId, source: 'probe' });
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
  sendAbort();
}

const countedTokens = new Map<string, number>();

/** A total below the previous one means that the count was reset. */
function trackTokenUsageDelta(scope: string, totalTokens: number, meta: object): void {
  if (!Number.isFinite(totalTokens) || totalTokens <= 0) return;
  const before = countedTokens.get(scope) ?? 0;
  countedTokens.set(scope, totalTokens);
  const tokensUsed = totalTokens > before ? totalTokens - before : totalTokens;
  if (totalTokens === before) return;
  desktopAPI()
    ?.trackEvent?.('token_usage', { ...meta, tokensUsed, totalTokens })
    .catch(() => {});
}
