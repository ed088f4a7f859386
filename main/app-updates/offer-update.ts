// The message boxes of the launch prompt. Their texts are the same in every locale.
import type { DesktopWindow, MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type { AppUpdateState } from '../../contracts/install/update-state.ts';
import type { UpdatePromptReply } from '../../contracts/ipc/app-update.ts';
import { resolveLocalizedString } from '../../contracts/locales.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { resolveAppRuntimeDirPath } from '../app-home/app-layout.ts';
import { getDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import { locatePackage } from './checker.ts';
import { resolveKivoFile } from './directory-source.ts';
import { downloadAndInstallUpdate } from './installer.ts';
import { readManifests } from './manifests.ts';
import { recordSkip } from './update-store.ts';

const CHANGELOG_LIMIT = 800;
const [UPDATE, SKIP, LATER] = [0, 1, 2];
/** For a record from before the file name was stored. */
const DEFAULT_PACKAGE_FILE = 'app.kivo';

export async function offerUpdate(
  parent: DesktopWindow,
  appId: string,
  state: AppUpdateState,
  version: string,
): Promise<UpdatePromptReply> {
  const name = readDisplayName(appId);
  const changelog = state.latest_known_changelog?.trim().slice(0, CHANGELOG_LIMIT) || '无更新说明';
  const offer: MessageBoxOptions = {
    type: 'info',
    message: `${name} 有新版本`,
    detail: `当前版本：${state.installed_version}\n最新版本：${version}\n\n更新内容：\n${changelog}`,
    buttons: ['更新', '跳过', '稍后'],
    defaultButton: UPDATE,
    cancelButton: LATER,
  };
  let button: number;
  try {
    ({ button } = await getDesktop().dialogs.message(offer, parent));
  } catch (error) {
    console.warn(`[update-prompt] dialog failed for ${appId} (non-fatal):`, messageOf(error));
    return { ok: false, error: messageOf(error) };
  }
  if (button === UPDATE) return acceptUpdate(parent, appId, name, state, version);
  if (button === SKIP) recordSkip(getUserDataDir(), appId, version);
  return { ok: true, prompted: true };
}

/** The result names the app, since the user may have gone elsewhere during the download. */
async function acceptUpdate(
  parent: DesktopWindow,
  appId: string,
  name: string,
  state: AppUpdateState,
  version: string,
): Promise<UpdatePromptReply> {
  const show = async (type: 'info' | 'error', message: string, detail: string) => {
    if (parent.isDestroyed) return;
    const box = { type, message, detail, buttons: ['好'] };
    await getDesktop()
      .dialogs.message(box, parent)
      .catch(() => {});
  };
  const showFailure = (detail: string) => show('error', `${name} 更新失败`, detail);
  const explain = (error: string) => `${error || '未知错误'}\n\n保留原版本，可稍后重试。`;

  let download_url: string;
  try {
    download_url = await locateKnownPackage(state, version);
  } catch (error) {
    await showFailure(explain(messageOf(error)));
    return { ok: false, error: messageOf(error) };
  }
  if (!download_url) {
    await showFailure(
      '暂无法获取更新文件信息\n\n后台还未拉到最新发布的校验信息，请稍后重新打开应用再试一次。',
    );
    const error = 'marketplace artifact sha256 not yet known — wait for the next background poll';
    return { ok: false, error };
  }

  const result = await downloadAndInstallUpdate({
    app_id: appId,
    remote_app_id: state.latest_known_app_id ?? undefined,
    download_url,
    expected_sha256: state.latest_known_sha256 ?? undefined,
    remote_version: version,
    marketplace_release_id: state.latest_known_release_id ?? undefined,
  });
  if (result.ok) {
    const detail =
      '应用已更新到新版本，已自动重新加载。如果界面看起来还没变化，请关闭后重新打开，或切到其他应用再切回来。';
    await show('info', `${name} 更新完成`, `已更新到 ${version}\n\n${detail}`);
  } else await showFailure(explain(result.error));
  return { ok: true, prompted: true };
}

async function locateKnownPackage(state: AppUpdateState, version: string): Promise<string> {
  const { update_source: source, latest_known_file, latest_known_sha256 } = state;
  const quarn_file =
    latest_known_file ??
    (source.type === 'directory' ? await resolveKivoFile(source.path) : DEFAULT_PACKAGE_FILE);
  const artifact_sha256 = latest_known_sha256 ?? undefined;
  return locatePackage(source, { version, quarn_file, artifact_sha256 });
}

function readDisplayName(appId: string): string {
  const locale = /^zh/i.test(Intl.DateTimeFormat().resolvedOptions().locale) ? 'zh-CN' : 'en';
  const folder = resolveAppRuntimeDirPath(appId);
  const names = (folder ? readManifests(folder) : []).map(({ name }) =>
    resolveLocalizedString(name, locale).trim(),
  );
  return names.find(Boolean) ?? appId;
}
