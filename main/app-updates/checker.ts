// Asks an app's source for its newest version, and records the outcome.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type {
  AppUpdateState,
  CheckResult,
  RemoteAppManifest,
  UpdateSource,
} from '../../contracts/install/update-state.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { textOrUndefined } from '../../contracts/records.ts';
import { artifactUrlOf } from '../marketplace/artifact-download.ts';
import { checkDirectoryForUpdate } from './directory-source.ts';
import { checkGitHubForUpdate, githubPackageUrl } from './github-source.ts';
import { readCurrentUpdateState } from './installed-release.ts';
import { checkMarketplaceForUpdate } from './marketplace-source.ts';
import { MissingAtSourceError, requireNetwork } from './source-request.ts';
import {
  loadStore,
  NOTHING_KNOWN,
  type RecordCheckResult,
  readAppUpdateState,
  recordCheck,
} from './update-store.ts';

/** The updates that the user has not skipped. Never throws. */
export async function pollAllSubscribedApps(userDataDir: string): Promise<CheckResult[]> {
  const appIds = Object.keys(loadStore(userDataDir).apps);
  const results = await Promise.all(appIds.map((appId) => checkAppForUpdate(userDataDir, appId)));
  return results.flatMap((result) => (result?.has_update && !result.user_skipped ? result : []));
}

/** Null for an app without a subscription, and after a failure, which its record then names. */
export async function checkAppForUpdate(
  userDataDir: string,
  appId: string,
): Promise<CheckResult | null> {
  const state = readCurrentUpdateState(userDataDir, appId);
  if (!state) return null;
  const checkedAt = new Date().toISOString();
  const warn = (error: unknown) => console.warn(`[update-checker] ${appId}: ${messageOf(error)}`);
  let result: CheckResult | null = null;
  let outcome: RecordCheckResult;
  try {
    result = toCheckResult(appId, state, await querySource(state.update_source, appId));
    outcome = { ok: true, checkedAt, ...snapshotOf(result) };
  } catch (error) {
    warn(error);
    const isWithdrawn = error instanceof MissingAtSourceError;
    outcome = { ok: false, checkedAt, error: messageOf(error), ...(isWithdrawn && NOTHING_KNOWN) };
  }

  // An install during the request may have switched the app to another source or release.
  const sourceNow = readAppUpdateState(userDataDir, appId)?.update_source;
  if (!isDeepStrictEqual(sourceNow, state.update_source)) return null;
  try {
    recordCheck(userDataDir, appId, outcome);
  } catch (error) {
    warn(error);
  }
  return result;
}

/** A URL, or a file path. Empty for a marketplace release without a digest. */
export function locatePackage(
  source: UpdateSource,
  { version, quarn_file, artifact_sha256 }: Omit<RemoteAppManifest, 'raw'>,
): string {
  switch (source.type) {
    case 'github':
      return githubPackageUrl(source, quarn_file, version);
    case 'directory':
      return join(source.path, quarn_file);
    case 'marketplace':
      return artifact_sha256 ? artifactUrlOf(source.base_url, artifact_sha256) : '';
  }
}

async function querySource(source: UpdateSource, appId: string): Promise<RemoteAppManifest> {
  requireNetwork(source, appId);
  switch (source.type) {
    case 'github':
      return checkGitHubForUpdate(source);
    case 'directory':
      return checkDirectoryForUpdate(source.path);
    case 'marketplace':
      return checkMarketplaceForUpdate(source, appId);
  }
}

function toCheckResult(
  app_id: string,
  { installed_version, skipped_version, update_source: source }: AppUpdateState,
  remote: RemoteAppManifest,
): CheckResult {
  const has_update = looseVersionGt(remote.version, installed_version);
  return {
    app_id,
    has_update,
    installed_version,
    remote_version: remote.version,
    user_skipped: has_update && skipped_version === remote.version,
    remote_manifest: remote,
    download_url: locatePackage(source, remote),
    ...(source.type === 'marketplace' && {
      marketplace_release_id: textOrUndefined(remote.raw.release_id),
    }),
  };
}

function snapshotOf({ remote_manifest: remote, marketplace_release_id }: CheckResult) {
  return {
    latest_known_version: remote.version,
    latest_known_file: remote.quarn_file,
    latest_known_changelog: remote.changelog ?? null,
    latest_known_sha256: remote.artifact_sha256 ?? null,
    latest_known_release_id: marketplace_release_id ?? null,
    ...(remote.id && { latest_known_app_id: remote.id }),
  };
}
