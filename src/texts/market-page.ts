import { defineTexts } from '../../contracts/texts/translator.ts';

export const marketPageTexts = defineTexts({
  name: { en: 'KivoHub', zh: 'Kivo集市' },
  discover: { en: 'Discover', zh: '发现' },
  publish: { en: 'Publish', zh: '发布' },
  import: { en: 'Import', zh: '导入' },
  settings: { en: 'Settings', zh: '设置' },
  imported: { en: '✓ App installed', zh: '✓ 应用已安装' },
  importFailed: { en: 'Import failed', zh: '导入失败' },

  loading: { en: 'Loading KivoHub', zh: '正在加载Kivo集市' },
  loadFailed: { en: 'KivoHub failed to load', zh: 'Kivo集市加载失败' },
  retry: { en: 'Retry', zh: '重试' },
  changeService: { en: 'Change service', zh: '更换服务' },
  close: { en: 'Close', zh: '关闭' },

  termsTitle: { en: 'KivoStrell KivoHub Disclaimer', zh: 'KivoStrell Kivo集市免责声明' },
  termsSubtitle: {
    en: 'Please read the following carefully before using KivoHub',
    zh: '在使用Kivo集市之前，请仔细阅读以下声明',
  },
  agree: { en: 'I have read and agree', zh: '我已阅读并同意' },
  disagree: { en: 'Disagree, go back', zh: '不同意，返回' },
  scrollHint: { en: 'Please read the full content before agreeing', zh: '请阅读完整内容后同意' },
  lastUpdated: { en: 'Last updated: May 13, 2026', zh: '最后更新日期：2026 年 5 月 13 日' },
});
