import type {
  MarketplaceUpdateSource,
  RemoteAppManifest,
} from '../../contracts/install/update-state.ts';
import { joinMarketplaceUrl } from '../../contracts/marketplace/marketplace-url.ts';
import { isRecord, isText, textOrUndefined } from '../../contracts/records.ts';
import { MissingAtSourceError, requestFromSource } from './source-request.ts';

export async function checkMarketplaceForUpdate(
  { base_url, variant_id, release_id }: MarketplaceUpdateSource,
  appId: string,
): Promise<RemoteAppManifest> {
  const [variant, installed] = [variant_id, release_id].map(encodeURIComponent);
  const path = `/api/marketplace/variants/${variant}/latest?installed_release_id=${installed}`;
  const reply = await requestFromSource(joinMarketplaceUrl(base_url, path), async (response) => {
    const problem = `marketplace returned HTTP ${response.status}`;
    if (response.status === 404) throw new MissingAtSourceError(problem);
    if (!response.ok) throw new Error(problem);
    return (await response.json()) as unknown;
  });
  if (!isRecord(reply) || reply.ok !== true) throw new Error('marketplace returned ok=false');
  const raw = reply.latest_release;
  if (!isRecord(raw)) throw new Error('no latest release for variant');
  if (!isText(raw.version)) throw new Error('latest release has no version');
  return {
    version: raw.version,
    quarn_file: `${appId}.kivo`,
    id: textOrUndefined(raw.manifest_app_id),
    artifact_sha256: textOrUndefined(raw.artifact_sha256),
    changelog: textOrUndefined(raw.changelog),
    raw,
  };
}
