import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { serve } from '@hono/node-server';

/** Serves a fetch handler on a free loopback port. */
export async function serveOnLoopback(fetch: (request: Request) => Response | Promise<Response>) {
  const options = { fetch, port: 0, hostname: '127.0.0.1', overrideGlobalObjects: false };
  const server = serve(options) as Server;
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<unknown>((resolve) => {
        server.close(resolve);
        server.closeAllConnections();
      }),
  };
}
