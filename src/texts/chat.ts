import { pair } from './pair.ts';

export const chatTexts = pair({
  en: {
    fileAttached: '📎 Attached “%s”',
    appInstalledNotify: '“%s” is installed and ready.',
    appUpdatedNotify: '“%s” has been updated.',
  },
  zh: {
    fileAttached: '📎 已附上“%s”',
    appInstalledNotify: '“%s”已安装，可以使用了。',
    appUpdatedNotify: '“%s”已更新。',
  },
});
