// Installs one update. The install service commits only on full success, so nothing is undone here.
import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import type { InstallResult } from '../../contracts/install/records.ts';
import type { InstallUpdateResult, UpdateSource } from '../../contracts/install/update-state.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isReverseDnsAppId, normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { looseVersionGt } from '../../contracts/package/loose-version.ts';
import { peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { isCoexistingId } from '../../contracts/publish/install-decision.ts';
import { isText } from '../../contracts/records.ts';
import { clearExternalRootCache } from '../app-bridge/entry.ts';
import { getAppContainerDir, setActiveAppMode } from '../app-home/app-paths.ts';
import { clearIncomingPreview } from '../app-home/incoming-previews.ts';
import { getUserDataDir } from '../core/paths.ts';
import { InstallFailure } from '../install/failure.ts';
import { installService } from '../install/install-service.ts';
import { findInstalledApp } from '../install/same-id.ts';
import { pushToShell } from '../ipc/push.ts';
import { trackEvent } from '../logs/analytics.ts';
import { notifyRendererAppInstalled } from '../marketplace/install-release.ts';
import { buildConsentHooks } from '../package-transfer/consent.ts';
import { MissingAtSourceError, requireNetwork } from './source-request.ts';
import { chooseStagedPath, stagePackage } from './stage-package.ts';
import {
  deleteAppUpdateState,
  NOTHING_KNOWN,
  readAppUpdateState,
  recordCheck,
  recordInstall,
} from './update-store.ts';

interface InstallParams {
  app_id: string;
  /** The id that the source declares. A subscription with a legacy short id moves to it. */
  remote_app_id?: string | undefined;
  /** A URL, or a file path for a directory source. */
  download_url: string;
  expected_sha256?: string | undefined;
  remote_version: string;
  marketplace_release_id?: string | undefined;
}

type Installed = Extract<InstallResult, { ok: true }> & { version: string };

/** Never throws. A failure is also stored in the app's record; a success is pushed to the shell. */
export async function downloadAndInstallUpdate(
  params: InstallParams,
): Promise<InstallUpdateResult> {
  const { app_id } = params;
  const [userDataDir, checkedAt] = [getUserDataDir(), new Date().toISOString()];
  const source = readAppUpdateState(userDataDir, app_id)?.update_source;
  if (!source) return { ok: false, app_id, error: describeUnsubscribed(app_id) };

  const stagedPath = chooseStagedPath(userDataDir, app_id);
  try {
    const installed = await install(params, source, stagedPath);
    await finishUpdate(installed, params, source);
    const { app_id: installedId, version: installed_version, keepsOwnWork } = installed;
    const result = { ok: true, app_id: installedId, installed_version } as const;
    return { ...result, ...(keepsOwnWork && { keeps_own_work: true }) };
  } catch (cause) {
    const failure = { ok: false, error: messageOf(cause) } as const;
    const withdrawn = cause instanceof MissingAtSourceError ? NOTHING_KNOWN : {};
    if (cause instanceof InstallFailure && cause.code === 'E_CONFLICT_USER_CANCEL') {
      return { ...failure, app_id, declined: true };
    }
    await attempt('state write', () =>
      recordCheck(userDataDir, app_id, { ...failure, checkedAt, ...withdrawn }),
    );
    return { ...failure, app_id };
  } finally {
    pushToShell('app-update:progress', { app_id, step: 'ended' });
    await attempt('removing the staged package', () => rm(stagedPath, { force: true }));
  }
}

async function install(
  params: InstallParams,
  source: UpdateSource,
  artifactPath: string,
): Promise<Installed> {
  const { app_id, download_url, expected_sha256: expected } = params;
  requireNetwork(source, app_id);
  const digest = await stagePackage(source, download_url, artifactPath, (percent) =>
    pushToShell('app-update:progress', { app_id, step: 'download', percent }),
  );
  pushToShell('app-update:progress', { app_id, step: 'install' });
  if (expected && expected.toLowerCase() !== digest) {
    throw new Error(`sha256 mismatch: expected ${expected}, got ${digest}`);
  }
  const version = await readPackageVersion(artifactPath, params.remote_version);
  // An app that was deleted during the download must not come back.
  if (!readAppUpdateState(getUserDataDir(), app_id)) throw new Error(describeUnsubscribed(app_id));

  const result = await installService
    .installArtifact({
      origin: 'update',
      artifactPath,
      checksum: `sha256:${digest}`,
      name: app_id,
      targetAppId: chooseTargetId(params),
      sessionId: `update-${app_id}-${Date.now()}`,
      release: { version, releaseId: params.marketplace_release_id },
      hooks: buildConsentHooks(source.type === 'marketplace' ? 'marketplace' : 'file-import'),
    })
    .catch((error) => {
      throw new Error(`install threw: ${messageOf(error)}`);
    });
  if (result.ok) return { ...result, version };
  const { code, message } = result.error;
  throw new InstallFailure(code, `install pipeline rejected: ${code} ${message}`.trim());
}

/**
 * The source may have released again since the check. An older package is refused: recorded as the
 * offered version, it would keep that from ever being offered again.
 */
async function readPackageVersion(artifactPath: string, offered: string): Promise<string> {
  const { version } = (await peekManifestJson(await readFile(artifactPath))) ?? {};
  if (!isText(version)) return offered;
  if (looseVersionGt(offered, version)) {
    throw new Error(`the source offers ${offered}, but its package holds ${version}`);
  }
  return looseVersionGt(version, offered) ? version : offered;
}

/** A source must not replace another app: it would inherit that app's data, secrets and grants. */
function chooseTargetId({ app_id, remote_app_id }: InstallParams): string {
  const id = normalizeV2IdToV1AppId(remote_app_id?.trim() || app_id);
  const isOwnId = id === normalizeV2IdToV1AppId(app_id);
  const isInstalled = findInstalledApp(app_id) !== undefined;
  if (id === app_id || isCoexistingId(app_id, id) || (isOwnId && isInstalled)) return app_id;
  if (existsSync(getAppContainerDir(id))) {
    throw new Error(`the update names the id of another installed app: ${id}`);
  }
  // What an app has saved stays under its id, so under another it would start anew, beside the old one.
  return isInstalled || isReverseDnsAppId(app_id) ? app_id : id;
}

/** The update is committed by now, so none of these steps may report a failure. */
async function finishUpdate(
  { app_id, installMode, version }: Installed,
  { app_id: previousId, marketplace_release_id }: InstallParams,
  source: UpdateSource,
): Promise<void> {
  await attempt('post-commit state write', () => {
    const isNewRelease = source.type === 'marketplace' && marketplace_release_id;
    const stored = isNewRelease ? { ...source, release_id: marketplace_release_id } : source;
    recordInstall(getUserDataDir(), app_id, version, stored);
    if (app_id !== previousId) deleteAppUpdateState(getUserDataDir(), previousId);
    trackEvent('app_update', { app_id, previous_app_id: previousId, version, source: source.type });
  });
  await attempt('clearExternalRootCache', () =>
    Promise.all([app_id, previousId].map(clearExternalRootCache)),
  );
  // A branch with unmerged edits keeps the old version, so show the copy that has the new one.
  clearIncomingPreview(app_id);
  setActiveAppMode(app_id, installMode);
  notifyRendererAppInstalled(app_id, 'update', { installMode, activeMode: installMode });
  pushToShell('app-update:installed', { app_id, version });
}

const describeUnsubscribed = (appId: string) =>
  `app ${appId} is not subscribed (no entry in update-state-store)`;

async function attempt(what: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.warn(`[update-installer] ${what} failed:`, messageOf(error));
  }
}
