import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { PREVIEW_LIBRARIES_PATH } from '../../contracts/authoring/preview-address.ts';
import { readAppV2Manifest } from '../../contracts/package/app-dir-reader.ts';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import {
  generateSharedLibScriptTags,
  sharedLibraryUrl,
} from '../../contracts/shared-libs/script-tags.ts';
import { validateSharedLibs } from '../../contracts/shared-libs/validate-shared-libs.ts';
import type { ServerContext } from '../server/context.ts';

/** Previews of apps, and the built chat page at the root. */
export function pageRoutes({ config, installedApps }: ServerContext): Hono {
  return new Hono()
    .get(
      `${PREVIEW_LIBRARIES_PATH}*`,
      serveStatic({
        root: config.sharedLibraryDir,
        rewriteRequestPath: (path) => path.slice(PREVIEW_LIBRARIES_PATH.length - 1),
      }),
    )
    .get('/apps/:appId/:path{.*}', async (c, next) => {
      const { appId, path } = c.req.param();
      const file = installedApps.resolvePreviewFilePath(appId, path || undefined);
      if (!file) return c.notFound();
      // The files change with every repair.
      c.header('Cache-Control', 'no-store');
      const page = file.endsWith('.html') && (await addHostElements(file));
      return page ? c.html(page) : serveStatic({ path: file })(c, next);
    })
    .get(
      '/*',
      async (c, next) => {
        await next();
        // The build puts a hash of the content into the names of all assets. The page's own
        // address holds the token, which must stay out of the browser's cache.
        const isAsset = c.res.ok && c.req.path.startsWith('/assets/');
        c.header('Cache-Control', isAsset ? 'max-age=31536000, immutable' : 'no-store');
      },
      serveStatic({ root: config.chatPageDir }),
    );
}

/** The page with what its host gives it, and its manifest's libraries; undefined without a manifest. */
async function addHostElements(file: string): Promise<string | undefined> {
  const manifest = readAppV2Manifest(dirname(file));
  if (!manifest) return undefined;
  const { resolved } = validateSharedLibs(manifest.shared_libs);
  const { buildPreviewElements } = await import('./preview-bridge.ts');
  const tags = generateSharedLibScriptTags(resolved.map(({ id }) => id)).join('');
  const html = await readFile(file, 'utf8');
  const libraries = tags.replaceAll(sharedLibraryUrl(''), PREVIEW_LIBRARIES_PATH);
  return placeInHead(html, buildPreviewElements(manifest) + libraries);
}
