// Serves our own pages to the shell window, from the page build or from the development server.
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, join, normalize, sep } from 'node:path';
import { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import type { Session } from '@kivostrell/desktop-runtime/interface';

export const SHELL_SCHEME = 'kivoshell';
const origin = `${SHELL_SCHEME}://desktop`;
export const SHELL_PAGE = `${origin}/index.html`;
/** Our own pages that may lie in the shell page as frames. Only these reach the main process. */
export const SHELL_SUB_FRAMES: readonly string[] = [`${origin}/chat.html`];

const buildFolder = fileURLToPath(new URL('../../build/pages/', import.meta.url));
const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** Set by `npm run dev`: pages then come from there and renew themselves as their sources change. */
export const getDevServerUrl = () => process.env.KIVOSTRELL_DEV_SERVER_URL || undefined;

export function isShellAddress(url: string): boolean {
  const address = url.replace(/[?#].*$/s, '');
  return address === SHELL_PAGE || SHELL_SUB_FRAMES.includes(address);
}

export function serveShellPages(session: Session): void {
  session.handleScheme(SHELL_SCHEME, (request) => {
    const { pathname, search } = new URL(request.url);
    const devServer = getDevServerUrl();
    return devServer
      ? fetch(new URL(pathname + search, devServer), { headers: request.headers })
      : answerFromBuild(pathname);
  });
}

async function answerFromBuild(pathname: string): Promise<Response> {
  const file = normalize(join(buildFolder, decodeURIComponent(pathname)));
  if (!file.startsWith(buildFolder) || file.endsWith(sep)) return notFound();
  const info = await stat(file).catch(() => undefined);
  if (!info?.isFile()) return notFound();
  return new Response(Readable.toWeb(createReadStream(file)) as ReadableStream, {
    headers: {
      'content-type': contentTypes[extname(file)] ?? 'application/octet-stream',
      'content-length': String(info.size),
      // The build puts a hash of the content into the names of all assets.
      'cache-control': pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
    },
  });
}

const notFound = () => new Response('Not found', { status: 404 });
