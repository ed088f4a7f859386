import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import type { ServerContext } from '../server/context.ts';

/** Previews of apps, and the built chat page at the root. */
export function pageRoutes({ config, installedApps }: ServerContext): Hono {
  return new Hono()
    .get('/apps/:appId/:path{.*}', async (c, next) => {
      const { appId, path } = c.req.param();
      const file = installedApps.resolvePreviewFilePath(appId, path || undefined);
      if (!file) return c.notFound();
      // The files change with every repair.
      c.header('Cache-Control', 'no-store');
      return serveStatic({ path: file })(c, next);
    })
    .get(
      '/*',
      async (c, next) => {
        await next();
        // The build puts a hash of the content into the names of all assets.
        const isAsset = c.res.ok && c.req.path.startsWith('/assets/');
        c.header('Cache-Control', isAsset ? 'max-age=31536000, immutable' : 'no-cache');
      },
      serveStatic({ root: config.chatPageDir }),
    );
}
