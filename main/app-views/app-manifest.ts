// What views read from a manifest. It comes from the shell or from disk and is not validated.
import { getCapabilityTier, type KivoCapability } from '../../contracts/capabilities/tiers.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import type { AppManifest } from '../app-content/served-folder.ts';

/** The known capabilities in a list, without repeats. */
export function normalizeCapabilities(value: unknown): KivoCapability[] {
  const names = Array.isArray(value) ? [...new Set(value)] : [];
  return names.filter((name) => isText(name) && getCapabilityTier(name) !== undefined);
}

/** Set for browser-style apps, which run in a persistent partition. */
export function partitionIdOf(manifest: AppManifest | undefined): string | undefined {
  const config = manifest?.webview_config;
  return isRecord(config) && isText(config.partition_id) ? config.partition_id : undefined;
}
