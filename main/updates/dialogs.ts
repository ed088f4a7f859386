// The updater's message boxes. Without a window none can be shown, which counts as a cancel.
import type { MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import type { ManualMigrationState } from '../../contracts/ipc/desktop-update.ts';
import { getDesktop } from '../core/desktop.ts';
import { getMainWindow } from '../core/main-window.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';
import { getTranslator } from './texts.ts';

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
  const texts = installPrompts[await readMainWindowLocale()](version);
  // The box appears unprompted, perhaps while the user is typing: Enter must not restart.
  return (await show({ type: 'info', ...texts, defaultButton: 1, cancelButton: 1 })) === 0;
}

export async function showDownloadError(version: string, detail: string): Promise<void> {
  const t = await getTranslator();
  const message = t('updates.downloadFailed', { version });
  await show({ type: 'error', message, detail, buttons: [t('updates.close')] });
}

export async function askToDownloadInstaller(state: ManualMigrationState): Promise<boolean> {
  const t = await getTranslator();
  const { version, reason, currentTeamId, targetTeamId } = state;
  const currentTeam = currentTeamId ?? t('updates.unknown');
  const targetTeam = targetTeamId ?? t('updates.unknown');
  const button = await show({
    type: 'warning',
    message: t('updates.manual', { version }),
    detail: t(`updates.${reason}`, { currentTeam, targetTeam }),
    buttons: [t('updates.download'), t('updates.later')],
    defaultButton: 0,
    cancelButton: 1,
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
