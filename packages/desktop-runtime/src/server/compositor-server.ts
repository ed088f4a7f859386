import { createServer } from 'node:http';
import type { PortListener } from './port-listener.ts';

export interface StaticResponse {
  type: string;
  body: string | Uint8Array;
}

/** Serves a few fixed texts without any secret: what draws the windows holds nothing private. */
export function serveCompositor(
  listener: PortListener,
  answer: (path: string) => StaticResponse | undefined,
): void {
  const server = createServer((request, response) => {
    const found = answer(request.url ?? '/');
    response.writeHead(found ? 200 : 404, {
      'content-type': found?.type ?? 'text/plain',
      'cache-control': 'no-store',
    });
    response.end(found?.body);
  });
  listener.serve((socket) => server.emit('connection', socket));
}
