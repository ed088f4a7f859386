// The API starts agents and the chat page holds a model key, so no other web page may reach them:
// neither a site in the user's browser, nor one that rebinds its name to loopback, nor a preview.
import type { MiddlewareHandler } from 'hono';
import {
  isPreviewHostname,
  PREVIEW_LIBRARIES_PATH,
  previewHostname,
} from '../../contracts/authoring/preview-address.ts';
import { API_HOSTNAME, SHELL_ORIGINS } from '../../contracts/authoring/server-routes.ts';
import type { ServerContext } from './context.ts';

/**
 * A page on the web may have told the agent what to write, and have the preview send away what the user has given
 * for the app. Once it is installed, the user is asked.
 */
const ownFilesOnly = "default-src 'self' data: blob: 'unsafe-inline' 'wasm-unsafe-eval'";

export function guardOrigins(context: Pick<ServerContext, 'port'>): MiddlewareHandler {
  return async (c, next) => {
    const isPreview = c.req.path.startsWith('/apps/');
    const apiHost = `${API_HOSTNAME}:${context.port}`;
    const { host = '', origin } = c.req.header();
    const ownHost = isPreview ? `${previewHostOf(c.req.path, host)}:${context.port}` : apiHost;
    const isAllowedOrigin = [undefined, ...SHELL_ORIGINS, `http://${host}`].includes(origin);
    if (!isAllowedOrigin || (host !== ownHost && host !== apiHost)) {
      return c.json({ error: 'forbidden host or origin' }, 403);
    }
    if (host !== ownHost) {
      const { pathname, search } = new URL(c.req.url);
      return c.redirect(`http://${ownHost}${pathname}${search}`, 307);
    }

    if (c.req.method === 'OPTIONS') {
      c.res = c.body(null, 204, {
        'Access-Control-Allow-Methods': 'GET, POST',
        'Access-Control-Allow-Headers': 'Authorization, Content-Type, Last-Event-ID',
      });
    } else {
      await next();
    }
    if (origin) c.header('Access-Control-Allow-Origin', origin);
    c.header('Vary', 'Origin');
    c.header('X-Content-Type-Options', 'nosniff');
    // An app may frame its own pages.
    const ancestors = [...(isPreview ? ["'self'"] : []), ...SHELL_ORIGINS].join(' ');
    c.header('Content-Security-Policy', `frame-ancestors ${ancestors}`, { append: true });
    if (!isPreview) return;
    // Another app could otherwise run a preview's scripts.
    c.header('Cross-Origin-Resource-Policy', 'same-origin');
    c.header('Content-Security-Policy', ownFilesOnly, { append: true });
    // The same for links, in newer browsers.
    c.header('Connection-Allowlist', '(response-origin)');
  };
}

/** All previews share the libraries. */
function previewHostOf(path: string, host: string): string {
  const { hostname = '' } = URL.parse(`http://${host}`) ?? {};
  if (path.startsWith(PREVIEW_LIBRARIES_PATH) && isPreviewHostname(hostname)) return hostname;
  return previewHostname(path.split('/')[2] ?? '');
}
