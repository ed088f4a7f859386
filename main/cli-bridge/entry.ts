import { lazy } from '../core/lazy.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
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

export function registerDeployerChannels(): void {
  registerOnFirstUse(['cli'], async () =>
    (await import('./deployer/channels.ts')).registerCliDeployerIPC(),
  );
}

export async function deployCli(): Promise<void> {
  // With this preset the desktop neither looks for outside tools nor writes to their folders.
  if (process.env.KIVO_AGENT === 'own') return;
  await (await import('./deployer/deploy-cli.ts')).deployCliAndSetup();
}
