// Keeps a republished app from proposing a version that its variant already has. Unlike semver,
// these rules ignore whatever follows the three numbers.
import { isRecord, trimmed } from '../../contracts/records.ts';
import { marketFetch } from './market-fetch.ts';

type Version = [major: number, minor: number, patch: number];

/** The proposed version if it is above the previous one or either is unreadable, else the next patch. */
export function ensureVersionGreater(
  proposed: string,
  previous: string | null | undefined,
): string {
  const [ours, theirs] = [parseSemver(proposed), parseSemver(previous ?? '')];
  if (!ours || !theirs || compareSemver(ours, theirs) > 0) return proposed;
  return `${theirs[0]}.${theirs[1]}.${theirs[2] + 1}`;
}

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

function parseSemver(text: string): Version | undefined {
  const match = /^v?(\d+)\.(\d+)\.(\d+)/.exec(text.trim());
  return match ? [Number(match[1]), Number(match[2]), Number(match[3])] : undefined;
}

const compareSemver = (a: Version, b: Version) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
