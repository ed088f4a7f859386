// The steps that installing and reviewing a release have in common.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isWebAddress } from '../../contracts/marketplace/marketplace-url.ts';
import { type DownloadResult, downloadArtifact, resolveArtifactUrl } from './artifact-download.ts';
import type { MarketplaceConfig } from './config.ts';
import { NO_SERVICE } from './market-fetch.ts';
import { type ProgressReporter, startInstallPhaseTicker } from './progress.ts';

export async function downloadRelease(
  { base_url, bearer_token }: MarketplaceConfig,
  { release_id, artifact_sha256 }: { release_id: string; artifact_sha256: string },
  report: ProgressReporter,
): Promise<DownloadResult> {
  if (!isWebAddress(base_url)) return { ok: false, error: NO_SERVICE, errorCode: 'network_error' };
  const { url } = await resolveArtifactUrl(base_url, release_id, artifact_sha256, bearer_token);
  return downloadArtifact(url, artifact_sha256, report);
}

/** Runs `work` on a temporary file of its own, and reports install progress meanwhile. */
export async function withStagedPackage<T>(
  bytes: Buffer,
  report: ProgressReporter,
  work: (artifactPath: string) => Promise<T>,
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'kivostrell-mkt-'));
  const stopTicker = startInstallPhaseTicker(report);
  try {
    const artifactPath = join(folder, 'app.kivo');
    await writeFile(artifactPath, bytes);
    return await work(artifactPath);
  } finally {
    stopTicker();
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
