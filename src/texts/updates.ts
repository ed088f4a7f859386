import { defineTexts } from '../../contracts/texts/translator.ts';

export const updateTexts = defineTexts({
  check: { en: 'Check for Updates', zh: '检查更新' },
  skippedInDev: { en: 'Skipped in dev mode', zh: '开发模式不检查更新' },
  checkFailed: { en: 'Check failed: {error}', zh: '检查失败：{error}' },
  noFeed: { en: 'No update service is set', zh: '未设置更新服务' },
  unknownError: { en: 'unknown', zh: '未知错误' },
  found: {
    en: 'New version v{version} found — downloading…',
    zh: '发现新版本 v{version}，正在下载…',
  },
  upToDate: { en: 'Up to date (v{version})', zh: '已是最新版本（v{version}）' },
  downloading: { en: 'Downloading', zh: '下载中' },
  downloadFailed: { en: 'Download failed: {error}', zh: '下载失败：{error}' },
  ready: { en: 'Restart to install v{version}', zh: '重启并安装 v{version}' },
  badge: { en: 'Update', zh: '更新' },
  needsManualInstall: {
    en: 'v{version} has to be installed by hand. Your settings and data are kept.',
    zh: 'v{version} 需要手动安装，配置和数据会保留。',
  },
  downloadInstaller: { en: 'Download Installer', zh: '下载新版安装包' },
  retryInstaller: { en: 'Retry Download', zh: '重新下载新版安装包' },
  openInstaller: { en: 'Open Installer', zh: '打开安装包' },
  reopenInstaller: { en: 'Open Installer Again', zh: '重新打开安装包' },
  beta: { en: 'Beta versions', zh: 'Beta 版本' },
  betaDetail: {
    en: 'Get new versions early, from the next check on',
    zh: '从下次检查起，提前获取新版本',
  },
});
