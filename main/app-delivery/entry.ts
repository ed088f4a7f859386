import { registerOnFirstUse } from '../ipc/registry.ts';

export function start(): void {
  registerOnFirstUse(['edit-patch', 'edit-patch-v2'], async () =>
    (await import('./edit-patches.ts')).registerEditPatchIPC(),
  );
  registerOnFirstUse(['app-delivery'], async () =>
    (await import('./accept-delivery.ts')).registerDeliveryIPC(),
  );
}
