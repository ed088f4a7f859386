// The listener of the CLI bridge: it admits a request, finds its route and runs the handler.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import {
  type BridgeRouteName,
  bridgeRoutes,
  LEASE_HEADER,
} from '../../contracts/cli-bridge/routes.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isSafeId, sanitizeAppId } from '../app-home/app-paths.ts';
import { BridgeError, type BridgeRequest, invalid, readBody, sendJson } from './http.ts';

/** Returns the body of the response, or nothing if it has taken the response over. */
type Dispatch = (route: BridgeRouteName, request: BridgeRequest) => Promise<unknown>;

interface BridgeServer {
  port: number;
  token: string;
  close(): void;
}

const matchers = Object.entries(bridgeRoutes).map(([name, route]) => ({
  ...route,
  name: name as BridgeRouteName,
  pattern: new RegExp(`^${route.path.replace(':id', '([^/]*)')}$`),
}));

export async function listen(dispatch: Dispatch): Promise<BridgeServer> {
  const token = randomBytes(32).toString('hex');
  const server = createServer((request, response) => {
    serve(request, response, token, dispatch).catch((error) => refuse(request, response, error));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    token,
    // The authoring server would take a lost answer for a failed test. It is stopped too, and an
    // exit ends the connections.
    close: () => void server.close(),
  };
}

async function serve(
  request: IncomingMessage,
  response: ServerResponse,
  token: string,
  dispatch: Dispatch,
): Promise<void> {
  if (!isFromLocalProgram(request)) {
    throw new BridgeError(403, 'E_FORBIDDEN: the bridge serves local programs only, not web pages');
  }
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
  const route = matchers.find(
    ({ methods, pattern }) =>
      methods.some((one) => one === request.method) && pattern.test(pathname),
  );
  if (!route?.isPublic && !hasToken(request, token)) {
    throw new BridgeError(401, 'E_UNAUTHORIZED: the bearer token is missing or wrong');
  }
  if (!route) throw new BridgeError(404, `E_NOT_FOUND: no route for ${request.method} ${pathname}`);

  // The request emits nothing once its body is read; only the response notices a disconnect.
  const gone = new AbortController();
  response.once('close', () => response.writableFinished || gone.abort());
  const [, encodedId] = route.pattern.exec(pathname) ?? [];
  const [, rev] = /^rev:(\d+)$/.exec(request.headers['if-match'] ?? '') ?? [];
  const body = await dispatch(route.name, {
    appId: encodedId === undefined ? '' : decodeAppId(encodedId),
    input: {
      ...Object.fromEntries(searchParams),
      ...(request.method !== 'GET' && (await readBody(request))),
    },
    ifMatch: rev === undefined ? undefined : Number(rev),
    leaseId: request.headersDistinct[LEASE_HEADER]?.[0],
    signal: gone.signal,
    response,
  });
  if (body !== undefined) sendJson(response, response.statusCode, body);
}

/** A web page sends an `Origin` or, after DNS rebinding, a `Host` of its own. */
function isFromLocalProgram({ headers, socket }: IncomingMessage): boolean {
  const hosts = ['127.0.0.1', 'localhost'].map((name) => `${name}:${socket.localPort}`);
  return headers.origin === undefined && hosts.includes(headers.host ?? '');
}

function hasToken({ headers }: IncomingMessage, token: string): boolean {
  const given = Buffer.from(headers.authorization ?? '');
  const expected = Buffer.from(`Bearer ${token}`);
  return given.length === expected.length && timingSafeEqual(given, expected);
}

function decodeAppId(encoded: string): string {
  try {
    const appId = sanitizeAppId(decodeURIComponent(encoded));
    if (isSafeId(appId) && /[^.]/.test(appId)) return appId;
  } catch {}
  throw invalid('invalid appId');
}

function refuse(request: IncomingMessage, response: ServerResponse, error: unknown): void {
  if (response.headersSent || response.destroyed) return void response.destroy();
  if (!(error instanceof BridgeError)) console.warn('[cli-bridge] a handler failed:', error);
  const { status, message, details } =
    error instanceof BridgeError ? error : new BridgeError(500, `E_INTERNAL: ${messageOf(error)}`);
  if (!request.complete) response.setHeader('connection', 'close');
  sendJson(response, status, {
    ok: false,
    error: message,
    code: message.split(':')[0],
    ...details,
  });
}
