import type { PublicExposeDecision } from '../../contracts/ipc/package-transfer.ts';
import { isText } from '../../contracts/records.ts';
import { getLogFacade } from '../logs/services.ts';

/** Logs whether the user allowed outside clients to reach an app's public MCP tools. */
export function recordPublicExposure(request: PublicExposeDecision): { ok: true } {
  const { appId, decision, providerNames, toolCount } = request;
  if (!isText(appId)) refuse('appId required');
  if (decision !== 'approved' && decision !== 'denied') {
    refuse('decision must be "approved"|"denied"');
  }
  if (!Array.isArray(providerNames)) refuse('providerNames must be array');
  if (typeof toolCount !== 'number' || toolCount < 0) {
    refuse('toolCount must be non-negative number');
  }
  getLogFacade().feedback(
    appId,
    {
      event_type: 'mcp_public_expose_audit',
      decision,
      external_client_hint: request.externalClientHint,
      provider_names: providerNames,
      tool_count: toolCount,
      publisher_name: request.publisherName,
      publisher_trust_level: request.publisherTrustLevel,
    },
    'main',
  );
  return { ok: true };
}

function refuse(reason: string): never {
  throw new Error(`INVALID_INPUT: ${reason}`);
}
