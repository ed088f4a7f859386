// Serves `kivostrell://apps/<app id>/<path>` and `kivostrell://libs/<file>` to the pages of apps.
import { readFile } from 'node:fs/promises';
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { buildAppCspHeader } from '../../contracts/page-runtime/page-policy.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { resolveIncomingPreview } from '../app-home/incoming-previews.ts';
import { getCustomLibrariesFolder } from '../host-services/custom-libraries.ts';
import { getSharedLibrary, sharedLibraryFolder } from '../host-services/shared-libraries.ts';
import { parseContentAddress } from './address.ts';
import { assembleAppHtml } from './app-page.ts';
import { contentTypeOf, findFileInside, serveFile } from './files.ts';
import { APP_CONTENT_SCHEMES } from './schemes.ts';

const appHeaders = {
  // Applies to all of an app's documents, including those served unmodified from its folder.
  'content-security-policy': buildAppCspHeader(),
  // Keeps other apps from even embedding or running these files.
  'cross-origin-resource-policy': 'same-origin',
};
const libraryHeaders = {
  'access-control-allow-origin': '*',
  'cross-origin-resource-policy': 'cross-origin',
};

export function serveAppContent(session: Session): void {
  for (const { name } of APP_CONTENT_SCHEMES) session.handleScheme(name, handleAppContentRequest);
}

export async function handleAppContentRequest(request: Request): Promise<Response> {
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405);
  const address = parseContentAddress(request.url);
  if (!address) return refuse(404);
  return address.host === 'libs'
    ? serveLibrary(address.path, request)
    : serveAppFile(address.appId, address.path, request);
}

async function serveAppFile(appId: string, path: string[], request: Request): Promise<Response> {
  const folder = resolveIncomingPreview(appId) ?? resolveAppRuntimeDirPath(appId);
  const file = folder && (await findFileInside(folder, path));
  if (!file) return refuse(404);
  if (path.join('/') !== 'index.html') return serveFile(file, request, appHeaders);
  const page = await assembleAppHtml(await readFile(file, 'utf8'), folder);
  return new Response(page, {
    headers: {
      ...appHeaders,
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-cache',
    },
  });
}

async function serveLibrary(path: string[], request: Request): Promise<Response> {
  const [first = '', ...rest] = path;
  if (first === 'custom') {
    const file = await findFileInside(getCustomLibrariesFolder(), rest);
    return file ? serveFile(file, request, libraryHeaders) : refuse(404);
  }
  const loaded = rest.length === 0 ? await getSharedLibrary(first) : undefined;
  if (loaded) {
    return new Response(loaded as Uint8Array<ArrayBuffer>, {
      headers: {
        ...libraryHeaders,
        'content-type': contentTypeOf(first),
        // Library file names include their version, so they can be cached forever.
        'cache-control': 'max-age=31536000, immutable',
      },
    });
  }
  const file = await findFileInside(sharedLibraryFolder, path);
  return file ? serveFile(file, request, libraryHeaders) : refuse(404);
}

function refuse(status: number): Response {
  return new Response(null, { status });
}
