import { defineTexts } from '../../contracts/texts/translator.ts';

export const marketUpgradeTexts = defineTexts({
  required: {
    en: 'The marketplace needs KivoStrell {version} or later. You have {current}.',
    zh: '应用市场需要 KivoStrell {version} 或更高版本，当前版本为 {current}。',
  },
  available: {
    en: 'The marketplace recommends KivoStrell {version}. You have {current}.',
    zh: '应用市场建议升级到 KivoStrell {version}，当前版本为 {current}。',
  },
  open: { en: 'Open {host}', zh: '打开 {host}' },
  dismiss: { en: 'Dismiss', zh: '关闭' },
});
