import { fetchActions } from '../../../contracts/app-bridge/actions/network.ts';
import type { ActionPayload, ActionReply } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { BRIDGE_FETCH_ABORT_TIMEOUT_MS } from '../../../contracts/app-bridge/timeouts.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { inMiB } from '../contained-files.ts';
import { type BridgeCall, defineFamily } from '../family.ts';
import { filterHeaders } from './request-headers.ts';

type Request = ActionPayload<'fetch'>;

const MAX_RESPONSE_SIZE = 500 * 1024 * 1024;

export const fetchFamily = defineFamily(fetchActions, {
  fetch: fetchForApp,
  'host.network.fetch': fetchForApp,
});

async function fetchForApp(request: Request, call: BridgeCall): Promise<ActionReply<'fetch'>> {
  // The HTTP client is large, and most apps never need it.
  const [{ BlockedAddressError, guardedFetch }, { findProxyDispatcher }] = await Promise.all([
    import('@kivostrell/node-kit/guarded-network'),
    import('@kivostrell/kivoagent/model/proxy'),
  ]);
  const aborter = new AbortController();
  const timeout = new BridgeError('TIMEOUT', `No response in ${BRIDGE_FETCH_ABORT_TIMEOUT_MS}ms`);
  const timer = setTimeout(() => aborter.abort(timeout), BRIDGE_FETCH_ABORT_TIMEOUT_MS);
  const stopWatching = call.frame.onGone(() => aborter.abort());
  try {
    const init = { ...toRequestInit(request), signal: aborter.signal };
    const response = await guardedFetch(request.url, init, call.capabilities, findProxyDispatcher);
    const { ok, status, statusText } = response;
    const headers = Object.fromEntries(response.headers);
    const bytes = await readBody(response.body, Number(headers['content-length']));
    return { ok, status, statusText, headers, body: decode(bytes, headers, request.responseType) };
  } catch (error) {
    if (error instanceof BridgeError) throw error;
    if (error instanceof BlockedAddressError) {
      const code = error.isRedirect ? 'REDIRECT_BLOCKED' : 'PERMISSION_DENIED';
      throw new BridgeError(code, error.message);
    }
    throw new BridgeError(
      'NETWORK_ERROR',
      messageOf((error as Error).cause ?? error) || 'fetch failed',
    );
  } finally {
    clearTimeout(timer);
    stopWatching();
    // Releases the connection of a response that was not read to its end.
    aborter.abort();
  }
}

function toRequestInit({ method = 'GET', headers: given, body = null }: Request) {
  const headers = filterHeaders(given);
  if (body === null || typeof body === 'string' || body instanceof Uint8Array) {
    return { method, headers, body };
  }
  const jsonHeaders = { 'content-type': 'application/json', ...headers };
  return { method, headers: jsonHeaders, body: JSON.stringify(body) };
}

async function readBody(body: AsyncIterable<Uint8Array> | null, declaredSize: number) {
  if (!body) return Buffer.alloc(0);
  if (declaredSize > MAX_RESPONSE_SIZE) {
    const message = `Response ${inMiB(declaredSize)}MB exceeds 500MB limit`;
    throw new BridgeError('RESPONSE_TOO_LARGE', message);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_RESPONSE_SIZE) {
      throw new BridgeError('RESPONSE_TOO_LARGE', 'Response exceeds 500MB limit');
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function decode(bytes: Buffer, headers: Record<string, string>, as: Request['responseType']) {
  if (as === 'base64') return bytes.toString('base64');
  const text = new TextDecoder().decode(bytes);
  if (as === 'text' || !headers['content-type']?.includes('application/json')) return text;
  try {
    return JSON.parse(text);
  } catch {
    // The status and the text still tell the app more than an error would.
    return text;
  }
}
