// Serves the public files of shared apps, to the relay's streams and to the local link.
import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { basename } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';
import { SHORTCODE_HEADER } from '@kivostrell/share-relay/protocol';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { generateAccentStyleBlock } from '../../contracts/theme/style-blocks.ts';
import { isNetworkOff } from '../app-access/allowed-capabilities.ts';
import { contentTypeOf, serveFile } from '../app-content/files.ts';
import type { ActiveShare } from './active-share.ts';
import {
  CONCURRENCY_503_BODY,
  CONCURRENCY_RETRY_AFTER_SECONDS,
  type ConcurrencyGate,
} from './concurrency-gate.ts';
import { readShareSetting } from './config.ts';
import { buildRpcUrl } from './links.ts';
import { pickShareBannerLang } from './page/banner.ts';
import { injectVisitorScripts, type VisitorPage } from './page/inject.ts';
import { VISITOR_NOISE_BUNDLE_PATH } from './page/rpc-client.ts';
import { listCdnHosts } from './page/shared-libs.ts';
import { announceNewCopy } from './rpc/announcements.ts';
import { findPublicFile, readSharedManifest } from './shared-app.ts';

const MAX_REQUEST_BODY = 10 * 1024 * 1024;
const MAX_FILE_BYTES = 50 * 1024 * 1024;
const MAX_KEPT_PAGES = 4;
const noiseBundleFile = fileURLToPath(
  new URL('../../build/share-visitor/visitor-noise.js', import.meta.url),
);

interface FileServerContext {
  findShare(shortcode: string): ActiveShare | undefined;
  gate: ConcurrencyGate;
  publicOrigin: string;
}

export function createFileServer(context: FileServerContext): Server {
  return createServer((request, response) => {
    // A connection that is kept alive would keep its permit.
    response.setHeader('connection', 'close');
    response.setHeader('referrer-policy', 'no-referrer');
    response.setHeader('x-content-type-options', 'nosniff');
    if (!enforceRequestBodyLimit(request, response)) return;
    serve(context, request, response).catch(() =>
      response.headersSent ? response.destroy() : sendText(response, 404, 'Not Found'),
    );
  });
}

async function serve(
  { findShare, gate, publicOrigin }: FileServerContext,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  // The path stays raw: normalized, "/a/../b/" would name another share.
  const [rawPath = ''] = (request.url ?? '').split('?');
  if (rawPath.endsWith(VISITOR_NOISE_BUNDLE_PATH)) {
    return sendFile(noiseBundleFile, request, response);
  }
  const [, key = '', rest = ''] = /^\/([^/]+)\/(.*)$/.exec(rawPath) ?? [];
  // An app id is no secret, so it only counts together with the shortcode that the relay names.
  const relayedCode = request.headers[SHORTCODE_HEADER];
  const share = findShare(String(relayedCode ?? key));
  if (!share || (relayedCode && key !== share.appId)) return sendText(response, 404, 'Not Found');

  const permit = gate.tryAcquire(share.appId);
  if (!permit) {
    response.setHeader('retry-after', CONCURRENCY_RETRY_AFTER_SECONDS);
    return sendText(response, 503, CONCURRENCY_503_BODY);
  }
  share.downloads.add(response);
  response.once('close', () => {
    permit.release();
    share.downloads.delete(response);
  });

  announceNewCopy(share);
  const file = await findPublicFile(share, rest);
  if (!file) return sendText(response, 404, 'Not Found');
  const { ino, size, mtimeMs } = await stat(file);
  if (size > MAX_FILE_BYTES) {
    return sendText(response, 413, `File Too Large (max ${MAX_FILE_BYTES} bytes)`);
  }
  const isOffline = isNetworkOff(share.appId);
  if (isOffline) {
    const policy = buildOfflinePolicy(buildRpcUrl(publicOrigin, share.shortcode));
    response.setHeader('content-security-policy', policy);
  }
  const type = contentTypeOf(file);
  if (!type.startsWith('text/html')) return sendFile(file, request, response);
  const details = { ...describePage(share, publicOrigin, request), isOffline };
  const madeFrom = JSON.stringify([file, ino, size, mtimeMs, details]);
  const page = await keepPage(share.pages, madeFrom, () => renderPage(file, details));
  // The page holds the share token, which may be rotated.
  response.setHeader('cache-control', 'no-store');
  sendText(response, 200, page, type);
}

/** A crowd gets the same page, and rendering a large one blocks the main process each time. */
function keepPage(
  pages: ActiveShare['pages'],
  key: string,
  render: () => Promise<Buffer>,
): Promise<Buffer> {
  const known = pages.get(key);
  if (known) return known;
  const page = render();
  page.catch(() => pages.delete(key));
  pages.set(key, page);
  const [oldest = ''] = pages.keys();
  if (pages.size > MAX_KEPT_PAGES) pages.delete(oldest);
  return page;
}

async function renderPage(file: string, details: VisitorPage): Promise<Buffer> {
  const html = await readFile(file, 'utf8');
  // The scripts go into the head, whose tag an entry page may leave out. Fragments stay as they are.
  const lacksHead = basename(file) === 'index.html' && !/<head[\s>]/i.test(html);
  return Buffer.from(injectVisitorScripts(lacksHead ? placeInHead(html, '') : html, details));
}

/**
 * The user's decision holds in visitors' browsers too: an app without network reaches only its host, and the
 * libraries of its manifest.
 */
function buildOfflinePolicy(wsUrl: string): string {
  const own = "'self' data: blob:";
  const libraries = listCdnHosts().map((host) => `https://${host}`);
  return [
    `default-src ${own} 'unsafe-inline'`,
    `script-src ${own} 'unsafe-inline' 'unsafe-eval' ${libraries.join(' ')}`,
    `connect-src ${own} ${new URL(wsUrl).origin}`,
    "form-action 'self'",
  ].join('; ');
}

function describePage(
  { appId, shortcode, shareToken, shareMode = 'collab', pin, copies }: ActiveShare,
  publicOrigin: string,
  request: IncomingMessage,
): Omit<VisitorPage, 'isOffline'> {
  const manifest = readSharedManifest(appId);
  const bundleUrl = `/${shortcode}${VISITOR_NOISE_BUNDLE_PATH}`;
  return {
    client: {
      wsUrl: buildRpcUrl(publicOrigin, shortcode),
      shortcode,
      shareToken,
      appCopy: copies.length,
      shareMode,
      pinRequired: Boolean(pin),
      e2eVisitorBundleUrl: existsSync(noiseBundleFile) ? bundleUrl : undefined,
    },
    sharedLibs: manifest.shared_libs,
    accentStyle: generateAccentStyleBlock(manifest),
    acceptLanguage: pickShareBannerLang(request.headers['accept-language']),
    abuseEmail: readShareSetting('ABUSE_EMAIL') ?? `abuse@${new URL(publicOrigin).hostname}`,
  };
}

/** Bodies are counted and dropped. Returns whether the request may go on. */
function enforceRequestBodyLimit(request: IncomingMessage, response: ServerResponse): boolean {
  const refuse = () => {
    sendText(response, 413, `Payload Too Large (max ${MAX_REQUEST_BODY} bytes)`);
    request.destroy();
  };
  if (Number(request.headers['content-length']) > MAX_REQUEST_BODY) {
    refuse();
    return false;
  }
  let size = 0;
  request.on('data', (chunk: Buffer) => {
    size += chunk.length;
    if (size > MAX_REQUEST_BODY) refuse();
  });
  return true;
}

async function sendFile(file: string, request: IncomingMessage, response: ServerResponse) {
  const { range = '', 'if-none-match': etag = '' } = request.headers;
  const asked = new Request('http://localhost/', {
    method: request.method === 'HEAD' ? 'HEAD' : 'GET',
    headers: { range, 'if-none-match': etag },
  });
  const { status, headers, body } = await serveFile(file, asked, {});
  if (response.headersSent) return body?.cancel();
  response.writeHead(status, Object.fromEntries(headers));
  await pipeline(body ?? [], response);
}

function sendText(
  response: ServerResponse,
  status: number,
  text: string | Buffer,
  type = 'text/plain; charset=utf-8',
): void {
  if (response.headersSent) return;
  response.writeHead(status, { 'content-type': type, 'content-length': Buffer.byteLength(text) });
  response.end(text);
}
