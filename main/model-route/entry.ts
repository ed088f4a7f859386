import { lazy } from '../core/lazy.ts';
import type { Disposer } from '../core/shutdown.ts';
import { registerOnFirstUse } from '../ipc/registry.ts';
import { bootCatalogBridge } from './catalog-service.ts';

const proxy = lazy(() => import('./protocol-proxy.ts'));

export function start(): Disposer {
  const catalogs = bootCatalogBridge();
  registerOnFirstUse(['model-service'], async () =>
    (await import('./model-service.ts')).registerModelServiceIPC(catalogs),
  );
  registerOnFirstUse(['protocol-proxy'], async () =>
    (await proxy.load()).registerProtocolProxyIPC(),
  );
  registerOnFirstUse(['protocol-probe'], async () =>
    (await import('./protocol-probe.ts')).registerProtocolProbeIPC(),
  );
  return () => proxy.current?.sidecars.dispose();
}
