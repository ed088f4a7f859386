// What the service lists. Only the publisher's own requests carry the token.
import type {
  MarketFamily,
  MarketListing,
  MarketRelease,
  MarketVariant,
  PublisherReleaseRow,
} from '../../contracts/marketplace/records.ts';
import { isText } from '../../contracts/records.ts';
import { trackEvent } from '../logs/analytics.ts';
import { loadConfig } from './config.ts';
import { marketFetch, requestObject } from './market-fetch.ts';

export async function listFamilies() {
  trackEvent('marketplace_browse');
  const { items } = await get<{ items?: MarketListing[] }>('families');
  return { ok: true as const, items: Array.isArray(items) ? items : [] };
}

export async function listPublisherReleases() {
  const { bearer_token } = loadConfig();
  if (!bearer_token) throw new Error('token not set');
  const { releases } = await get<{ releases?: PublisherReleaseRow[] }>(
    'publisher/releases',
    bearer_token,
  );
  return { ok: true as const, releases: Array.isArray(releases) ? releases : [] };
}

export const getFamily = (familyId: string) =>
  get<{ family: MarketFamily; variants: MarketVariant[] }>(
    `families/${encodeURIComponent(familyId)}`,
  );

/** Also finds a family that the publisher has delisted. */
export const getOwnFamily = (familyId: string) =>
  get<{ family: MarketFamily }>(
    `publisher/families/${encodeURIComponent(familyId)}`,
    loadConfig().bearer_token,
  );

export const getVariantReleases = (variantId: string) =>
  get<{ variant: MarketVariant; releases: MarketRelease[] }>(
    `variants/${encodeURIComponent(variantId)}/releases`,
  );

export const getRelease = (releaseId: string) =>
  get<{ release: MarketRelease }>(`releases/${encodeURIComponent(releaseId)}`);

/** Apps that were installed from the family stay as they are. */
export async function removeFamily(familyId: string) {
  if (!isText(familyId)) throw new Error('invalid family id');
  const { base_url, bearer_token } = loadConfig();
  if (!bearer_token) throw new Error('not authenticated');
  const path = `/api/marketplace/families/${encodeURIComponent(familyId)}`;
  const result = await marketFetch(base_url, path, { method: 'DELETE', authToken: bearer_token });
  if (!result.ok) throw new Error(result.error);
  return { ok: true as const };
}

async function get<Body extends object>(path: string, authToken?: string) {
  const { base_url } = loadConfig();
  const body = await requestObject<Body>(base_url, `/api/marketplace/${path}`, { authToken });
  return { ...body, ok: true as const };
}
