import { lazy } from '../core/lazy.ts';
import type { Disposer } from '../core/shutdown.ts';
import { removeDiscoveryFile, writeDiscoveryFile } from './discovery-file.ts';
import { listen } from './server.ts';

const handlers = lazy(() => import('./handlers.ts'));

export async function startCliBridgeServer(): Promise<Disposer> {
  const server = await listen(async (route, request) =>
    (await handlers.load()).handleRoute(route, request),
  );
  await writeDiscoveryFile(server.port, server.token);
  return () => {
    handlers.current?.closeAllSseConnections();
    server.close();
    removeDiscoveryFile();
  };
}
