import { MAIN_CHAT_APP_ID } from '../../contracts/engine/vocabulary.ts';
import { useKivoAgentBridge } from '../store/bridge-store.ts';
import { engineMarker } from './markers.ts';

interface KivoAgentErrorPayload {
  error: string;
  code?: string;
  recoverable: boolean;
  recoveryHint?: string;
  actions?: unknown;
  appId?: string;
}

function buildKivoAgentErrorPayload(event: Partial<KivoAgentErrorPayload>): KivoAgentErrorPayload {
  const { error, code, recoverable = true, recoveryHint, actions, appId } = event;
  return {
    error: error || 'KivoAgent error',
    code,
    recoverable,
    recoveryHint,
    actions,
    appId,
  };
}

export const errorMarker = (event: Partial<KivoAgentErrorPayload>) =>
  engineMarker('ERROR', buildKivoAgentErrorPayload(event));

/** Says why the engine could not be started. */
export function startFailureMarker(appId: string): string {
  const { errorMessage, engineUiState } = useKivoAgentBridge.getState();
  const isKeyMissing = ['no-config', 'no-apikey', 'auth-failed'].includes(engineUiState);
  return errorMarker({
    error: errorMessage || (isKeyMissing ? 'API key not configured' : 'Engine failed to start'),
    code: isKeyMissing ? 'authentication_error' : undefined,
    recoverable: false,
    appId: appId || MAIN_CHAT_APP_ID,
  });
}
