import type { KivoAgentBridgeState } from '../../store/bridge-store.ts';
import type { Translate } from '../../texts/catalog.ts';

type EngineState = Pick<
  KivoAgentBridgeState,
  | 'configured'
  | 'engineStatus'
  | 'connectionState'
  | 'errorMessage'
  | 'sending'
  | 'cancelling'
  | 'runPhase'
> & { hasQuestion: boolean };

interface StatusMeta {
  dot: 'waiting' | 'error' | 'running' | 'done';
  label: string;
  sublabel: string;
}

/** The agent's status as a dot and two short lines. */
export function statusMeta(state: EngineState, model: string, t: Translate): StatusMeta {
  const { engineStatus, connectionState, errorMessage, runPhase } = state;
  if (!state.configured) {
    return {
      dot: 'waiting',
      label: t('bridge.engineUnconfigured'),
      sublabel: t('bridge.engineConfigure'),
    };
  }
  if (engineStatus === 'starting' || connectionState === 'reconnecting') {
    return {
      dot: 'waiting',
      label: t('bridge.engineConnecting'),
      sublabel: t('bridge.engineStarting'),
    };
  }
  if (engineStatus === 'error' || connectionState === 'offline') {
    return {
      dot: 'error',
      label: t('bridge.engineOffline'),
      sublabel: errorMessage || t('bridge.engineCheck'),
    };
  }
  if (state.hasQuestion) {
    const sublabel = t('sessions.waitsForAnswer');
    return { dot: 'waiting', label: t('bridge.engineAsking'), sublabel };
  }
  if (state.sending || state.cancelling || runPhase) {
    // After the agent's own work, the apps that it has written are still being tested.
    const phase = runPhase === 'done' ? undefined : runPhase?.replace('-', ' ');
    const sublabel = phase ?? t('bridge.engineInProgress');
    return { dot: 'running', label: t('bridge.engineWorking'), sublabel };
  }
  return { dot: 'done', label: t('bridge.engineOnline'), sublabel: model };
}
