// Which version a variant of the marketplace has reached.
import { isRecord, trimmed } from '../../contracts/records.ts';
import { marketFetch } from './market-fetch.ts';

/** The version of the most recently created release, which need not be the highest. */
export function latestMarketplaceVersionFromReleasesBody(body: unknown): string | undefined {
  if (!isRecord(body) || !Array.isArray(body.releases)) return undefined;
  return body.releases
    .filter(isRecord)
    .map((release) => ({ version: trimmed(release.version), time: trimmed(release.created_at) }))
    .filter(({ version }) => version)
    .sort((a, b) => b.time.localeCompare(a.time))[0]?.version;
}

/** Never fails: without a response, the proposed version stands. */
export async function fetchLatestMarketplaceVariantVersion(
  config: { base_url: string },
  authToken: string,
  variantId: string | null | undefined,
): Promise<string | undefined> {
  if (!variantId) return undefined;
  const path = `/api/marketplace/variants/${encodeURIComponent(variantId)}/releases`;
  const result = await marketFetch(config.base_url, path, { authToken });
  if (result.ok) return latestMarketplaceVersionFromReleasesBody(result.body);
  console.warn(
    `[marketplace-wcv] latest variant version lookup failed for ${variantId}: ${result.error}`,
  );
  return undefined;
}
