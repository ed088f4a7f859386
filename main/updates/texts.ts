// What the updater says in its message boxes and in its replies to the settings.
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { isDiskFull } from '../core/disk-full.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const updates = defineTexts({
  close: { en: 'OK', zh: '好' },
  later: { en: 'Later', zh: '稍后' },
  downloadFailed: { en: 'v{version} could not be downloaded', zh: 'v{version} 下载失败' },
  noConnection: {
    en: 'There is no connection to the update server. Check your network.',
    zh: '无法连接更新服务器，请检查网络。',
  },
  diskFull: {
    en: 'The disk is full. Free some space and try again.',
    zh: '磁盘已满，请清理空间后重试。',
  },
  checkAgain: {
    en: 'Check for updates again later, in the settings.',
    zh: '请稍后在设置中重新检查更新。',
  },

  wrongFolder: {
    en: 'KivoStrell was not started from /Applications, so it cannot update itself safely. Quit it, open /Applications/KivoStrell.app and check again. It now runs from {path}',
    zh: '当前 KivoStrell 不是从 /Applications 启动，无法安全执行自动更新。请退出当前应用，从 /Applications/KivoStrell.app 重新打开后再检查更新。当前路径：{path}',
  },
  checking: { en: 'another check is still running', zh: '检查正在进行中，请稍候…' },
  timedOut: { en: 'no response within {seconds} s', zh: '检查更新超时（{seconds}s）' },

  manual: { en: 'v{version} has to be installed by hand', zh: 'v{version} 需要手动安装' },
  download: { en: 'Download Installer', zh: '下载新版安装包' },
  unknown: { en: 'unknown', zh: '未知' },
  'team-id-changed': {
    en: 'Another team has signed the new version (now {currentTeam}, then {targetTeam}), so macOS cannot install it in the background. Download its installer and install it over this version. Your settings and data are kept.',
    zh: '检测到新版签名团队已变化（当前 {currentTeam} → 新版 {targetTeam}）。macOS 无法静默完成这类更新，请下载新版安装包并覆盖安装，配置和数据会保留。',
  },
  'bundle-id-changed': {
    en: 'The new version has another identifier, so macOS cannot install it in the background. Download and install it. Your settings and data are carried over.',
    zh: '新版应用标识已变更（品牌升级），macOS 无法静默完成这类更新。请下载并安装新版，您的配置与数据会自动迁移。',
  },
  'signature-unverified': {
    en: 'The signature of the new version could not be matched with that of this one, so a background update might fail. Download its installer and install it over this version. Your settings and data are kept.',
    zh: '新版更新包的签名无法确认与当前应用一致。为避免静默更新失败，请下载新版安装包并覆盖安装，配置和数据会保留。',
  },
});

/** For the language of the main window. */
export async function getTranslator() {
  const locale = await readMainWindowLocale();
  return createTranslator({ updates }, () => locale);
}

/** For the user. The log has the details. */
export async function describeFailure(error: unknown): Promise<string> {
  const t = await getTranslator();
  if (isDiskFull(error)) return t('updates.diskFull');
  // `fetch` fails in this way if no answer came, and if it broke off.
  const isUnanswered = error instanceof TypeError && error.cause !== undefined;
  return t(isUnanswered ? 'updates.noConnection' : 'updates.checkAgain');
}
