// The relay: one HTTP server for the hosts' tunnels, their control calls and the visitors.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse, STATUS_CODES } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { ControlApi, type ControlCredentials } from './control-api.ts';
import { Directory } from './directory.ts';
import { RelayKeys, randomToken } from './keys.ts';
import { MAX_MESSAGE_BYTES, RPC_PATH, SHARE_SUBPROTOCOL, TUNNEL_PATH } from './protocol.ts';
import { MAX_FRAME_BYTES, Tunnel } from './tunnel.ts';
import { forwardRequest, sendNotice } from './visitor-http.ts';
import { admitVisitor, connectVisitor } from './visitor-socket.ts';

const MAX_VISITORS_PER_HOST = 500;
const EXPIRY_SWEEP_MS = 1000;

export interface RelayOptions extends ControlCredentials {
  /** By default a free port on the loopback interface. */
  port?: number;
  bind?: string;
  /** Links and visitors' data survive a restart only with the same secret. */
  secret?: string;
  /** Also serves each share at `<shortcode>.<zone>`. */
  zone?: string;
  abuseEmail?: string;
}

export interface RunningRelay {
  port: number;
  origin: string;
  tunnelUrl: string;
  close(): Promise<void>;
}

export async function startRelay(options: RelayOptions = {}): Promise<RunningRelay> {
  const { bind = '127.0.0.1' } = options;
  const relay = new Relay(options);
  const server = createServer((request, response) => relay.serve(request, response));
  server.on('upgrade', (request, socket, head) => relay.upgrade(request, socket, head));
  await once(server.listen({ port: options.port ?? 0, host: bind, backlog: 1024 }), 'listening');
  const sweep = setInterval(() => relay.directory.removeExpired(), EXPIRY_SWEEP_MS).unref();
  const { port } = server.address() as AddressInfo;
  const authority = `${bind.includes(':') ? `[${bind}]` : bind}:${port}`;
  return {
    port,
    origin: `http://${authority}`,
    tunnelUrl: `ws://${authority}${TUNNEL_PATH}`,
    async close() {
      clearInterval(sweep);
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      relay.closeSockets();
      await closed;
    },
  };
}

class Relay {
  readonly directory = new Directory();
  readonly #options: RelayOptions;
  readonly #keys: RelayKeys;
  readonly #control: ControlApi;
  readonly #hostSockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
  readonly #visitorSockets = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    handleProtocols: (offered) => offered.has(SHARE_SUBPROTOCOL) && SHARE_SUBPROTOCOL,
  });

  constructor(options: RelayOptions) {
    this.#options = options;
    this.#keys = new RelayKeys(options.secret ?? randomToken());
    this.#control = new ControlApi(this.directory, this.#keys, options);
  }

  serve(request: IncomingMessage, response: ServerResponse): void {
    const { name, path, share, tunnel } = this.#locate(request);
    if (name === 'host' || name === 'admin') {
      void this.#control.serve(request, response);
    } else if (!share || !tunnel) {
      sendNotice(response, share ? 503 : 404, this.#options.abuseEmail);
    } else if (path.startsWith('/')) {
      forwardRequest({ share, tunnel, path }, request, response);
    } else {
      // The page's relative addresses need the final slash.
      response.writeHead(302, { location: `/${share.shortcode}/${path}` }).end();
    }
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy());
    const refusal =
      request.url === TUNNEL_PATH
        ? this.#acceptHost(request, socket, head)
        : this.#acceptVisitor(request, socket, head);
    if (!refusal) return;
    const statusLine = `HTTP/1.1 ${refusal} ${STATUS_CODES[refusal]}`;
    socket.end(`${statusLine}\r\nConnection: close\r\n\r\n`, () => socket.destroy());
  }

  closeSockets(): void {
    for (const { clients } of [this.#hostSockets, this.#visitorSockets]) {
      for (const socket of clients) socket.terminate();
    }
  }

  /** Returns the HTTP status of a refusal. */
  #acceptHost(request: IncomingMessage, socket: Duplex, head: Buffer): number | undefined {
    const hostId = this.#control.authenticateHost(request);
    if (!hostId) return 401;
    const { tunnels } = this.directory;
    this.#hostSockets.handleUpgrade(request, socket, head, (webSocket) => {
      const tunnel = new Tunnel(webSocket);
      tunnels.get(hostId)?.close();
      tunnels.set(hostId, tunnel);
      webSocket.once('close', () => tunnels.get(hostId) === tunnel && tunnels.delete(hostId));
    });
    return undefined;
  }

  /** Returns the HTTP status of a refusal. */
  #acceptVisitor(request: IncomingMessage, socket: Duplex, head: Buffer): number | undefined {
    const { path, share, tunnel } = this.#locate(request);
    if (!share || path !== RPC_PATH) return 404;
    const visitorId = admitVisitor(request, share);
    if (!visitorId) return 401;
    const sessionId = this.#keys.sessionId(share.shortcode, visitorId);
    const shares = this.directory.sharesOf(share.hostId);
    const isFull = shares.reduce((sum, one) => sum + one.visitors.size, 0) >= MAX_VISITORS_PER_HOST;
    if (!tunnel || (isFull && !share.visitors.has(sessionId))) return 503;
    this.#visitorSockets.handleUpgrade(request, socket, head, (webSocket) =>
      connectVisitor(webSocket, { share, tunnel, sessionId }),
    );
    return undefined;
  }

  /** Splits the raw address into the share's name and the path that follows it. */
  #locate({ url = '', headers }: IncomingMessage) {
    const [, label = '', zone] = /^([^.]+)\.([^:]+)/.exec(headers.host?.toLowerCase() ?? '') ?? [];
    const isSubdomain = zone === this.#options.zone && this.directory.find(label) !== undefined;
    // Only printable ASCII is passed on; browsers percent-encode everything else.
    const target = isSubdomain ? `/${label}${url}` : url;
    const [, name = '', path = ''] = /^\/([\w-]+)([/?][!-~]*)?$/.exec(target) ?? [];
    const share = this.directory.find(name);
    return { name, path, share, tunnel: share && this.directory.tunnels.get(share.hostId) };
  }
}
