// Serves the custom schemes to our browser. Any local program can reach the port, so requests must
// carry the auth cookie of this run.
import { randomBytes } from 'node:crypto';
import {
  createSecureServer,
  type Http2SecureServer,
  type Http2ServerRequest,
  type Http2ServerResponse,
} from 'node:http2';
import { unescape as unescapeQuery } from 'node:querystring';
import type { Duplex } from 'node:stream';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import {
  domainOf,
  hasFolderOrigin,
  isOwnAddress,
  toOwnAddress,
  toWebAddress,
} from '../addresses.ts';
import type { Params } from '../browser/protocol.ts';
import type { Scheme } from '../interface.ts';
import type { Launch } from '../launch.ts';
import type { PageFrame } from '../messages/frames.ts';
import { fromSiblingPath } from './sibling-path.ts';

const COOKIE = 'desktop';
const ENTER = '/.enter/';

/** Without these, all pages of a site share one process, and one endless loop freezes them all. */
const OWN_PROCESS_HEADERS = {
  'cross-origin-opener-policy': 'same-origin',
  'origin-agent-cluster': '?1',
};

export interface ServerHandlers {
  /** `partition` is that of the requesting page. */
  answer(request: Request, partition: string): Response | Promise<Response>;
  /** Creates a frame from a socket's handshake message; undefined if the token is unknown. */
  acceptFrame(hello: string, write: (text: string) => void): PageFrame | undefined;
}

/** The destination of an `entryUrl`, whose secret must not reach events and logs. */
export function withoutEntrySecret(address: string): string {
  const url = URL.parse(address);
  if (!url?.pathname.startsWith(ENTER) || !url.hostname.endsWith(domainOf(''))) return address;
  return url.origin + unescapeQuery(url.search.slice(1));
}

export class LocalServer {
  #server: Http2SecureServer;
  #sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });
  #schemes: readonly Scheme[];
  #handlers: ServerHandlers;
  #partitionOf = new Map<string, string>();
  #secretOf = new Map<string, string>();
  #entered = new Set<string>();

  constructor({ schemes, certificate, pageListener }: Launch, handlers: ServerHandlers) {
    this.#schemes = schemes;
    this.#handlers = handlers;
    const { key, cert } = certificate;
    // Each cookie counts as a header, and a browser keeps up to 180 for a site.
    const options = { key, cert, allowHTTP1: true, maxHeaderListPairs: 1000 };
    this.#server = createSecureServer(options, (request, response) => {
      this.#answer(request, response).catch((error) => {
        if (!response.headersSent) response.writeHead(500);
        response.end();
        if (error?.code !== 'ERR_STREAM_PREMATURE_CLOSE') {
          console.error(`[desktop-runtime] ${request.url} could not be served:`, error);
        }
      });
    });
    this.#server.on('upgrade', (request, socket: Duplex, head) => {
      this.#sockets.handleUpgrade(request, socket, head, (socket) => this.#connect(socket));
    });
    pageListener.serve((socket) => this.#server.emit('connection', socket));
  }

  /**
   * The URL to load a page from. A partition's first page goes through a redirect that sets the
   * auth cookie.
   */
  entryUrl(address: string, partition: string): string {
    const target = toWebAddress(address, this.#schemes);
    if (target === address) return target;
    const { origin, host } = new URL(target);
    const domain = host.split('.').slice(-2).join('.');
    if (this.#entered.has(`${partition} ${domain}`)) return target;
    let secret = this.#secretOf.get(partition);
    if (!secret) {
      secret = randomBytes(24).toString('base64url');
      this.#secretOf.set(partition, secret);
      this.#partitionOf.set(secret, partition);
    }
    return `${origin}${ENTER}${secret}?${encodeURIComponent(target.slice(origin.length))}`;
  }

  #connect(socket: WebSocket): void {
    socket.on('error', () => {});
    socket.once('message', (hello) => {
      const frame = this.#handlers.acceptFrame(String(hello), (text) => socket.send(text));
      if (!frame) return socket.terminate();
      socket.on('message', (text) => frame.receive(String(text)));
      socket.on('close', () => frame.end());
    });
  }

  /** The auth cookies that have been set in a partition. */
  authCookies(partition: string): Params[] {
    const value = this.#secretOf.get(partition);
    return this.#schemes
      .map(({ name }) => domainOf(name))
      .filter((domain) => this.#entered.has(`${partition} ${domain}`))
      .map((domain) => ({
        name: COOKIE,
        value,
        // The leading dot makes the cookie apply to all subdomains.
        domain: `.${domain}`,
        path: '/',
        secure: true,
        httpOnly: true,
        sameSite: 'None',
        priority: 'High',
      }));
  }

  /** Call when the auth cookies of one partition, or of all, have been lost. */
  forgetEntries(partition?: string): void {
    for (const entry of this.#entered) {
      if (partition === undefined || entry.startsWith(`${partition} `)) this.#entered.delete(entry);
    }
  }

  close(): void {
    this.#server.close();
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  async #answer(request: Http2ServerRequest, response: Http2ServerResponse): Promise<void> {
    const host = request.authority ?? request.headers.host ?? '';
    const { url } = request;
    if (url.startsWith(ENTER)) return this.#enter(host, url, response);
    const partition = this.#findPartition(request.headers.cookie ?? '');
    const sibling = fromSiblingPath(url);
    const address = sibling ?? toOwnAddress(`https://${host}${url}`, this.#schemes);
    if (partition === undefined || !isOwnAddress(address, this.#schemes)) {
      response.writeHead(partition === undefined ? 403 : 404);
      response.end();
      return;
    }
    // Documents and per-folder origins are only served from their own host name.
    const isDocument = /document|frame/.test(String(request.headers['sec-fetch-dest']));
    if (sibling && (isDocument || hasFolderOrigin(sibling, this.#schemes))) {
      response.writeHead(307, { location: toWebAddress(sibling, this.#schemes) });
      response.end();
      return;
    }
    const { referer } = request.headers;
    if (referer) request.headers.referer = toOwnAddress(referer, this.#schemes);
    const answer = await this.#handlers.answer(toWebRequest(request, address), partition);
    const headers: Record<string, string> = hasFolderOrigin(address, this.#schemes)
      ? { ...OWN_PROCESS_HEADERS }
      : {};
    answer.headers.forEach((value, name) => {
      // A proxied response carries hop-by-hop headers, which HTTP/2 forbids.
      if (!/^(connection|keep-alive|transfer-encoding|upgrade)$/.test(name)) headers[name] = value;
    });
    response.writeHead(answer.status, headers);
    if (!answer.body || request.method === 'HEAD') response.end();
    else await pipeline(Readable.fromWeb(answer.body as never), response as never);
  }

  /** A page can add cookies of the same name for the parent domain, so every one is tried. */
  #findPartition(cookies: string): string | undefined {
    return cookies
      .split('; ')
      .filter((cookie) => cookie.startsWith(`${COOKIE}=`))
      .map((cookie) => this.#partitionOf.get(cookie.slice(COOKIE.length + 1)))
      .find((partition) => partition !== undefined);
  }

  #enter(host: string, url: string, response: Http2ServerResponse): void {
    const [secret = '', target = ''] = url.slice(ENTER.length).split('?');
    const partition = this.#partitionOf.get(secret);
    if (partition === undefined) {
      response.writeHead(403);
      response.end();
      return;
    }
    const domain = host.split('.').slice(-2).join('.');
    this.#entered.add(`${partition} ${domain}`);
    response.writeHead(302, {
      location: decodeURIComponent(target),
      'cache-control': 'no-store',
      'set-cookie': `${COOKIE}=${secret}; Domain=${domain}; Path=/; Secure; HttpOnly; SameSite=None; Priority=High`,
    });
    response.end();
  }
}

function toWebRequest(request: Http2ServerRequest, address: string): Request {
  const headers = new Headers();
  for (const [name, value] of Object.entries(request.headers)) {
    if (name.startsWith(':') || name === 'cookie' || value === undefined) continue;
    headers.set(name, Array.isArray(value) ? value.join(', ') : value);
  }
  const { method } = request;
  const hasBody = method !== 'GET' && method !== 'HEAD';
  return new Request(address, {
    method,
    headers,
    ...(hasBody ? { body: Readable.toWeb(request) as never, duplex: 'half' } : {}),
  });
}
