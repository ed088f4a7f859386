import { t } from '../store/translate.ts';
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
  const isBlocked = isProviderBlockedAuthError(event);
  return {
    error: error || 'KivoAgent error',
    code,
    recoverable: isBlocked ? false : recoverable,
    recoveryHint: isBlocked ? t('bridge.gatewayBlockedHint') : recoveryHint,
    actions,
    appId,
  };
}

export const errorMarker = (event: Partial<KivoAgentErrorPayload>) =>
  engineMarker('ERROR', buildKivoAgentErrorPayload(event));

function isProviderBlockedAuthError({ code, error = '' }: Partial<KivoAgentErrorPayload>) {
  return code === 'authentication_error' && /\b403\b|blocked|forbidden/i.test(error);
}
