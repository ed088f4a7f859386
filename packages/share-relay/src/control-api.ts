// The HTTP API on which hosts get their tokens and manage shares. README.md lists the calls.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type Directory, disconnectVisitors, type Share } from './directory.ts';
import { type RelayKeys, randomToken } from './keys.ts';
import { HOST_ID_HEADER, safeEqual } from './protocol.ts';

const DAY_MS = 86_400_000;
const DEFAULT_TTL_MS = DAY_MS;
const DEFAULT_EXTENSION_MS = DAY_MS;
const MAX_TTL_MS = 30 * DAY_MS;
const MAX_SHARES_PER_HOST = 100;
const MAX_SHARES = 10_000;
const MAX_BODY_BYTES = 4096;

const hostIdPattern = /^[\w-]{16,128}$/;
const appPathPattern = /^\/[\w.-]{1,200}\/$/;
const shareTokenPattern = /^[\w-]{43}$/;
const shortcodesPath = /^\/(host|admin)\/shortcodes(?:\/([\w-]+)(\/[\w-]+)?)?$/;

export interface ControlCredentials {
  /** Makes the relay private: hosts must present this token, and none are issued. */
  authToken?: string;
  /** Enables the calls under `/admin/`, which act for any host. */
  adminToken?: string;
}

type Body = Record<string, unknown>;

class Refusal extends Error {
  readonly status: number;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

export class ControlApi {
  readonly #directory: Directory;
  readonly #keys: RelayKeys;
  readonly #credentials: ControlCredentials;

  constructor(directory: Directory, keys: RelayKeys, credentials: ControlCredentials) {
    this.#directory = directory;
    this.#keys = keys;
    this.#credentials = credentials;
  }

  async serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const reply = (status: number, body: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
    try {
      reply(200, this.#route(request, await readBody(request)));
    } catch (error) {
      if (error instanceof Refusal) reply(error.status, { error: error.message });
      else reply(400, { error: 'malformed_body' });
    }
  }

  /** The id of the host whose valid token the request carries. */
  authenticateHost(request: IncomingMessage): string | undefined {
    const hostId = request.headers[HOST_ID_HEADER];
    if (!matches(hostId, hostIdPattern)) return undefined;
    const { authToken } = this.#credentials;
    const token = bearerOf(request);
    const isValid = authToken ? safeEqual(token, authToken) : this.#keys.isHostToken(token, hostId);
    return isValid ? hostId : undefined;
  }

  #route(request: IncomingMessage, body: Body): object {
    const { method, url = '' } = request;
    if (method === 'POST' && url === '/host/sessions') return this.#issueToken(body);
    const [, scope, shortcode, action = ''] = shortcodesPath.exec(url) ?? [];
    if (!scope) throw new Refusal(404, 'not_found');
    const caller = this.#authorize(request, scope);
    if (!shortcode) {
      if (method !== 'POST') throw new Refusal(404, 'not_found');
      return describe(this.#register(caller ?? body.hostId, body));
    }
    const share = this.#directory.find(shortcode);
    if (!share || (caller && caller !== share.hostId)) throw new Refusal(404, 'unknown_shortcode');
    switch (`${method} ${action}`) {
      case 'DELETE ':
        return { revoked: true, closedConnections: this.#directory.remove(share) };
      case 'POST /renew':
        share.expiresAt = endAfter(share.expiresAt, body.extendMs ?? DEFAULT_EXTENSION_MS);
        return describe(share);
      case 'PUT /rotate-token':
        share.shareToken = randomToken();
        return { ...describe(share), closedConnections: disconnectVisitors(share) };
      default:
        throw new Refusal(404, 'not_found');
    }
  }

  /** Returns the calling host, or undefined for the operator. */
  #authorize(request: IncomingMessage, scope: string): string | undefined {
    if (scope === 'admin') {
      const { adminToken } = this.#credentials;
      if (adminToken && safeEqual(bearerOf(request), adminToken)) return undefined;
      throw new Refusal(401, 'invalid_admin_token');
    }
    const hostId = this.authenticateHost(request);
    if (!hostId) throw new Refusal(401, 'invalid_host_token');
    return hostId;
  }

  #issueToken({ hostId }: Body): object {
    if (this.#credentials.authToken) throw new Refusal(403, 'private_relay');
    if (!matches(hostId, hostIdPattern)) throw new Refusal(400, 'invalid_host_id');
    return { authToken: this.#keys.hostToken(hostId) };
  }

  #register(hostId: unknown, body: Body): Share {
    const directory = this.#directory;
    if (typeof hostId !== 'string' || !directory.tunnels.has(hostId)) {
      throw new Refusal(409, 'host_not_connected');
    }
    const { appPath, shortcode = this.#keys.shortcode(hostId), shareToken = randomToken() } = body;
    if (!matches(appPath, appPathPattern)) throw new Refusal(400, 'invalid_app_path');
    if (!matches(shareToken, shareTokenPattern)) throw new Refusal(400, 'invalid_share_token');
    if (typeof shortcode !== 'string' || !this.#keys.isShortcodeOf(shortcode, hostId)) {
      throw new Refusal(409, 'shortcode_unavailable');
    }
    const expiresAt = endAfter(Date.now(), body.ttlMs ?? DEFAULT_TTL_MS);
    const known = directory.find(shortcode);
    if (known) {
      if (known.hostId !== hostId) throw new Refusal(409, 'shortcode_unavailable');
      return Object.assign(known, { appPath, shareToken, expiresAt });
    }
    const isFull =
      directory.shareCount >= MAX_SHARES ||
      directory.sharesOf(hostId).length >= MAX_SHARES_PER_HOST;
    if (isFull) throw new Refusal(429, 'too_many_shares');
    const connections = { visitors: new Map(), downloads: new Set<never>() };
    const share = { shortcode, shareToken, hostId, appPath, expiresAt, ...connections };
    directory.add(share);
    return share;
  }
}

function describe({ shortcode, shareToken, hostId, appPath, expiresAt }: Share) {
  return { shortcode, shareToken, hostId, appPath, expiresAt };
}

function endAfter(start: number, durationMs: unknown): number {
  if (typeof durationMs !== 'number' || !(durationMs > 0)) {
    throw new Refusal(400, 'invalid_lifetime');
  }
  return Math.min(start + Math.ceil(durationMs), Date.now() + MAX_TTL_MS);
}

async function readBody(request: IncomingMessage): Promise<Body> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Refusal(413, 'body_too_large');
    chunks.push(chunk);
  }
  return { ...JSON.parse(Buffer.concat(chunks).toString() || '{}') };
}

const bearerOf = ({ headers }: IncomingMessage) =>
  /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? '';

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}
