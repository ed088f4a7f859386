import { defineTexts } from '../../contracts/texts/translator.ts';

export const appInfoTexts = defineTexts({
  updates: { en: 'Updates', zh: '更新' },
  checkForUpdates: { en: 'Check for updates', zh: '检查更新' },
  upToDate: { en: 'This is the newest version.', zh: '已是最新版本。' },
  updateAvailable: { en: 'Version {version} is available.', zh: '有新版本 {version}。' },
  install: { en: 'Update', zh: '更新' },
  skip: { en: 'Skip this version', zh: '跳过此版本' },
  skipped: { en: 'Version {version} is skipped.', zh: '已跳过 {version} 版。' },
  updated: { en: 'Updated to version {version}.', zh: '已更新到 {version} 版。' },
  keptWork: {
    en: 'Your own changes are kept in the app’s Branch.',
    zh: '你自己的修改已保留在分支应用中。',
  },
  updateFailed: { en: 'The last attempt failed: {reason}', zh: '上次尝试失败：{reason}' },
  highlights: { en: 'Highlights', zh: '亮点' },
  capabilities: { en: 'Capabilities', zh: '能力' },
  links: { en: 'Links', zh: '链接' },
  homepage: { en: 'Homepage', zh: '主页' },
  repository: { en: 'Source code', zh: '源代码' },
  derived: { en: 'Derived from', zh: '基于' },
  ported: { en: 'Ported from', zh: '移植自' },
  inspired: { en: 'Inspired by', zh: '灵感来源' },
});
