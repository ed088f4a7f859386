import { lazy } from '../core/lazy.ts';
import { handleOrReject, registerOnFirstUse } from '../ipc/registry.ts';

const launch = lazy(() => import('./launch.ts'));
const compatibilityCheck = lazy(async () => {
  await (await launch.load()).checkCompatibility();
  return { ok: true } as const;
});

export function start(): void {
  registerOnFirstUse(['marketplace'], async () =>
    (await import('./marketplace-ipc.ts')).registerMarketplaceIPC(),
  );
  // The shell calls this at every start, which must not load the whole client.
  registerOnFirstUse(['marketplace:check-compatibility'], async () =>
    handleOrReject('marketplace:check-compatibility', () => compatibilityCheck.load()),
  );
}

export async function recordLaunch(): Promise<void> {
  (await launch.load()).recordLaunch();
}
