import { engineMarker } from './markers.ts';

export interface KivoAgentErrorPayload {
  error: string;
  code?: string;
  recoverable: boolean;
  recoveryHint?: string;
  actions?: unknown;
  appId?: string;
}

const blockedHint =
  '当前模型网关拒绝了请求（403 blocked）。请检查 KivoAgent 的 API Key、Base URL、模型名是否可用，或切换到另一个模型连接后重试。';

export function buildKivoAgentErrorPayload(
  event: Partial<KivoAgentErrorPayload>,
): KivoAgentErrorPayload {
  const { error, code, recoverable = true, recoveryHint, actions, appId } = event;
  const isBlocked = isProviderBlockedAuthError(event);
  return {
    error: error || 'KivoAgent error',
    code,
    recoverable: isBlocked ? false : recoverable,
    recoveryHint: isBlocked ? blockedHint : recoveryHint,
    actions,
    appId,
  };
}

export const errorMarker = (event: Partial<KivoAgentErrorPayload>) =>
  engineMarker('ERROR', buildKivoAgentErrorPayload(event));

function isProviderBlockedAuthError({ code, error = '' }: Partial<KivoAgentErrorPayload>) {
  return code === 'authentication_error' && /\b403\b|blocked|forbidden/i.test(error);
}
