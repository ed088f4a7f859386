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

/** By capability name. */
export const capabilityLabels = defineTexts({
  timer: { en: 'Timers', zh: '定时器' },
  storage: { en: 'Storage', zh: '存储' },
  notification: { en: 'Notifications', zh: '通知' },
  network: { en: 'Network', zh: '网络' },
  clipboard: { en: 'Clipboard', zh: '剪贴板' },
  app_comm: { en: 'App Communication', zh: '应用通信' },
  websocket: 'WebSocket',
  sqlite: { en: 'SQLite Database', zh: 'SQLite 数据库' },
  camera: { en: 'Camera', zh: '摄像头' },
  location: { en: 'Location', zh: '位置' },
  media_capture: { en: 'Screen Capture', zh: '屏幕捕获' },
  filesystem: { en: 'File System', zh: '文件系统' },
  local_network: { en: 'Local Network', zh: '本地网络' },
  background_task: { en: 'Background Tasks', zh: '后台任务' },
  device_control: { en: 'Device Control', zh: '设备控制' },
  secure_credential: { en: 'Secure Credentials', zh: '安全凭证' },
});
