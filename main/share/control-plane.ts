// The host's calls to the relay's HTTP API.
import { setTimeout as sleep } from 'node:timers/promises';
import {
  HOST_ID_HEADER,
  type ShortcodeGrant,
  type ShortcodeRequest,
} from '@kivostrell/share-relay/protocol';
import { z } from 'zod';
import { isText, parseRecord } from '../../contracts/records.ts';
import { proxiedFetch } from '../core/network.ts';
import { buildTunnelHttpOrigin, type ShareHostConfig } from './config.ts';

const CALL_TIMEOUT_MS = 10_000;
/** The relay may not have seen the tunnel yet. */
const NOT_CONNECTED_WAITS_MS = [250, 500, 1000, 2000];

// The shortcode becomes part of links and pages, so the relay's word is not taken for it.
const grantSchema = z.object({
  shortcode: z.string().regex(/^[\w-]{12}$/),
  shareToken: z.string().min(1),
  expiresAt: z.number(),
});

interface Reply {
  /** How far the relay's clock is ahead of this computer's. */
  clockLeadMs: number;
  ok: boolean;
  status: number;
  text: string;
  body: Record<string, unknown>;
}

export class ControlPlane {
  readonly #config: ShareHostConfig;
  #hostToken: string | undefined;
  #minting: Promise<string> | undefined;

  constructor(config: ShareHostConfig) {
    this.#config = config;
  }

  /** The configured host token, or else a new one from the relay. */
  async renewHostToken(): Promise<string> {
    if (this.#config.authToken) return this.#config.authToken;
    this.#minting ??= this.#mint().finally(() => {
      this.#minting = undefined;
    });
    return this.#minting;
  }

  async register(request: Omit<ShortcodeRequest, 'hostId'>): Promise<ShortcodeGrant> {
    const send = () => this.#call('POST', '', { hostId: this.#config.hostId, ...request });
    let reply = await send();
    for (const waitMs of NOT_CONNECTED_WAITS_MS) {
      if (reply.status !== 409 || reply.body.error !== 'host_not_connected') break;
      await sleep(waitMs);
      reply = await send();
    }
    return readGrant('shortcode register', reply);
  }

  async renew(shortcode: string, extendMs?: number): Promise<ShortcodeGrant> {
    const reply = await this.#call('POST', `/${shortcode}/renew`, { extendMs });
    return readGrant('shortcode renew', reply);
  }

  async rotateToken(shortcode: string): Promise<ShortcodeGrant & { closedConnections: number }> {
    const reply = await this.#call('PUT', `/${shortcode}/rotate-token`);
    return { ...readGrant('token rotation', reply), closedConnections: readClosedCount(reply) };
  }

  /** Resolves, with the number of visitors cut off, once the relay no longer has the shortcode. */
  async revoke(shortcode: string): Promise<number> {
    const reply = await this.#call('DELETE', `/${shortcode}`);
    if (!reply.ok && reply.status !== 404) throw failure('shortcode revoke', reply);
    return readClosedCount(reply);
  }

  async #mint(): Promise<string> {
    const reply = await this.#fetch('POST', '/host/sessions', { hostId: this.#config.hostId });
    if (!reply.ok) {
      throw new Error(`share-host-runtime: host auth bootstrap failed status=${reply.status}`);
    }
    const { authToken } = reply.body;
    if (!isText(authToken)) {
      throw new Error('share-host-runtime: malformed host auth bootstrap response');
    }
    this.#hostToken = authToken;
    return authToken;
  }

  async #call(method: string, path: string, body?: object): Promise<Reply> {
    const { adminToken, authToken, hostId } = this.#config;
    const send = (scope: string, token: string) =>
      this.#fetch(method, `/${scope}/shortcodes${path}`, body, {
        authorization: `Bearer ${token}`,
        [HOST_ID_HEADER]: hostId,
      });
    if (adminToken) return send('admin', adminToken);
    const reply = await send('host', this.#hostToken ?? (await this.renewHostToken()));
    const hasLapsed = !authToken && reply.body.error === 'invalid_host_token';
    return hasLapsed ? send('host', await this.renewHostToken()) : reply;
  }

  async #fetch(method: string, path: string, body?: object, headers = {}): Promise<Reply> {
    const origin = buildTunnelHttpOrigin(this.#config.tunnelUrl);
    try {
      const response = await proxiedFetch(origin + path, {
        method,
        headers: { ...headers, 'content-type': 'application/json' },
        body: body && JSON.stringify(body),
        signal: AbortSignal.timeout(CALL_TIMEOUT_MS),
      });
      const clockLeadMs = readClockLead(response.headers.get('date'));
      const text = await response.text();
      const { ok, status } = response;
      return { clockLeadMs, ok, status, text, body: parseRecord(text) ?? {} };
    } catch (cause) {
      throw new Error(`share-host-runtime: the relay at ${origin} cannot be reached`, { cause });
    }
  }
}

function readGrant(what: string, reply: Reply): ShortcodeGrant {
  if (!reply.ok) throw failure(what, reply);
  const { data } = grantSchema.safeParse(reply.body);
  if (!data) throw new Error(`share-host-runtime: malformed ${what} response`);
  return { ...data, expiresAt: data.expiresAt - reply.clockLeadMs };
}

/** Without it, a share would end at once on a computer whose clock is a day ahead. */
function readClockLead(date: string | null): number {
  const leadMs = Date.parse(date ?? '') - Date.now();
  // A smaller difference is the time that the reply took.
  return Math.abs(leadMs) > CALL_TIMEOUT_MS ? leadMs : 0;
}

const readClosedCount = ({ body: { closedConnections } }: Reply) =>
  typeof closedConnections === 'number' ? closedConnections : 0;

function failure(what: string, { status, text, body }: Reply): Error {
  const fields = ['error', 'message'].filter((name) => typeof body[name] === 'string');
  const detail =
    fields.map((name) => ` ${name}=${body[name]}`).join('') ||
    (text && ` body=${text.slice(0, 200)}`);
  return new Error(`share-host-runtime: ${what} failed status=${status}${detail}`);
}
