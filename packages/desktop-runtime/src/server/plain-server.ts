import { createServer } from 'node:http';
import type { Door } from './door.ts';

export interface PlainAnswer {
  type: string;
  body: string | Uint8Array;
}

/** Serves a few fixed texts without any secret: what draws the windows holds nothing private. */
export function servePlain(door: Door, answer: (path: string) => PlainAnswer | undefined): void {
  const server = createServer((request, response) => {
    const found = answer(request.url ?? '/');
    response.writeHead(found ? 200 : 404, {
      'content-type': found?.type ?? 'text/plain',
      'cache-control': 'no-store',
    });
    response.end(found?.body);
  });
  door.serve((socket) => server.emit('connection', socket));
}
