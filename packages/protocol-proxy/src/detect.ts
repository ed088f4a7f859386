import { endpointUrl } from './endpoint-url.ts';
import { ProtocolProxyError } from './error.ts';
import { type ConcreteProtocol, keyHeaders, type Protocol } from './protocols.ts';
import { type ProviderResponse, type RequestOptions, sendRequest } from './request.ts';

export interface DetectionResult {
  protocol: Protocol;
}

/** Ordered by how widely relays support the protocol and its model list. */
const preference = ['openai-chat', 'anthropic', 'openai-responses'] as const;

/**
 * Detects a protocol that the server supports by sending an empty request to all chat endpoints in
 * parallel. An endpoint that exists returns a validation error, which costs no tokens.
 */
export async function detectProtocol(
  baseUrl: string,
  apiKey: string,
  options: Partial<RequestOptions> = {},
): Promise<DetectionResult> {
  const isThere = await Promise.all(
    preference.map((protocol) => speaks(protocol, baseUrl, apiKey, options)),
  ).catch((cause) => {
    throw new ProtocolProxyError(`No request can be made: ${cause.message}`, 'DETECT_FAILED', {
      cause,
    });
  });
  return { protocol: preference.find((_, index) => isThere[index]) ?? 'unknown' };
}

async function speaks(
  protocol: ConcreteProtocol,
  baseUrl: string,
  apiKey: string,
  { timeoutMs = 3000, fetch }: Partial<RequestOptions>,
): Promise<boolean> {
  const headers = { 'content-type': 'application/json', ...keyHeaders(protocol, apiKey) };
  const probes = basesOf(baseUrl).map((base) =>
    sendRequest(
      endpointUrl(base, protocol),
      { method: 'POST', headers, body: '{}' },
      { timeoutMs, fetch, maxBytes: 100_000 },
    ).then(
      (response) => isResponseIn(protocol, response),
      () => false,
    ),
  );
  return (await Promise.all(probes)).includes(true);
}

/** For a URL without a path, try both the root and `/v1`. */
const basesOf = (baseUrl: string) =>
  new URL(baseUrl).pathname === '/' ? [baseUrl, `${baseUrl.replace(/\/$/, '')}/v1`] : [baseUrl];

function isResponseIn(protocol: ConcreteProtocol, { status, json }: ProviderResponse): boolean {
  if (typeof json !== 'object' || json === null) return false;
  const isMissing = status >= 500 || status === 404 || status === 405;
  const isAnthropic = 'type' in json && (json.type === 'error' || json.type === 'message');
  return !isMissing && (protocol === 'anthropic' || !isAnthropic);
}
