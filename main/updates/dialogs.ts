// The updater's message boxes. Without a window none can be shown, which counts as a cancel.
import type { MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type { ManualMigrationState } from '../../contracts/ipc/desktop-update.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readPageLocale } from '../core/page-locale.ts';

const installPrompts = {
  en: (version: string) => ({
    message: `KivoStrell v${version} is ready to install`,
    detail:
      'A restart stops any work in progress. Your apps, chats and settings are kept. Otherwise the update is installed when you quit.',
    buttons: ['Restart Now', 'Later'],
  }),
  zh: (version: string) => ({
    message: `KivoStrell v${version} 已准备就绪`,
    detail: '重启会中断正在进行的任务，应用、对话和配置都会保留。选择稍后，将在退出时安装。',
    buttons: ['立即重启', '稍后'],
  }),
};

export async function askToInstall(version: string): Promise<boolean> {
  const window = getMainWindow();
  const texts = installPrompts[window ? await readPageLocale(window) : 'en'](version);
  // The box appears unprompted, perhaps while the user is typing: Enter must not restart.
  return (await show({ type: 'info', ...texts, defaultButton: 1 })) === 0;
}

export async function showDownloadError(version: string, error: string): Promise<void> {
  const detail = error || '请稍后在设置中重新检查更新。';
  await show({ type: 'error', message: `v${version} 下载失败`, detail, buttons: ['好'] });
}

export async function askToDownloadInstaller(state: ManualMigrationState): Promise<boolean> {
  const { version, reason, currentTeamId = '未知', targetTeamId = '未知' } = state;
  const details = {
    'team-id-changed': `检测到新版签名团队已变化（当前 ${currentTeamId} → 新版 ${targetTeamId}）。macOS 无法静默完成这类更新，请下载新版安装包并覆盖安装，配置和数据会保留。`,
    'bundle-id-changed':
      '新版应用标识已变更（品牌升级），macOS 无法静默完成这类更新。请下载并安装新版，您的配置与数据会自动迁移。',
    'signature-unverified':
      '新版更新包的签名无法确认与当前应用一致。为避免静默更新失败，请下载新版安装包并覆盖安装，配置和数据会保留。',
  };
  const button = await show({
    type: 'warning',
    message: `v${version} 需要手动安装`,
    detail: details[reason],
    buttons: ['下载新版安装包', '稍后'],
    defaultButton: 0,
  });
  return button === 0;
}

const show = (options: MessageBoxOptions) =>
  getDesktop()
    .dialogs.message(options, getMainWindow())
    .then(
      ({ button }) => button,
      () => undefined,
    );
