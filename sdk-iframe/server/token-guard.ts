// Every local process can reach a loopback port, also another user's, and can claim any Origin.
import { timingSafeEqual } from 'node:crypto';
import type { Context, MiddlewareHandler, Next } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { previewTokenOf } from '../../contracts/authoring/preview-address.ts';
import { routePrefix as modelProxyPrefix } from '../model-proxy/anthropic-proxy.ts';
import type { ServerContext } from './context.ts';

/** Assets hold no data, and the proxy has tokens of its own. */
const openPrefixes = ['/assets/', `${modelProxyPrefix}/`];

export function guardToken({ token }: Pick<ServerContext, 'token'>): MiddlewareHandler {
  const previewToken = previewTokenOf(token);
  return async (c, next) => {
    const { path } = c.req;
    if (openPrefixes.some((prefix) => path.startsWith(prefix))) return next();
    if (path.startsWith('/apps/')) return guardPreview(c, next, previewToken);
    const bearer = /^Bearer (.+)$/.exec(c.req.header('Authorization') ?? '')?.[1];
    // A frame cannot send a header, so the chat page has the token in its address.
    return matches(path === '/' ? c.req.query('token') : bearer, token) ? next() : refuse(c);
  };
}

/** A page's own files are requested without a query, so the token has to travel in a cookie. */
function guardPreview(c: Context, next: Next, previewToken: string) {
  const { port, pathname } = new URL(c.req.url);
  // All ports of a host share their cookies.
  const name = `preview-${port}`;
  if (matches(c.req.query('preview_token'), previewToken)) {
    // In the shell's frame this is a third-party cookie.
    const crossSite = { sameSite: 'None', secure: true, partitioned: true } as const;
    setCookie(c, name, previewToken, { path: '/apps/', httpOnly: true, ...crossSite });
    return c.redirect(pathname, 303);
  }
  return matches(getCookie(c, name), previewToken) ? next() : refuse(c);
}

function matches(given: string | undefined, token: string): boolean {
  const [bytes, expected] = [Buffer.from(given ?? ''), Buffer.from(token)];
  return bytes.length === expected.length && timingSafeEqual(bytes, expected);
}

const refuse = (c: Context) => c.json({ error: 'the token is missing or wrong' }, 401);
