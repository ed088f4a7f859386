// Everything that pages load from the disk goes through here.
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { isReallyWithin } from '@kivostrell/node-kit/path-containment';
import { MIME_BY_EXTENSION } from '../../contracts/requests/file-content.ts';

export const pageContentTypes: Readonly<Record<string, string>> = {
  ...MIME_BY_EXTENSION,
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.map': 'application/json',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.ico': 'image/x-icon',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.m4a': 'audio/mp4',
};

export function contentTypeOf(fileName: string): string {
  const type = pageContentTypes[extname(fileName).toLowerCase()] ?? 'application/octet-stream';
  return /^text\/|json$|xml$/.test(type) ? `${type}; charset=utf-8` : type;
}

/** The real path of a file in a folder; undefined if it is not a file or a link leads outside. */
export async function findFileInside(
  folder: string,
  parts: readonly string[],
): Promise<string | undefined> {
  try {
    const file = await realpath(join(folder, ...parts));
    return isReallyWithin(folder, file) && (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}

/** Streams a file, or the part of it that the request asks for. */
export async function serveFile(
  file: string,
  request: Request,
  headers: Record<string, string>,
): Promise<Response> {
  const { size, mtimeMs } = await stat(file);
  const etag = `"${size.toString(36)}-${mtimeMs.toString(36)}"`;
  const common = { 'cache-control': 'no-cache', ...headers, etag, 'accept-ranges': 'bytes' };
  if (request.headers.get('if-none-match') === etag) {
    return new Response(null, { status: 304, headers: common });
  }
  const range = readRange(request.headers.get('range'), size);
  if (range === 'outside') {
    const all = { ...common, 'content-range': `bytes */${size}` };
    return new Response(null, { status: 416, headers: all });
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const isEmpty = request.method === 'HEAD' || size === 0;
  const body = isEmpty ? null : Readable.toWeb(createReadStream(file, { start, end }));
  return new Response(body as ReadableStream | null, {
    status: range ? 206 : 200,
    headers: {
      ...common,
      'content-type': contentTypeOf(file),
      'content-length': String(end - start + 1),
      ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
    },
  });
}

/** Parses a Range header. Undefined means the whole file, which also applies to multiple ranges. */
function readRange(
  header: string | null,
  size: number,
): { start: number; end: number } | 'outside' | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (first === '' && last === '') return undefined;
  const start = first === '' ? Math.max(size - Number(last), 0) : Number(first);
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1);
  return start > end ? 'outside' : { start, end };
}
