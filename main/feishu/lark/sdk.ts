import { findProxyAgent } from '@kivostrell/kivoagent/model/proxy';
import { lazy } from '../../core/lazy.ts';

const REQUEST_TIMEOUT_MS = 30_000;

/** The SDK takes over half a second to load, so nothing else may import it. */
export const larkSdk = lazy(async () => {
  const sdk = await import('@larksuiteoapi/node-sdk');
  // The SDK sets no timeout, not even for its own token requests.
  sdk.defaultHttpInstance.defaults.timeout = REQUEST_TIMEOUT_MS;
  sdk.defaultHttpInstance.interceptors.request.use(async (request) => {
    request.httpsAgent = await findProxyAgent(new URL(request.url ?? ''));
    // Without an agent, the HTTP library would follow the proxy variables by rules of its own.
    if (!request.httpsAgent) request.proxy = false;
    return request;
  });
  return sdk;
});

export const SDK_SOURCE = 'kivostrell-desktop';

const ignore = () => {};

/** The SDK's own logger prints failed requests in full, with the app secret and the token. */
export const silentLogger = {
  error: ignore,
  warn: ignore,
  info: ignore,
  debug: ignore,
  trace: ignore,
};
