import { defineTexts } from '../../contracts/texts/translator.ts';

export const chatTexts = defineTexts({
  fileAttached: { en: '📎 Attached “{name}”', zh: '📎 已附上“{name}”' },
  appInstalledNotify: {
    en: '“{name}” is installed and ready.',
    zh: '“{name}”已安装，可以使用了。',
  },
  appUpdatedNotify: { en: '“{name}” has been updated.', zh: '“{name}”已更新。' },
});
