import { registerOnFirstUse } from '../ipc/registry.ts';

export function start(): void {
  registerOnFirstUse(
    ['marketplace-wcv', 'marketplace:prepare-publish-preview', 'marketplace:publish-app'],
    async () => (await import('./channels.ts')).registerMarketplaceWcvHost(),
  );
}
