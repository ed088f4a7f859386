// The host's end of the tunnel.
import type { Agent } from 'node:http';
import { connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';
import { HOST_ID_HEADER } from './protocol.ts';
import { MAX_FRAME_BYTES, Tunnel } from './tunnel.ts';

const FIRST_RETRY_MS = 250;
/** Short enough for links to work again within seconds of a relay restart. */
const LAST_RETRY_MS = 4000;
const HANDSHAKE_TIMEOUT_MS = 10_000;

export interface HostClientOptions {
  tunnelUrl: string;
  hostId: string;
  /** Asked before every attempt, since a restarted relay has forgotten the tokens that it issued. */
  getToken(): Promise<string>;
  /** The way through a proxy, if any. Also asked before every attempt. */
  findAgent?(): Promise<Agent | undefined>;
  onStream(stream: Duplex): void;
  onConnect(): void;
  /** The connection was lost, or an attempt failed. The client keeps trying. */
  onDisconnect(reason: unknown): void;
}

export class HostClient {
  readonly #options: HostClientOptions;
  #socket: WebSocket | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #retryMs = FIRST_RETRY_MS;
  #isClosed = false;

  constructor(options: HostClientOptions) {
    this.#options = options;
  }

  /** Resolves after the first attempt, whether or not it succeeded. */
  async connect(): Promise<void> {
    try {
      const token = await this.#options.getToken();
      const agent = await this.#options.findAgent?.();
      if (!this.#isClosed) await this.#open(token, agent);
    } catch (error) {
      this.#retry(error);
    }
  }

  /** Call it after system sleep: by itself, the client takes up to 40 s to notice a dead connection. */
  reconnect(): void {
    this.#socket?.terminate();
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#retryTimer);
    this.#socket?.terminate();
  }

  #open(token: string, agent: Agent | undefined): Promise<void> {
    const { tunnelUrl, hostId, onStream, onConnect } = this.#options;
    const socket = new WebSocket(tunnelUrl, {
      agent,
      headers: { authorization: `Bearer ${token}`, [HOST_ID_HEADER]: hostId },
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
      maxPayload: MAX_FRAME_BYTES,
      perMessageDeflate: false,
    });
    this.#socket = socket;
    return new Promise((resolve, reject) => {
      socket.once('error', reject);
      socket.once('open', () => {
        new Tunnel(socket, onStream);
        const openedAt = performance.now();
        socket.once('close', () => {
          // A relay that closes each new tunnel at once is asked ever less often.
          if (performance.now() - openedAt > LAST_RETRY_MS) this.#retryMs = FIRST_RETRY_MS;
          this.#retry('the tunnel was closed');
        });
        onConnect();
        resolve();
      });
    });
  }

  #retry(reason: unknown): void {
    if (this.#isClosed) return;
    this.#options.onDisconnect(reason);
    this.#retryTimer = setTimeout(() => this.connect(), this.#retryMs).unref();
    this.#retryMs = Math.min(this.#retryMs * 2, LAST_RETRY_MS);
  }
}

/** Joins a stream to a local HTTP server. The stream ends when the server closes the connection. */
export function pipeStreamToLocalHttp(
  stream: Duplex,
  target: { port: number; host: string },
): void {
  const socket = connect({ ...target, noDelay: true });
  stream.pipe(socket).pipe(stream);
  socket.on('error', () => stream.destroy());
  stream.once('close', () => socket.destroy());
}
