// Turns engine events into messages, cards and state. Every frame of the window receives and renders
// every event, but only the frame that dispatched the run acts on it.
import type { RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import { desktopAPI } from '../desktop-api.ts';
import { mirrorEngineStatus, useKivoAgentBridge } from '../store/bridge-store.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import { actOnEvent, followBuild } from './own-run-events.ts';
import { renderEvent } from './render-event.ts';
import { runs } from './run-dispatch.ts';
import { statusAfter } from './run-status.ts';

const { setState: set } = useKivoAgentBridge;

/** For each chat, the latest run that another frame dispatched. */
const foreignRuns = new Map<string, string | null>();

export function initListener(): void {
  desktopAPI()?.onKivoAgentEvent?.(handleEngineEvent);
  desktopAPI()?.kivoagentOnStatusChanged?.(mirrorEngineStatus);
}

function handleEngineEvent(event: RoutedAgentEvent): void {
  const run = runs.current;
  if (run && !run.isEnding) run.timers.armRunWatchdog();
  if (run !== null && event.runId === run.runId) {
    // After a rejoin the replay is interleaved with live events: take each once, starting at the first.
    if (event.seq <= run.lastSeq || (run.lastSeq === 0 && event.seq > 1)) return;
    run.lastSeq = event.seq;
    if (event.type !== 'phase') run.timers.armSilenceNotice();
    set((state) => statusAfter(state, event));
    if (event.seq <= run.renderedSeq) {
      followBuild(run, event);
      return;
    }
    if (!actOnEvent(run, event)) return;
  }
  if (runs.isAbandoned(event.runId)) {
    if (event.type === 'run_cancel_requested') set({ cancelling: true });
    if (event.type === 'run_ended') set({ cancelling: false });
    return;
  }
  const agentId = event.routeAgentId || run?.agentId;
  if (agentId && event.runId !== run?.runId) beginForeignTurn(agentId, event.runId);
  renderEvent(event, agentId);
}

/** Gives each run of another frame its own bubble. */
function beginForeignTurn(agentId: string, runId: string | null): void {
  if (foreignRuns.get(agentId) === runId) return;
  foreignRuns.set(agentId, runId);
  useChatStore.getState().markNewTurn(agentId);
}
