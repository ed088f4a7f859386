// Lets the page make signed-in requests to its own service without ever holding the stored token.
import { joinMarketplaceUrl } from '../../contracts/marketplace/marketplace-url.ts';
import type {
  MarketplaceProxyReply,
  MarketplaceProxyRequest,
} from '../../contracts/marketplace/web-bridge.ts';
import { describeNetworkError, proxiedFetch } from '../core/network.ts';
import { loadConfig } from '../marketplace/config.ts';
import { clientHeaders, parseBody } from '../marketplace/market-fetch.ts';
import { isAtService } from './addresses.ts';

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'];

export async function proxyRequest(
  request: MarketplaceProxyRequest,
): Promise<MarketplaceProxyReply> {
  const { base_url, bearer_token } = loadConfig();
  const fail = (status: number, error: string) => ({ ok: false, status, body: null, error });
  const given = String(request?.url);
  const url = /^\/(?![/\\])/.test(given) ? joinMarketplaceUrl(base_url, given) : given;
  if (!isAtService(base_url, url)) return fail(403, 'proxy url origin is not allowed');
  const method = String(request.method ?? 'GET').toUpperCase();
  if (!METHODS.includes(method)) return fail(403, 'proxy method is not allowed');

  const headers = {
    'Content-Type': 'application/json',
    ...clientHeaders('wcv'),
    ...(bearer_token && { Authorization: `Bearer ${bearer_token}` }),
  };
  try {
    const response = await proxiedFetch(url, { method, headers, body: request.body });
    return { ok: response.ok, status: response.status, body: parseBody(await response.text()) };
  } catch (error) {
    return fail(0, describeNetworkError(error));
  }
}
