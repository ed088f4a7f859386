// A loopback route between an outside agent and an Anthropic-compatible gateway. The agent gets a
// placeholder key and a model name that it accepts; the real ones stay in this process.
import { randomInt } from 'node:crypto';
import { Hono } from 'hono';
import { withoutEndSlashes } from '../../contracts/end-slashes.ts';
import { type AnthropicProxyTarget, forwardAnthropicCompatibleRequest } from './forward.ts';
import { safeAnthropicProxyUserId } from './sanitize-body.ts';

/** A session whose request reaches this size is too large to resume. */
export const AUTHORING_RESUME_REQUEST_BYTE_LIMIT = 800_000;

export const routePrefix = '/api/anthropic-compatible-proxy';
/** Counted from a target's last use. */
const targetIdleMs = 2 * 3_600_000;

interface RequestSizeRecord {
  lastProxyRequestBytes: number;
  lastProxyRequestAt: string;
  proxyRequestOverflowAt?: string;
  proxyRequestOverflowBytes?: number;
}

interface AnthropicProxyHost {
  /** The port on which the server really listens. */
  getPort(): number;
  updateSdkSessionMeta(appId: string, patch: RequestSizeRecord): unknown;
}

type GatewayRoute = { [Field in keyof AnthropicProxyTarget]?: string | undefined };

interface ProxiedOptions {
  env?: NodeJS.ProcessEnv | undefined;
  settingSources?: string[] | undefined;
}

interface ProxyEnabledEvent {
  kind: 'anthropic_compat_proxy_enabled';
  runId: string | undefined;
  appId: string | undefined;
  host: string | null;
  settingSources: string[];
}

/** True for every host but Anthropic's own, a sidecar on loopback included. */
export function shouldUseAnthropicCompatProxy(baseUrl: string | undefined): boolean {
  const url = URL.parse(baseUrl ?? '');
  if (!url?.host || url.pathname.startsWith(routePrefix)) return false;
  return !/(^|\.)anthropic\.com$/.test(url.host);
}

/** The variables that give an agent a made-up account, so that it sends no real one to a gateway. */
export function syntheticIdentityEnv(seed: string) {
  const id = safeAnthropicProxyUserId(seed);
  return {
    CLAUDE_CODE_ACCOUNT_UUID: id,
    CLAUDE_CODE_USER_EMAIL: `${id}@kivostrell.invalid`,
    CLAUDE_CODE_ORGANIZATION_UUID: 'kivostrell-local',
    ENABLE_TOOL_SEARCH: 'false',
  };
}

export class AnthropicProxy {
  /** Mount with `app.route('/', proxy.routes)`. */
  readonly routes = new Hono().all(`${routePrefix}/:token/*`, ({ req }) =>
    this.#handle(req.raw, req.param('token')),
  );
  readonly #host: AnthropicProxyHost;
  readonly #targets = new Map<string, { target: AnthropicProxyTarget; expiry: NodeJS.Timeout }>();

  constructor(host: AnthropicProxyHost) {
    this.#host = host;
  }

  /**
   * Returns the base URL and key to give the agent. An agent that lives on between turns keeps
   * them: pass its `token` again with each turn, which also brings an expired target back.
   */
  createAnthropicCompatProxyTarget(route: GatewayRoute) {
    const { token = createToken(), apiKey = '', runId = '', model = '', appId = '' } = route;
    const baseUrl = withoutEndSlashes((route.baseUrl ?? '').trim());
    clearTimeout(this.#targets.get(token)?.expiry);
    this.#targets.set(token, {
      target: { token, baseUrl, apiKey, runId, model, appId },
      expiry: setTimeout(() => this.#targets.delete(token), targetIdleMs).unref(),
    });
    return {
      token,
      baseUrl: `http://127.0.0.1:${this.#host.getPort()}${routePrefix}/${token}`,
      apiKey: `proxy-${token}`,
    };
  }

  /** Points agent options at a new target. Does nothing if the route needs no proxy. */
  applyAnthropicCompatProxyToSdkOptions(
    options: ProxiedOptions | undefined,
    route: GatewayRoute & {
      upstreamModel?: string | undefined;
      onEnabled?(event: ProxyEnabledEvent): void;
    },
  ): ProxyEnabledEvent | undefined {
    const { baseUrl = '', apiKey, runId, appId } = route;
    if (!options || !apiKey || !shouldUseAnthropicCompatProxy(baseUrl)) return undefined;
    const model = route.upstreamModel || route.model;
    const proxied = this.createAnthropicCompatProxyTarget({ ...route, model });
    // With an account token set, the agent can bypass the base URL.
    const { ANTHROPIC_AUTH_TOKEN: _accountToken, ...env } = options.env ?? {};
    options.env = {
      ...env,
      ...syntheticIdentityEnv(proxied.token),
      ANTHROPIC_BASE_URL: proxied.baseUrl,
      ANTHROPIC_API_KEY: proxied.apiKey,
    };
    // The user's global settings could override these credentials.
    options.settingSources = ['project'];
    const event: ProxyEnabledEvent = {
      kind: 'anthropic_compat_proxy_enabled',
      runId,
      appId,
      host: URL.parse(baseUrl)?.host ?? null,
      settingSources: options.settingSources,
    };
    try {
      route.onEnabled?.(event);
    } catch (error) {
      console.warn('[anthropic-proxy] onEnabled failed:', error);
    }
    return event;
  }

  #handle(request: Request, token: string): Response | Promise<Response> {
    const entry = this.#targets.get(token);
    if (!entry?.target.baseUrl || !entry.target.apiKey) {
      return Response.json({ error: 'unknown Anthropic-compatible proxy target' }, { status: 404 });
    }
    const { target, expiry } = entry;
    expiry.refresh();
    const path = new URL(request.url).pathname.slice(routePrefix.length).replace(/^\/[^/]*/, '');
    return forwardAnthropicCompatibleRequest(request, path, target, (bytes) =>
      this.#recordSize(target.appId, bytes),
    );
  }

  #recordSize(appId: string, bytes: number): void {
    if (!appId) return;
    const at = new Date().toISOString();
    const overflow = { proxyRequestOverflowAt: at, proxyRequestOverflowBytes: bytes };
    try {
      this.#host.updateSdkSessionMeta(appId, {
        lastProxyRequestBytes: bytes,
        lastProxyRequestAt: at,
        ...(bytes >= AUTHORING_RESUME_REQUEST_BYTE_LIMIT && overflow),
      });
    } catch (error) {
      console.warn('[anthropic-proxy] the request size was not recorded:', error);
    }
  }
}

/** A token guards a real key, so its random part comes from the secure generator. */
function createToken(): string {
  const random = Array.from({ length: 10 }, () => randomInt(36).toString(36)).join('');
  return `${Date.now().toString(36)}-${random}`;
}
