// Brings a release's package into memory and verifies its digest.
import { createHash } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { joinMarketplaceUrl } from '../../contracts/marketplace/marketplace-url.ts';
import { MAX_ARTIFACT_BYTES } from '../../contracts/marketplace/records.ts';
import { isRecord, isText } from '../../contracts/records.ts';
import { describeNetworkError, proxiedFetch } from '../core/network.ts';
import { clientHeaders, marketFetch } from './market-fetch.ts';
import { clampPercent, type ProgressReporter } from './progress.ts';

type DownloadArtifactErrorCode =
  | 'artifact_pending_propagation'
  | 'sign_expired'
  | 'oss_unavailable'
  | 'sha256_mismatch'
  | 'network_error'
  | 'download_failed';

export type DownloadResult =
  { ok: true; buf: Buffer } | { ok: false; error: string; errorCode: DownloadArtifactErrorCode };

/** A CDN answers 404 for a while after a release is published. */
const PROPAGATION_RETRY = { attempts: 3, delayMs: 3000 };
const ATTEMPT_TIMEOUT_MS = 10 * 60_000;
const MAX_SILENCE_MS = 30_000;
const SPEED_SAMPLE_MS = 500;

/** The release's own download address if it has one, else the service's. Never throws. */
export async function resolveArtifactUrl(
  baseUrl: string,
  releaseId: string,
  sha256: string,
  authToken?: string,
): Promise<{ url: string; manifestFetched: boolean }> {
  const path = `/api/marketplace/releases/${encodeURIComponent(releaseId)}`;
  const result = await marketFetch(baseUrl, path, { authToken });
  const { release, artifact_url } = result.ok && isRecord(result.body) ? result.body : {};
  const url = (isRecord(release) ? release.artifact_url : undefined) ?? artifact_url;
  return isText(url)
    ? { url, manifestFetched: true }
    : { url: artifactUrlOf(baseUrl, sha256), manifestFetched: false };
}

export const artifactUrlOf = (baseUrl: string, sha256: string) =>
  joinMarketplaceUrl(baseUrl, `/api/marketplace/artifacts/${encodeURIComponent(sha256)}`);

/** Never throws, and never sends the token. */
export async function downloadArtifact(
  url: string,
  expectedSha256: string,
  report: ProgressReporter = () => {},
  {
    maxBytes = MAX_ARTIFACT_BYTES,
    retryDelayMs = PROPAGATION_RETRY.delayMs,
    maxSilenceMs = MAX_SILENCE_MS,
  } = {},
): Promise<DownloadResult> {
  let activity = 'The package cannot be downloaded';
  try {
    for (let attempt = 1; ; attempt++) {
      const silence = new AbortController();
      const stalled = new Error(`nothing came for ${maxSilenceMs / 1000} s`);
      const timer = setTimeout(() => silence.abort(stalled), maxSilenceMs);
      try {
        const signal = AbortSignal.any([AbortSignal.timeout(ATTEMPT_TIMEOUT_MS), silence.signal]);
        const response = await proxiedFetch(url, { headers: clientHeaders(), signal });
        if (response.ok) {
          activity = 'The download was interrupted';
          const onData = () => timer.refresh();
          return await readVerified(response, expectedSha256, { maxBytes, report, onData });
        }
        await response.body?.cancel();
        if (response.status !== 404 || attempt === PROPAGATION_RETRY.attempts) {
          return classifyStatus(response.status);
        }
      } finally {
        clearTimeout(timer);
      }
      await sleep(retryDelayMs);
    }
  } catch (error) {
    return failure('network_error', `${activity} (${describeNetworkError(error)})`);
  }
}

async function readVerified(
  { headers, body }: Response,
  expectedSha256: string,
  { maxBytes, report, onData }: { maxBytes: number; report: ProgressReporter; onData: () => void },
): Promise<DownloadResult> {
  const declared = Number(headers.get('content-length'));
  const total_bytes = Number.isFinite(declared) && declared > 0 ? declared : undefined;
  const running = { phase: 'download', step: 'download', total_bytes } as const;
  const percentOf = (bytes: number) =>
    total_bytes ? Math.min(99, clampPercent((bytes / total_bytes) * 100)) : null;
  report({ ...running, percent: percentOf(0), downloaded_bytes: 0 });

  const hash = createHash('sha256');
  const chunks: Uint8Array[] = [];
  let received = 0;
  let sample = { at: Date.now(), received, speed_bps: 0 };
  for await (const chunk of body ?? []) {
    onData();
    received += chunk.length;
    if (received > maxBytes) {
      return failure('download_failed', `artifact too large (${received} bytes)`);
    }
    chunks.push(chunk);
    hash.update(chunk);
    const elapsedMs = Math.max(1, Date.now() - sample.at);
    if (elapsedMs >= SPEED_SAMPLE_MS || received === total_bytes) {
      const speed_bps = Math.round(((received - sample.received) * 1000) / elapsedMs);
      sample = { at: Date.now(), received, speed_bps };
    }
    const { speed_bps } = sample;
    report({ ...running, percent: percentOf(received), downloaded_bytes: received, speed_bps });
  }

  const actual = hash.digest('hex');
  if (actual !== expectedSha256.toLowerCase()) {
    const error = `sha256 mismatch (expected ${expectedSha256}, got ${actual})`;
    return failure('sha256_mismatch', error);
  }
  report({
    phase: 'download',
    step: 'downloaded',
    percent: 100,
    downloaded_bytes: received,
    total_bytes: total_bytes ?? received,
    speed_bps: 0,
  });
  return { ok: true, buf: Buffer.concat(chunks) };
}

function classifyStatus(status: number): DownloadResult {
  if (status === 404) {
    return failure('artifact_pending_propagation', 'HTTP 404 (artifact pending CDN propagation)');
  }
  if (status === 403) return failure('sign_expired', 'HTTP 403 (sign expired)');
  if (status >= 500) return failure('oss_unavailable', `HTTP ${status} (oss unavailable)`);
  return failure('download_failed', `HTTP ${status}`);
}

function failure(errorCode: DownloadArtifactErrorCode, error: string): DownloadResult {
  return { ok: false, error, errorCode };
}
