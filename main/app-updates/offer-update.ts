// The message boxes of the launch prompt.
import type { DesktopWindow, MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type { AppUpdateState } from '../../contracts/install/update-state.ts';
import type { UpdatePromptReply } from '../../contracts/ipc/app-update.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import { nameOfApp } from '../app-home/app-name.ts';
import { getDesktop } from '../core/desktop.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { getUserDataDir } from '../core/paths.ts';
import { locatePackage } from './checker.ts';
import { resolveKivoFile } from './directory-source.ts';
import { downloadAndInstallUpdate } from './installer.ts';
import { recordSkip } from './update-store.ts';

const CHANGELOG_LIMIT = 800;
const [UPDATE, SKIP, LATER] = [0, 1, 2];
/** For a record from before the file name was stored. */
const DEFAULT_PACKAGE_FILE = 'app.kivo';

const update = defineTexts({
  title: { en: '{name} has an update', zh: '{name} 有新版本' },
  detail: {
    en: 'Your version: {installed}\nNew version: {version}\n\nWhat is new:\n{changelog}',
    zh: '当前版本：{installed}\n最新版本：{version}\n\n更新内容：\n{changelog}',
  },
  noChangelog: { en: 'No notes', zh: '无更新说明' },
  accept: { en: 'Update', zh: '更新' },
  skip: { en: 'Skip', zh: '跳过' },
  later: { en: 'Later', zh: '稍后' },

  done: { en: '{name} was updated', zh: '{name} 更新完成' },
  doneDetail: {
    en: 'It is now at version {version}.\n\nThe app has been loaded again. If it still looks the same, close and reopen it, or switch to another app and back.',
    zh: '已更新到 {version}\n\n应用已更新到新版本，已自动重新加载。如果界面看起来还没变化，请关闭后重新打开，或切到其他应用再切回来。',
  },
  keptWork: {
    en: 'Your own changes are kept in the app’s Branch.',
    zh: '你自己的修改已保留在分支应用中。',
  },
  failed: { en: '{name} could not be updated', zh: '{name} 更新失败' },
  failedDetail: {
    en: '{error}\n\nThe installed version stays. You can try again later.',
    zh: '{error}\n\n保留原版本，可稍后重试。',
  },
  unknownError: { en: 'Unknown error', zh: '未知错误' },
  noDigest: {
    en: 'The checksum of the new version is not known yet. Open the app again in a while to retry.',
    zh: '暂无法获取更新文件信息\n\n后台还未拉到最新发布的校验信息，请稍后重新打开应用再试一次。',
  },
  close: { en: 'OK', zh: '好' },
});
const translatorFor = (locale: Locale) => createTranslator({ update }, () => locale);

export async function offerUpdate(
  parent: DesktopWindow,
  appId: string,
  state: AppUpdateState,
  version: string,
): Promise<UpdatePromptReply> {
  const locale = await readMainWindowLocale();
  const t = translatorFor(locale);
  const name = nameOfApp(appId, locale);
  const changelog =
    state.latest_known_changelog?.trim().slice(0, CHANGELOG_LIMIT) || t('update.noChangelog');
  const installed = state.installed_version;
  const offer: MessageBoxOptions = {
    type: 'info',
    message: t('update.title', { name }),
    detail: t('update.detail', { installed, version, changelog }),
    buttons: [t('update.accept'), t('update.skip'), t('update.later')],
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
  if (button === UPDATE) return acceptUpdate(parent, { appId, name, state, version, t });
  if (button === SKIP) recordSkip(getUserDataDir(), appId, version);
  return { ok: true, prompted: true };
}

interface AcceptedUpdate {
  appId: string;
  name: string;
  state: AppUpdateState;
  version: string;
  t: ReturnType<typeof translatorFor>;
}

/** The result names the app, since the user may have gone elsewhere during the download. */
async function acceptUpdate(
  parent: DesktopWindow,
  { appId, name, state, version, t }: AcceptedUpdate,
): Promise<UpdatePromptReply> {
  const show = async (type: 'info' | 'error', message: string, detail: string) => {
    if (parent.isDestroyed) return;
    const box: MessageBoxOptions = { type, message, detail, buttons: [t('update.close')] };
    await getDesktop()
      .dialogs.message(box, parent)
      .catch(() => {});
  };
  const showFailure = (detail: string) => show('error', t('update.failed', { name }), detail);
  const explain = (error: string) =>
    t('update.failedDetail', { error: error || t('update.unknownError') });

  let download_url: string;
  try {
    download_url = await locateKnownPackage(state, version);
  } catch (error) {
    await showFailure(explain(messageOf(error)));
    return { ok: false, error: messageOf(error) };
  }
  if (!download_url) {
    await showFailure(t('update.noDigest'));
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
    const notes = [t('update.doneDetail', { version: result.installed_version })];
    if (result.keeps_own_work) notes.push(t('update.keptWork'));
    await show('info', t('update.done', { name }), notes.join('\n\n'));
  } else if (!result.declined) await showFailure(explain(result.error));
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
