import { createServer } from 'node:http';
import { COMPOSITOR_HOST } from '../browser/flags.ts';
import type { PortListener } from './port-listener.ts';

export interface StaticResponse {
  type: string;
  body: string | Uint8Array;
}

/** Serves the compositor's files over plain HTTP. */
export function serveCompositor(
  listener: PortListener,
  answer: (path: string) => Promise<StaticResponse | undefined>,
): void {
  const server = createServer(async (request, response) => {
    // Checking the host keeps out web sites that rebind their name to this port.
    const path = request.url ?? '/';
    const isOurs = request.headers.host === COMPOSITOR_HOST && URL.canParse(path, 'http://site');
    const found = isOurs ? await answer(path) : undefined;
    response.writeHead(found ? 200 : 404, {
      'content-type': found?.type ?? 'text/plain',
      'cache-control': 'no-store',
    });
    response.end(found?.body);
  });
  listener.serve((socket) => server.emit('connection', socket));
}
