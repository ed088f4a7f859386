import { isWebAddress, joinMarketplaceUrl } from '../../contracts/marketplace/marketplace-url.ts';
import { isRecord } from '../../contracts/records.ts';
import { getAppVersion } from '../core/app-version.ts';
import { describeNetworkError, proxiedFetch } from '../core/network.ts';

interface FetchOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE' | 'PATCH';
  body?: Uint8Array | string;
  contentType?: string;
  authToken?: string;
}

/** `body` is the parsed JSON, else the text, or null when empty. Status 0 means no response. */
type MarketFetchResult =
  | { ok: true; status: number; body: unknown }
  | { ok: false; status: number; error: string; code?: string; body?: unknown };

export const NO_SERVICE =
  'No marketplace is set. Enter its address in the marketplace settings, or set KIVOSTRELL_MARKETPLACE_URL.';
export const NOT_A_MARKETPLACE = 'The marketplace sent a response that cannot be read';

const FETCH_TIMEOUT_MS = 15_000;
/** A release is created together with its screenshot, which takes longer over a slow line. */
const SLOW_UPLOAD_BYTES_PER_MS = 50;

export function clientHeaders(client: 'native' | 'wcv' = 'native'): Record<string, string> {
  return { 'X-KivoStrell-Version': getAppVersion(), 'X-KivoStrell-Client': client };
}

export function jsonRequest(
  method: FetchOptions['method'],
  body: unknown,
  authToken?: string,
): FetchOptions {
  return { method, body: JSON.stringify(body), contentType: 'application/json', authToken };
}

/** One request to the service. Never throws. */
export async function marketFetch(
  baseUrl: string,
  path: string,
  { method = 'GET', body, contentType, authToken }: FetchOptions = {},
): Promise<MarketFetchResult> {
  if (!isWebAddress(baseUrl)) return { ok: false, status: 0, error: NO_SERVICE };
  const headers = {
    ...clientHeaders(),
    ...(contentType && { 'Content-Type': contentType }),
    ...(authToken && { Authorization: `Bearer ${authToken}` }),
  };
  try {
    const uploadMs = Math.round((body?.length ?? 0) / SLOW_UPLOAD_BYTES_PER_MS);
    const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS + uploadMs);
    const url = joinMarketplaceUrl(baseUrl, path);
    const response = await proxiedFetch(url, { method, headers, body, signal });
    return toResult(response, parseBody(await response.text()));
  } catch (error) {
    const reason = describeNetworkError(error);
    const message = `The marketplace at ${new URL(baseUrl).host} cannot be reached (${reason})`;
    return { ok: false, status: 0, error: message };
  }
}

/** The JSON object of a successful response. Throws the message of any other outcome. */
export async function requestObject<Body extends object>(
  baseUrl: string,
  path: string,
  options?: FetchOptions,
): Promise<Body> {
  const result = await marketFetch(baseUrl, path, options);
  if (!result.ok) throw new Error(result.error);
  if (!isRecord(result.body)) throw new Error(NOT_A_MARKETPLACE);
  return result.body as Body;
}

function toResult({ ok, status }: Response, body: unknown): MarketFetchResult {
  if (ok) return { ok, status, body };
  const { message, code, error } = isRecord(body) ? body : {};
  return {
    ok,
    status,
    error: typeof message === 'string' ? message : `HTTP ${status}`,
    code: [code, error].find((value) => typeof value === 'string'),
    body,
  };
}

export function parseBody(text: string): unknown {
  try {
    return text === '' ? null : JSON.parse(text);
  } catch {
    return text;
  }
}
