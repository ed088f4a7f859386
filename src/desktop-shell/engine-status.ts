import type { KivoAgentBridgeState } from '../bridge/bridge-store.ts';
import type { Translations } from '../texts/translations.ts';

type EngineState = Pick<
  KivoAgentBridgeState,
  | 'configured'
  | 'engineStatus'
  | 'connectionState'
  | 'errorMessage'
  | 'sending'
  | 'cancelling'
  | 'runPhase'
>;

interface StatusMeta {
  dot: 'waiting' | 'error' | 'running' | 'done';
  label: string;
  sublabel: string;
}

/** How the agent is, in two short lines. */
export function statusMeta(state: EngineState, model: string, t: Translations): StatusMeta {
  const { engineStatus, connectionState, errorMessage, runPhase } = state;
  if (!state.configured) {
    return { dot: 'waiting', label: t.engineUnconfigured, sublabel: t.engineConfigure };
  }
  if (engineStatus === 'starting' || connectionState === 'reconnecting') {
    return { dot: 'waiting', label: t.engineConnecting, sublabel: t.engineStarting };
  }
  if (engineStatus === 'error' || connectionState === 'offline') {
    return { dot: 'error', label: t.engineOffline, sublabel: errorMessage || t.engineCheck };
  }
  if (state.sending || state.cancelling || runPhase) {
    const sublabel = runPhase?.replace('-', ' ') ?? t.engineInProgress;
    return { dot: 'running', label: t.engineWorking, sublabel };
  }
  return { dot: 'done', label: t.engineOnline, sublabel: model };
}
