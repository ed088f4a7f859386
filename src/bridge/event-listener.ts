// Turns what the engine says into messages, cards and state. Every frame of the window hears every
// event: all of them draw it, but only the one that dispatched the run acts on it.
import type { UiEngineState, UiEngineStatus } from '../../contracts/engine/status.ts';
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { type KivoAgentBridgeState, useKivoAgentBridge } from './bridge-store.ts';
import { drawEvent } from './draw-event.ts';
import { actOnEvent, takeMarkers } from './own-run-events.ts';
import { armRunWatchdog, armSilenceNotice, getCurrentRun, isAbandoned } from './run-dispatch.ts';
import { statusAfter } from './run-status.ts';

const { setState: set, getState: get } = useKivoAgentBridge;

/** What a state tells of the way to the model; the others tell nothing of it. */
const connections: Partial<Record<UiEngineState, KivoAgentBridgeState['connectionState']>> = {
  ready: 'connected',
  'auth-failed': 'offline',
  'provider-unreachable': 'offline',
  'unknown-error': 'degraded',
};

let isListening = false;
/** The last one that spoke in each chat. */
const foreignRuns = new Map<string, string | null>();

/** Once, for as long as the page lives. */
export function initListener(): void {
  const api = desktopAPI();
  if (isListening || !api?.onKivoAgentEvent) return;
  isListening = true;
  closeQuestionsWithTheirApp();
  api.onKivoAgentEvent(handleEngineEvent);
  api.kivoagentOnStatusChanged?.(mirrorEngineStatus);
}

function handleEngineEvent(event: RoutedAgentEvent): void {
  armRunWatchdog();
  const run = getCurrentRun();
  if (run !== null && event.runId === run.runId) {
    // A page that joins its run again hears all of it, beside what is being said meanwhile.
    if (event.seq <= run.heard || (run.heard === 0 && event.seq > 1)) return;
    run.heard = event.seq;
    if (event.type !== 'phase') armSilenceNotice();
    set((state) => statusAfter(state, event, useUIStore.getState().locale));
    if (event.seq <= run.shown) {
      if (event.type === 'delta') takeMarkers(run, event.text);
      return;
    }
    if (!actOnEvent(run, event)) return;
  }
  if (isAbandoned(event.runId)) {
    if (event.type === 'run_cancel_requested') set({ cancelling: true });
    if (event.type === 'run_ended') set({ cancelling: false });
    return;
  }
  const agentId = event.routeAgentId || run?.agentId;
  if (agentId && event.runId !== run?.runId) beginForeignTurn(agentId, event.runId);
  drawEvent(event, agentId);
}

/** A run of another page has its own answer here, too. */
function beginForeignTurn(agentId: string, runId: string | null): void {
  if (foreignRuns.get(agentId) === runId) return;
  foreignRuns.set(agentId, runId);
  useChatStore.getState().markNewTurn(agentId);
}

export function mirrorEngineStatus(status: UiEngineStatus): void {
  if (typeof status?.state !== 'string') return;
  const isLost = status.state === 'no-engine' && get().engineStatus === 'running';
  const connectionState = isLost ? 'offline' : connections[status.state];
  set({
    ...(connectionState && { connectionState }),
    engineUiState: status.state,
    engineLastStartError: status.lastStartError ?? null,
    // The next message starts it again.
    ...(isLost && { engineStatus: 'idle' }),
  });
}

/** A question of one app must not stay answerable over another app's pane. */
function closeQuestionsWithTheirApp(): void {
  useUIStore.subscribe(({ selectedKivoId: next }, { selectedKivoId: previous }) => {
    const { activeGateId, pendingInputRequest } = get();
    if (!previous || next === previous || !(activeGateId || pendingInputRequest)) return;
    console.log(
      `[KivoAgent] leaving app ${previous} (→ ${next ?? 'none'}): clearing activeGateId=${activeGateId} pendingInput=${Boolean(pendingInputRequest)}`,
    );
    set({ activeGateId: null, activeGateAgentId: null, pendingInputRequest: null });
  });
}
