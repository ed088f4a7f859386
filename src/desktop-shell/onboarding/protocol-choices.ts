// Which protocols are offered for a base URL, and how each is displayed.
import { type Endpoint, type ProtocolKind, protocolKinds } from '@kivostrell/model-catalog/types';
import { endpointUrl } from '@kivostrell/protocol-proxy/endpoint-url';
import type { ProbeRow, ProtocolProbe } from '../../model-config/setup/index.ts';

export const protocolLabels: Record<ProtocolKind, string> = {
  anthropic: 'Anthropic',
  'openai-chat': 'OpenAI Chat',
  'openai-responses': 'OpenAI Responses',
};

interface ProtocolChoices {
  listed: ProtocolKind[];
  shown: ProtocolKind;
}

/** The catalog's protocols, else those that are known or worth a try. */
export function protocolChoices(
  probe: ProtocolProbe,
  catalogEndpoints: readonly Endpoint[] = [],
): ProtocolChoices {
  const selected = probe.selected === 'unknown' ? [] : [probe.selected];
  const listed = [...new Set(listOf(probe, catalogEndpoints, selected))];
  return { listed, shown: selected[0] ?? listed[0] ?? 'anthropic' };
}

function listOf(
  probe: ProtocolProbe,
  catalogEndpoints: readonly Endpoint[],
  selected: readonly ProtocolKind[],
): ProtocolKind[] {
  if (catalogEndpoints.length > 0) {
    return [...catalogEndpoints.map(({ protocol }) => protocol), ...selected];
  }
  const known = protocolKinds.filter(
    (kind) => probe[kind].status === 'catalog' && probe[kind].baseUrl,
  );
  if (known.length > 0) return known;
  const takesResponses =
    selected[0] === 'openai-responses' ||
    ['catalog', 'ok', 'reachable-only'].includes(probe['openai-responses'].status);
  return ['anthropic', 'openai-chat', ...(takesResponses ? ['openai-responses' as const] : [])];
}

/** Undefined while there is no valid base URL. */
export function endpointUrlForDisplay(
  protocol: ProtocolKind,
  { baseUrl, endpoint }: Pick<ProbeRow, 'baseUrl' | 'endpoint'>,
  catalogEndpoint?: Endpoint,
): string | undefined {
  const base = baseUrl || catalogEndpoint?.baseUrl;
  if (!base || !URL.canParse(base)) return undefined;
  const path = endpoint || catalogEndpoint?.endpointPath || catalogEndpoint?.path;
  return endpointUrl(base, protocol, path).href;
}
