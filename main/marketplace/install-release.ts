import type { InstallErrorCode, InstallResult } from '../../contracts/install/records.ts';
import { variantOf } from '../../contracts/install/update-state.ts';
import type { AppInstalledNotice } from '../../contracts/ipc/app-files.ts';
import type { Failure } from '../../contracts/ipc/index.ts';
import type { MarketplaceInstallRequest } from '../../contracts/marketplace/records.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { normalizeV2IdToV1AppId } from '../../contracts/package/app-id.ts';
import { lineageOf } from '../../contracts/package/lineage.ts';
import { peekManifestJson } from '../../contracts/package/zip/unpack.ts';
import { coexistingId } from '../../contracts/publish/install-decision.ts';
import { isText } from '../../contracts/records.ts';
import { setActiveAppMode } from '../app-home/app-paths.ts';
import { clearIncomingPreview } from '../app-home/incoming-previews.ts';
import { getDeletedAppTombstone } from '../app-index/tombstones.ts';
import { refreshInstalledAppWebContentsFromDisk } from '../app-lifecycle/reload-app.ts';
import { InstallFailure } from '../install/failure.ts';
import { installService } from '../install/install-service.ts';
import { promptLeftData, promptSameApp, tellAboutKeptWork } from '../install/prompts.ts';
import { findInstalledApp, relateToInstalled } from '../install/same-id.ts';
import { pushToShell } from '../ipc/push.ts';
import { trackEvent } from '../logs/analytics.ts';
import { buildConsentHooks } from '../package-transfer/consent.ts';
import { loadConfig } from './config.ts';
import { isAppId } from './outbound.ts';
import { createReporter, type ProgressListener, reportDone, reportFailure } from './progress.ts';
import { downloadRelease, withStagedPackage } from './release-package.ts';
import { findMarketplaceSource, updateSubscription } from './subscriptions.ts';

type Installed = Extract<InstallResult, { ok: true }>;

/** Never throws. The last progress record has the phase `done` or `error`. */
export async function installRelease(
  request: MarketplaceInstallRequest,
  onProgress?: ProgressListener,
): Promise<{ ok: true; app_id: string } | (Failure & { errorCode?: InstallErrorCode })> {
  const report = await createReporter(request?.release_id, onProgress);
  try {
    const { manifest_app_id, artifact_sha256, family_id } = request ?? {};
    if (!isAppId(manifest_app_id)) throw new Error('invalid app id');
    if (!isText(artifact_sha256)) throw new Error('the release names no package');
    if (!isText(family_id)) throw new Error('the release names no family');
    const config = loadConfig();
    const download = await downloadRelease(config, request, report);
    if (!download.ok) {
      console.warn(
        `[marketplace:install] download failed app=${manifest_app_id} sha=${artifact_sha256} code=${download.errorCode}: ${download.error}`,
      );
      throw new Error(download.error);
    }

    const app_id = await withStagedPackage(download.buf, report, async (artifactPath) => {
      const result = await installService.installArtifact({
        origin: 'marketplace',
        artifactPath,
        checksum: `sha256:${artifact_sha256.toLowerCase()}`,
        name: manifest_app_id,
        targetAppId: await chooseTargetId(request, download.buf, config.base_url),
        release: { version: request.version, releaseId: request.release_id },
        hooks: buildConsentHooks('marketplace'),
      });
      if (!result.ok) {
        throw new InstallFailure(result.error.code, result.error.message || 'install failed');
      }
      await finishInstall(result, request, config.base_url);
      return result.app_id;
    });
    reportDone(report, 'installed');
    return { ok: true, app_id };
  } catch (error) {
    const failure = reportFailure(report, messageOf(error));
    return error instanceof InstallFailure ? { ...failure, errorCode: error.code } : failure;
  }
}

/** The shell adds the app to its list, or refreshes it, without opening it. */
export function notifyRendererAppInstalled(
  appId: string,
  op: AppInstalledNotice['op'],
  modes?: Pick<AppInstalledNotice, 'installMode' | 'activeMode'>,
): void {
  pushToShell('cli-app-installed', { appId, op, action: 'none', ...modes });
}

/**
 * Any publisher can choose any app id, and copy the lineage of a public package. Only the variant that
 * an app follows tells whose release this is. Another publisher's never takes an app's place and data
 * unless the user agrees, and asking makes sense only if it claims to be the same app.
 */
async function chooseTargetId(
  request: MarketplaceInstallRequest,
  bytes: Buffer,
  base_url: string,
): Promise<string> {
  const { manifest_app_id, family_id, variant_id } = request;
  const id = normalizeV2IdToV1AppId(manifest_app_id);
  const manifest = (await peekManifestJson(bytes)) ?? {};
  const lineage = lineageOf(manifest).dna_id;
  const variant = variantOf({ ...request, type: 'marketplace', base_url });
  // Earlier versions installed beside another app under its family or its lineage.
  const besideIds = [variant_id, family_id, lineage].flatMap((one) =>
    one ? [coexistingId({ id, lineage: one })] : [],
  );
  const known = [id, ...besideIds].find(
    (one) => findInstalledApp(one) && variantOf(findMarketplaceSource(one)) === variant,
  );
  if (known) return known === id ? manifest_app_id : known;
  const [besideId = manifest_app_id] = besideIds;
  const name = isText(manifest.name) ? manifest.name : manifest_app_id;
  const relation = relateToInstalled({ appId: id, manifest, lineage });
  if (relation.kind === 'other') return besideId;
  const deleted = getDeletedAppTombstone(id);
  if (relation.kind === 'new' && (!deleted || deleted.variant === variant)) return manifest_app_id;
  const answer =
    relation.kind === 'new'
      ? await promptLeftData(name)
      : await promptSameApp({ name }, relation.installed);
  if (answer === 'cancel') {
    throw new InstallFailure('E_CONFLICT_USER_CANCEL', 'user cancelled the install');
  }
  if (answer === 'other') return besideId;
  const isBeside = relation.kind !== 'new' && relation.installed.appId !== id;
  return isBeside ? relation.installed.appId : manifest_app_id;
}

/** The app is installed by now, so none of these steps may report a failure. */
async function finishInstall(
  { app_id, keepsOwnWork }: Installed,
  request: MarketplaceInstallRequest,
  baseUrl: string,
) {
  const { family_id, variant_id, version } = request;
  const attempt = async (what: string, step: () => unknown) => {
    try {
      await step();
    } catch (error) {
      console.warn(`[marketplace] post-install ${what} failed: ${messageOf(error)}`);
    }
  };
  await attempt('update subscription', () => updateSubscription({ ...request, app_id }, baseUrl));
  trackEvent('app_install', { source: 'marketplace', app_id, family_id, variant_id, version });
  trackEvent('marketplace_install', { family_id, variant_id, version });
  clearIncomingPreview(app_id);
  setActiveAppMode(app_id, 'main');
  // The app is hidden behind the marketplace, and the shell reloads only what it shows.
  void refreshInstalledAppWebContentsFromDisk(app_id).catch(() => {});
  notifyRendererAppInstalled(app_id, 'install', { installMode: 'main', activeMode: 'main' });
  // The install is over for its caller, whatever the user does with this message.
  if (keepsOwnWork) void tellAboutKeptWork(findInstalledApp(app_id)?.name ?? app_id);
}
