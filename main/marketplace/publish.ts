// The service decides what a publish creates. A release then takes three steps: create, upload and
// confirm. Nobody else sees it before the last one.
import type { MarketplaceCalls } from '../../contracts/ipc/marketplace.ts';
import type {
  MarketRelease,
  PublishDecision,
  PublishDecisionRequest,
} from '../../contracts/marketplace/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { trackEvent } from '../logs/analytics.ts';
import { uploadReleaseArtifact } from './artifact-upload.ts';
import { loadConfig } from './config.ts';
import { jsonRequest, marketFetch, NOT_A_MARKETPLACE, requestObject } from './market-fetch.ts';
import { findPreparedBytes, markPublished } from './prepare-package.ts';

type CreateRelease = MarketplaceCalls['marketplace:publish:create-release'];

/** The two stay together, so that the token reaches no other service if the address changes. */
export interface Publisher {
  baseUrl: string;
  authToken: string;
}

export async function decidePublish(
  request: PublishDecisionRequest,
  { baseUrl, authToken } = requirePublisher(),
) {
  const { decision } = await requestObject<{ decision: PublishDecision }>(
    baseUrl,
    '/api/marketplace/publish/decision',
    jsonRequest('POST', request, authToken),
  );
  if (!isRecord(decision)) throw new Error(NOT_A_MARKETPLACE);
  return { ok: true as const, decision };
}

/** A failed upload is a result, since it has a code. Any other failure throws. */
export async function createRelease(
  { request, artifact_bytes: givenBytes }: Parameters<CreateRelease>[0],
  { baseUrl, authToken } = requirePublisher(),
): Promise<ReturnType<CreateRelease>> {
  const artifact = givenBytes ?? findPreparedBytes(request.artifact_sha256);
  const { release, artifact_upload_url: uploadUrl } = await requestObject<{
    release?: MarketRelease;
    artifact_upload_url?: unknown;
  }>(baseUrl, '/api/marketplace/releases', jsonRequest('POST', request, authToken));
  if (!isText(uploadUrl)) {
    throw new Error('release created but server did not return artifact_upload_url');
  }
  if (!isText(release?.release_id) || !isText(release.artifact_sha256)) {
    throw new Error('release created but server did not return the release');
  }

  const { release_id, artifact_sha256: sha256 } = release;
  const params = { uploadUrl, artifact, sha256, baseUrl, authToken };
  const upload = await uploadReleaseArtifact(params);
  if (!upload.ok) {
    return { ok: false, error: `release created but ${upload.error}`, errorCode: upload.errorCode };
  }

  const path = `/api/marketplace/releases/${encodeURIComponent(release_id)}`;
  const confirmation = jsonRequest('PATCH', { sha256 }, authToken);
  const confirmed = await marketFetch(baseUrl, `${path}/uploaded`, confirmation);
  // Perhaps only the response was lost. Then the release is public, and a second try would be another.
  const isPublic = confirmed.ok || (!confirmed.status && (await marketFetch(baseUrl, path)).ok);
  if (!isPublic) throw new Error(`upload confirmation failed: ${confirmed.error}`);
  trackEvent('app_publish', { release_id });
  await markPublished(sha256, release_id).catch((error) =>
    console.warn(`[marketplace] the app keeps its old version number: ${messageOf(error)}`),
  );
  return { ok: true, release };
}

export function requirePublisher(givenToken?: string): Publisher {
  const { base_url, bearer_token } = loadConfig();
  const authToken = givenToken || bearer_token;
  if (!authToken) throw new Error('marketplace publisher token not set');
  return { baseUrl: base_url, authToken };
}
