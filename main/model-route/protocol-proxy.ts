import { fetchThroughProxy } from '@kivostrell/kivoagent/model/proxy';
import { detectProtocol } from '@kivostrell/protocol-proxy/detect';
import { ProtocolProxyError, type ProtocolProxyErrorCode } from '@kivostrell/protocol-proxy/error';
import { fetchModels } from '@kivostrell/protocol-proxy/model-list';
import { normalizeBaseUrl } from '@kivostrell/protocol-proxy/normalize';
import { guessProtocolByHost } from '@kivostrell/protocol-proxy/protocol-detect';
import { testConnection } from '@kivostrell/protocol-proxy/test-connection';
import type { Envelope } from '../../contracts/ipc/model-route.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { pushToShell } from '../ipc/push.ts';
import { handleOrReject } from '../ipc/registry.ts';
import { Sidecars } from './sidecars.ts';

export const sidecars = new Sidecars((event) => pushToShell('protocol-proxy:refusal', event));

/**
 * Providers block cross-origin calls from pages, so the shell calls them through these channels.
 */
export function registerProtocolProxyIPC(): void {
  const fetch = fetchThroughProxy;
  handleOrReject('protocol-proxy:normalize-url', (url) => toEnvelope(() => normalizeBaseUrl(url)));
  handleOrReject('protocol-proxy:detect-protocol', ({ baseUrl, apiKey, timeoutMs }) =>
    toEnvelope(() => detectProtocol(baseUrl, apiKey, { timeoutMs, fetch })),
  );
  handleOrReject('protocol-proxy:fetch-models', ({ baseUrl, apiKey, protocol, timeoutMs }) =>
    toEnvelope(() => fetchModels(baseUrl, apiKey, protocol, { timeoutMs, fetch })),
  );
  handleOrReject('protocol-proxy:test-connection', (config) =>
    toEnvelope(() => testConnection(config, fetch)),
  );
  handleOrReject('protocol-proxy:guess-protocol', (baseUrl) =>
    toEnvelope(() => guessProtocolByHost(baseUrl)),
  );
  handleOrReject('protocol-proxy:start-sidecar', (params) =>
    toEnvelope(() => sidecars.start(params)),
  );
  handleOrReject('protocol-proxy:stop-sidecar', (request) =>
    toEnvelope(() => sidecars.release(request?.sidecarId)),
  );
}

async function toEnvelope<T>(
  work: () => T | Promise<T>,
): Promise<Envelope<T, ProtocolProxyErrorCode>> {
  try {
    return { ok: true, data: await work() };
  } catch (error) {
    const code = error instanceof ProtocolProxyError ? error.code : 'UNKNOWN';
    return {
      ok: false,
      error: { code, message: messageOf(error) },
    };
  }
}
