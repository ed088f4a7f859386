// Serves `kivostrell://apps/<app id>/<path>` and `kivostrell://libs/<file>` to the pages of apps.
import { statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { onRefused } from '../app-access/consent.ts';
import { rememberAddedHead } from '../app-home/added-head.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getCustomLibrariesFolder } from '../host-services/custom-libraries.ts';
import { getSharedLibrary, sharedLibraryFolder } from '../host-services/shared-libraries.ts';
import { parseContentAddress } from './address.ts';
import type { HostElements } from './app-page.ts';
import {
  COMPONENT_PAGE_MOUNT,
  componentFolder,
  findComponentPage,
  resolveComponentOverlayFile,
} from './component-overlays.ts';
import { findOtherEntryPage } from './entry-page.ts';
import { contentTypeOf, findFileInside, pageContentTypes, serveFile } from './files.ts';
import { findLoadedPage } from './loaded-pages.ts';
import { buildMediaPolicyHeader } from './media-policy.ts';
import { buildNetworkHeaders, findRefused, networkRightsOf, REFUSALS } from './network-policy.ts';
import { APP_CONTENT_SCHEMES } from './schemes.ts';
import { readServedManifest, resolveServedFolder } from './served-folder.ts';

const appHeaders = {
  // Keeps other apps from even embedding or running these files.
  'cross-origin-resource-policy': 'same-origin',
};
const libraryHeaders = {
  'access-control-allow-origin': '*',
  'cross-origin-resource-policy': 'cross-origin',
};
const overlayContentTypes = {
  ...pageContentTypes,
  '.bin': 'application/octet-stream',
  '.data': 'application/octet-stream',
};

/** An empty page of an app's origin, from which its web storage can be read. */
export const BLANK_PAGE = '.blank';

/** Where a session's pages get an app's files from. */
interface AppSource {
  resolveFolder(appId: string): string;
  /** The entry page of an app that has none on disk. The caller may know only an older version. */
  findPage?(appId: string): string | undefined;
  hostElements?: HostElements;
  /** Gets the address of each request that the page was refused because its network is held. */
  onRefused?(appId: string, address: string): void;
}

const viewSource: AppSource = {
  resolveFolder: resolveServedFolder,
  findPage: findLoadedPage,
  onRefused,
};

export function serveAppContent(session: Session, source = viewSource): void {
  for (const { name } of APP_CONTENT_SCHEMES) {
    session.handleScheme(name, (request) => handleAppContentRequest(request, source));
  }
}

export async function handleAppContentRequest(
  request: Request,
  source = viewSource,
): Promise<Response> {
  const address = parseContentAddress(request.url);
  if (request.method === 'POST' && address?.host === 'apps' && address.path.join() === REFUSALS) {
    return takeRefusal(address.appId, request, source);
  }
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405);
  if (!address) return refuse(404);
  if (request.headers.has('service-worker')) return replaceServiceWorker();
  return address.host === 'libs'
    ? serveLibrary(address.path, request)
    : serveAppFile(address.appId, address.path, request, source);
}

async function takeRefusal(appId: string, request: Request, { onRefused }: AppSource) {
  // A request of the page itself could name a harmless server.
  const isReport = request.headers.get('sec-fetch-dest') === 'report';
  const refused = isReport && findRefused(await request.text());
  if (refused) onRefused?.(appId, refused);
  return new Response(null, { status: 204 });
}

async function serveAppFile(
  appId: string,
  path: string[],
  request: Request,
  source: AppSource,
): Promise<Response> {
  if (path.join('/') === BLANK_PAGE) return answerBlankPage();
  const folder = source.resolveFolder(appId);
  const file = await findFileInside(folder, path);
  const isPage = /\.html?$/i.test(path.join('/'));
  const network = networkRightsOf(appId, folder);
  const headers = {
    ...appHeaders,
    ...buildNetworkHeaders(appId, network),
    ...(isPage && buildMediaPolicyHeader(appId, folder)),
  };
  const isEntry =
    path.join('/') === 'index.html' || (isPage && path.join('/') === findOtherEntryPage(folder));
  if (!isEntry) {
    const found = file ?? (await findComponentFile(folder, path));
    return found ? serveFile(found, request, headers) : refuse(404);
  }
  const html = file ? await readFile(file, 'utf8') : source.findPage?.(appId);
  if (html === undefined) return refuse(404);
  // Loaded with the first app: it holds the fonts and styles of app pages.
  const { assembleAppHtml } = await import('./app-page.ts');
  const { hostElements: host } = source;
  const served = await assembleAppHtml(html, folder, { network, host });
  rememberAddedHead(appId, path.join('/'), html, served);
  return new Response(served, {
    headers: {
      ...headers,
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-cache',
    },
  });
}

async function findComponentFile(appFolder: string, path: string[]): Promise<string | undefined> {
  const manifest = readServedManifest(appFolder);
  const userDataPath = getUserDataDir();
  const [mount, ...rest] = path;
  const page = mount === COMPONENT_PAGE_MOUNT ? findComponentPage(manifest) : undefined;
  if (page) return findFileInside(componentFolder(userDataPath, page.component), rest);
  return resolveComponentOverlayFile({
    path: path.join('/'),
    manifest,
    userDataPath,
    contentTypes: overlayContentTypes,
    fileExists: (file) => statSync(file, { throwIfNoEntry: false })?.isFile() ?? false,
  })?.filePath;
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

/**
 * Apps get no service workers: one could answer a reload with a page that has no network policy. This
 * takes its place, also that of an installed one, and removes itself. A refusal would raise errors in
 * apps that don't expect it.
 */
function replaceServiceWorker(): Response {
  const source = `oninstall = () => skipWaiting();
onactivate = () => registration.unregister();`;
  return new Response(source, { headers: { 'content-type': 'text/javascript' } });
}

export function answerBlankPage(): Response {
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    // The desktop's own script connects to its server.
    'content-security-policy': "default-src 'none'; connect-src 'self'",
    'cache-control': 'no-store',
  };
  return new Response('<!doctype html><title></title>', { headers });
}

function refuse(status: number): Response {
  return new Response(null, { status });
}
