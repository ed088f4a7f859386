// Serves our own pages to the shell window, from the page build or from the development server.
import { fileURLToPath } from 'node:url';
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { findFileInside, serveFile } from '../app-content/files.ts';
import { APP_FRAMES_ADDRESS, SHELL_SCHEME } from '../core/shell-address.ts';
import { answerFromStorage } from './page-storage.ts';
import { shellWindowPorts } from './ports.ts';

const buildFolder = fileURLToPath(new URL('../../build/pages/', import.meta.url));

/** Set by `npm run dev`: pages are then served from there, with hot reload. */
export const getDevServerUrl = () => process.env.KIVOSTRELL_DEV_SERVER_URL || undefined;

export function serveShellPages(session: Session): void {
  session.handleScheme(SHELL_SCHEME, async (request) => {
    if (request.url.startsWith(APP_FRAMES_ADDRESS)) return shellWindowPorts.serveAppFrame(request);
    const { pathname, search } = new URL(request.url);
    const stored = await answerFromStorage(pathname, request);
    if (stored) return stored;
    const devServer = getDevServerUrl();
    if (!devServer) return answerFromBuild(pathname, request);
    // Appended, not resolved: as a relative URL, `//HOST/x` would name another server.
    return fetch(new URL(devServer).origin + pathname + search, { headers: request.headers });
  });
}

async function answerFromBuild(pathname: string, request: Request): Promise<Response> {
  const file = await findFileInside(buildFolder, [decodeURIComponent(pathname)]);
  if (!file) return new Response('Not found', { status: 404 });
  // A framed app could otherwise navigate to a second shell, which would write the same storage.
  if (file.endsWith('index.html')) return serveFile(file, request, { 'x-frame-options': 'DENY' });
  // The build puts a hash of the content into the names of all assets.
  const isAsset = pathname.startsWith('/assets/');
  return serveFile(
    file,
    request,
    isAsset ? { 'cache-control': 'max-age=31536000, immutable' } : {},
  );
}
