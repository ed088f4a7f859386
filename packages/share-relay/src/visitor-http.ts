// Passes a visitor's HTTP request on to the host.
import {
  request as httpRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { pipeline } from 'node:stream';
import type { Share } from './directory.ts';
import { SHORTCODE_HEADER } from './protocol.ts';
import type { Tunnel } from './tunnel.ts';

const IDLE_TIMEOUT_MS = 60_000;
const requestHeaders = ['accept-language', 'if-none-match', 'range'];
/** Shares may have one origin in common, so a host must not set cookies or widen a worker's scope. */
const responseHeaders = [
  'accept-ranges',
  'cache-control',
  'content-length',
  'content-range',
  'content-security-policy',
  'content-type',
  'etag',
  'retry-after',
];
const privacyHeaders = {
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  'x-robots-tag': 'noindex',
};

const notices = {
  404: '此分享链接不存在或已失效。\nThis share link does not exist or has ended.',
  503: '分享者的电脑当前不在线，请稍后再试。\nThe computer that shares this app is offline. Please try again later.',
};

/** As HTML, since phones show plain text in the tiny letters of a page made for a large screen. */
export function sendNotice(response: ServerResponse, status: 404 | 503, abuseEmail?: string): void {
  response.writeHead(status, {
    ...privacyHeaders,
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
  });
  const text = notices[status] + (abuseEmail ? `\n\nReport abuse: ${abuseEmail}` : '');
  response.end(
    '<!doctype html><meta name="viewport" content="width=device-width"><title>KivoStrell</title>' +
      '<p style="margin:2em 1em;font:1em/1.5 system-ui,sans-serif;white-space:pre-line">' +
      text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  );
}

/**
 * `path` follows the share's folder and stays as the visitor wrote it: normalizing it would let
 * ".." replace the app path. The body is dropped, since hosts serve only files.
 */
export function forwardRequest(
  { share, tunnel, path }: { share: Share; tunnel: Tunnel; path: string },
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const stream = tunnel.open();
  share.downloads.add(stream);
  response.setTimeout(IDLE_TIMEOUT_MS, () => response.destroy());
  response.once('close', () => {
    share.downloads.delete(stream);
    stream.destroy();
  });
  const fail = () => (response.headersSent ? response.destroy() : sendNotice(response, 503));
  httpRequest({
    createConnection: () => stream,
    method: request.method === 'HEAD' ? 'HEAD' : 'GET',
    path: share.appPath + path.slice(1),
    headers: {
      ...pick(request.headers, requestHeaders),
      [SHORTCODE_HEADER]: share.shortcode,
      connection: 'close',
    },
  })
    .on('error', fail)
    .on('upgrade', fail)
    .on('response', (reply) => {
      const status = reply.statusCode ?? 0;
      // Node throws on a status outside this range.
      if (status < 200 || status > 599) return void fail();
      response.writeHead(status, { ...pick(reply.headers, responseHeaders), ...privacyHeaders });
      pipeline(reply, response, () => {});
    })
    .end();
}

function pick(headers: IncomingHttpHeaders, names: string[]): IncomingHttpHeaders {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => names.includes(name)));
}
