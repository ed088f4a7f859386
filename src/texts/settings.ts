import { defineTexts } from '../../contracts/texts/translator.ts';

export const settingsTexts = defineTexts({
  modelUnset: { en: 'No model is set up yet', zh: '尚未配置模型' },
  version: { en: 'Version', zh: '版本' },
  languageDetail: { en: 'For the desktop and its apps', zh: '用于桌面和其中的应用' },
  themeDetail: { en: 'For the desktop and apps that support it', zh: '用于桌面和支持主题的应用' },
  themeInMidnight: {
    en: 'Midnight is always dark. This choice applies to the other layouts',
    zh: '“午夜”始终为深色，此选项用于其他布局',
  },
  device: { en: 'This device', zh: '本机标识' },
  copyDeviceId: { en: 'Copy device ID', zh: '复制设备 ID' },
  copied: { en: 'Copied', zh: '已复制' },
  privacy: { en: 'Privacy policy', zh: '隐私协议' },
  privacyDetail: {
    en: 'What is collected and where it is kept',
    zh: '收集哪些信息，以及保存在哪里',
  },
});
