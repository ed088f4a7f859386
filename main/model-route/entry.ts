import { registerOnFirstUse } from '../ipc/registry.ts';
import { bootCatalogBridge } from './catalog-service.ts';

export function start(): void {
  bootCatalogBridge();
  registerOnFirstUse(['protocol-proxy'], async () =>
    (await import('./protocol-proxy.ts')).registerProtocolProxyIPC(),
  );
  registerOnFirstUse(['protocol-probe'], async () =>
    (await import('./protocol-probe.ts')).registerProtocolProbeIPC(),
  );
}
