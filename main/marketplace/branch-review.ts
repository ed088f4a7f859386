// Unpacks another variant's release beside an app's own copies, where the user can try it and the
// agent can compare it with the branch copy.
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameWithRetry } from '@kivostrell/node-kit/atomic-write';
import type { Failure } from '../../contracts/ipc/index.ts';
import type { BranchReview } from '../../contracts/ipc/marketplace.ts';
import type { BranchReviewRequest } from '../../contracts/marketplace/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { readNormalizedManifest } from '../../contracts/package/app-dir-reader.ts';
import { unpackKivo } from '../../contracts/package/zip/unpack.ts';
import { isText } from '../../contracts/records.ts';
import { resolveAppDir, sanitizeAppId } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import {
  makeIncomingReviewKey,
  registerIncomingPreview,
  resolveIncomingReviewDir,
} from '../app-home/incoming-previews.ts';
import { getAppViewManager } from '../app-views/current-manager.ts';
import { installService } from '../install/install-service.ts';
import { trackEvent } from '../logs/analytics.ts';
import { loadConfig, type MarketplaceConfig } from './config.ts';
import { jsonRequest, marketFetch } from './market-fetch.ts';
import { isAppId } from './outbound.ts';
import {
  createReporter,
  type ProgressListener,
  type ProgressReporter,
  reportDone,
  reportFailure,
} from './progress.ts';
import { downloadRelease, withStagedPackage } from './release-package.ts';

const TAG = '[marketplace:branch-review]';
const CHECK_TIMEOUT_MS = 5000;

/** Never throws. */
export async function prepareBranchReview(
  given: BranchReviewRequest,
  onProgress?: ProgressListener,
): Promise<({ ok: true } & BranchReview) | Failure> {
  if (!isAppId(given?.app_id)) return { ok: false, error: 'invalid app id' };
  const request = { ...given, app_id: sanitizeAppId(given.app_id) };
  const { app_id, family_id, variant_id, release_id, version, artifact_sha256 } = request;
  if (![artifact_sha256, release_id, variant_id].every(isText)) {
    return { ok: false, error: 'invalid branch release payload' };
  }
  const subject = `app=${app_id} variant=${variant_id} release=${release_id}`;
  const report = await createReporter(release_id, onProgress);
  console.log(`${TAG} start ${subject} version=${version}`);
  try {
    const config = loadConfig();
    if (config.bearer_token) await pinArtifacts(config, request);
    const download = await downloadRelease(config, request, report);
    const artifact = `app=${app_id} sha=${artifact_sha256}`;
    if (!download.ok) {
      const { errorCode, error } = download;
      console.warn(`${TAG} download failed ${artifact} code=${errorCode}: ${error}`);
      return reportFailure(report, error);
    }
    console.log(`${TAG} downloaded ${artifact} bytes=${download.buf.length}`);

    const refusal = await checkPackage(request, download.buf, report);
    if (refusal) {
      console.warn(`${TAG} install rejected ${subject}: ${refusal}`);
      return reportFailure(report, refusal);
    }
    const review = await withContainerLock(app_id, () => placeCandidate(request, download.buf));
    await leaveLiveData(app_id);
    const eventData = { app_id, family_id, variant_id, release_id, version };
    trackEvent('marketplace_branch_review_prepare', eventData);
    reportDone(report, 'previewReady');
    console.log(`${TAG} preview-ready ${subject} incoming=${review.incoming_dir}`);
    return { ok: true, ...review };
  } catch (error) {
    console.warn(`${TAG} failed ${subject}: ${messageOf(error)}`);
    return reportFailure(report, messageOf(error));
  }
}

/** Asks the service to keep the packages of this review available. A failure is only logged. */
async function pinArtifacts(config: MarketplaceConfig, request: BranchReviewRequest) {
  const { app_id, release_id, base_release_id } = request;
  const release_ids = [...new Set([release_id, base_release_id].filter(isText))];
  const pin = jsonRequest('POST', { release_ids, reason: 'branch_review' }, config.bearer_token);
  const result = await marketFetch(config.base_url, '/api/marketplace/artifact-pins', pin);
  if (result.ok) return;
  console.warn(`${TAG} artifact pin failed app=${app_id} release=${release_id}: ${result.error}`);
}

/** Why the package would not install, if so. */
async function checkPackage(request: BranchReviewRequest, bytes: Buffer, report: ProgressReporter) {
  const { ok, checks } = await withStagedPackage(bytes, report, (artifactPath) =>
    installService.validateArtifactRuntime({
      artifactPath,
      checksum: `sha256:${request.artifact_sha256.toLowerCase()}`,
      appId: request.app_id,
      timeoutMs: CHECK_TIMEOUT_MS,
    }),
  );
  if (ok) return undefined;
  const failed = checks.filter((check) => !check.ok);
  const reasons = failed.map(({ id, message }) => `${id}: ${message ?? 'failed'}`);
  return reasons.join(' | ') || 'prepare branch review failed';
}

async function placeCandidate(request: BranchReviewRequest, bytes: Buffer): Promise<BranchReview> {
  const { app_id, variant_id, release_id } = request;
  const incoming_key = makeIncomingReviewKey(variant_id, release_id);
  const incoming_dir = resolveIncomingReviewDir(app_id, incoming_key);
  if (!incoming_dir) throw new Error('invalid incoming review path');
  await unpackCandidate(request, bytes, incoming_dir);
  const preview_html = await readFile(join(incoming_dir, 'index.html'), 'utf8');
  registerIncomingPreview(app_id, incoming_dir);
  return {
    app_id,
    variant_id,
    release_id,
    incoming_key,
    incoming_dir,
    branch_dir: resolveAppDir(app_id, 'branch'),
    main_dir: resolveAppDir(app_id, 'main'),
    preview_html,
    preview_manifest: readNormalizedManifest(incoming_dir) ?? null,
  };
}

/** An earlier folder of the same release is replaced only by a complete one. */
async function unpackCandidate(request: BranchReviewRequest, bytes: Buffer, folder: string) {
  const { app_id, family_id, variant_id, release_id, version, artifact_sha256 } = request;
  const name = `.${basename(folder)}.tmp-${randomBytes(4).toString('hex')}`;
  const unpacked = join(dirname(folder), name);
  try {
    await unpackKivo(bytes, unpacked);
    if (!existsSync(join(unpacked, 'index.html'))) {
      throw new Error('incoming package missing index.html');
    }
    const metadata = {
      schemaVersion: 1,
      preparedAt: new Date().toISOString(),
      ...{ app_id, family_id, variant_id, release_id, version, artifact_sha256 },
      merge_target: 'branch',
    };
    await writeFile(join(unpacked, '.branch-review.json'), JSON.stringify(metadata, null, 2));
    await rm(folder, { recursive: true, force: true });
    await renameWithRetry(unpacked, folder);
  } finally {
    await rm(unpacked, { recursive: true, force: true });
  }
}

/**
 * An open view is now served the candidate's files, while it still has the app's real data. A load
 * replaces it with a view in the preview's own scope.
 */
async function leaveLiveData(appId: string): Promise<void> {
  const manager = getAppViewManager();
  await manager?.reloadAppToEntry(appId).catch((error) => {
    console.warn(`${TAG} the candidate of ${appId} did not load: ${messageOf(error)}`);
    if (manager.getViewEntry(appId)?.dataId === appId) manager.destroyView(appId);
  });
}
