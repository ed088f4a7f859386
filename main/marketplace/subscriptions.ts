// Which marketplace variant an installed app follows.
import type { MarketplaceUpdateSource } from '../../contracts/install/update-state.ts';
import type { MarketplaceUpdateSubscription } from '../../contracts/marketplace/records.ts';
import { isText } from '../../contracts/records.ts';
import { sanitizeAppId } from '../app-home/app-paths.ts';
import { loadConfig } from './config.ts';
import { marketplacePorts } from './ports.ts';

export function findMarketplaceSource(appId: string): MarketplaceUpdateSource | undefined {
  const source = marketplacePorts.subscriptions.read(sanitizeAppId(appId))?.update_source;
  return source?.type === 'marketplace' ? source : undefined;
}

export function updateSubscription(
  { app_id, version, family_id, variant_id, release_id }: MarketplaceUpdateSubscription,
  base_url = loadConfig().base_url,
) {
  const source = { type: 'marketplace', base_url, family_id, variant_id, release_id } as const;
  marketplacePorts.subscriptions.recordInstall(app_id, version, source);
  return { ok: true as const };
}

export function getInstalledLineage(appId: string) {
  if (!isText(appId)) throw new Error('invalid app id');
  const source = findMarketplaceSource(appId);
  const lineage = source && {
    familyId: source.family_id,
    variantId: source.variant_id,
    releaseId: source.release_id,
  };
  return { ok: true as const, lineage: lineage ?? null };
}
