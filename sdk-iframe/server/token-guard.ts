// Every local process can reach a loopback port, also another user's, and can claim any Origin.
import { timingSafeEqual } from 'node:crypto';
import type { MiddlewareHandler } from 'hono';
import { routePrefix as modelProxyPrefix } from '../model-proxy/anthropic-proxy.ts';
import type { ServerContext } from './context.ts';

/** Previews must not learn the token, assets hold no data, and the proxy has tokens of its own. */
const openPrefixes = ['/apps/', '/assets/', `${modelProxyPrefix}/`];

export function guardToken({ token }: Pick<ServerContext, 'token'>): MiddlewareHandler {
  const expected = Buffer.from(token);
  return async (c, next) => {
    const { path } = c.req;
    if (openPrefixes.some((prefix) => path.startsWith(prefix))) return next();
    const bearer = /^Bearer (.+)$/.exec(c.req.header('Authorization') ?? '')?.[1];
    // A frame cannot send a header, so the chat page has the token in its address.
    const given = Buffer.from((path === '/' ? c.req.query('token') : bearer) ?? '');
    if (given.length === expected.length && timingSafeEqual(given, expected)) return next();
    return c.json({ error: 'the token is missing or wrong' }, 401);
  };
}
