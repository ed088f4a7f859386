import { endpointUrl } from './endpoint-url.ts';
import { ProtocolProxyError } from './error.ts';
import { type ConcreteProtocol, keyHeaders, type Protocol } from './protocols.ts';
import { type ProviderResponse, type RequestOptions, sendRequest } from './request.ts';

export interface DetectionResult {
  protocol: Protocol;
}

/** What most relays serve besides the others, and what most list their models for, comes first. */
const preference = ['openai-chat', 'anthropic', 'openai-responses'] as const;

/**
 * Finds a protocol that the address speaks. It asks all chat endpoints at once with an empty
 * request: one that exists complains about it, which costs nothing.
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
  const asked = basesOf(baseUrl).map((base) =>
    sendRequest(
      endpointUrl(base, protocol),
      { method: 'POST', headers, body: '{}' },
      { timeoutMs, fetch, maxBytes: 100_000 },
    ).then(
      (answer) => isResponseIn(protocol, answer),
      () => false,
    ),
  );
  return (await Promise.all(asked)).includes(true);
}

/** Below a bare host, endpoints stand at the root or under the version. */
const basesOf = (baseUrl: string) =>
  new URL(baseUrl).pathname === '/' ? [baseUrl, `${baseUrl.replace(/\/$/, '')}/v1`] : [baseUrl];

function isResponseIn(protocol: ConcreteProtocol, { status, json }: ProviderResponse): boolean {
  if (typeof json !== 'object' || json === null) return false;
  const isMissing = status >= 500 || status === 404 || status === 405;
  const isAnthropic = 'type' in json && (json.type === 'error' || json.type === 'message');
  return !isMissing && (protocol === 'anthropic' || !isAnthropic);
}
