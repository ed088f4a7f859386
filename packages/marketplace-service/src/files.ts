import { createReadStream, statSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { getMimeType } from 'hono/utils/mime';
import { isPackagePath } from '../../../contracts/package/paths.ts';
import { notFound } from './errors.ts';

/** Streams a file below the folder. `path` may come from a request. */
export function serveFile(folder: string, path: string, headers: Record<string, string> = {}) {
  const file = join(folder, path);
  const stats = isPackagePath(path) ? statSync(file, { throwIfNoEntry: false }) : undefined;
  if (!stats?.isFile()) throw notFound('file');
  return new Response(Readable.toWeb(createReadStream(file)) as ReadableStream, {
    headers: {
      'content-type': getMimeType(path) ?? 'application/octet-stream',
      'content-length': String(stats.size),
      ...headers,
    },
  });
}
