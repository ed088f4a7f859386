import { defineTexts } from '../../contracts/texts/translator.ts';

export const privacyTexts = defineTexts({
  title: { en: 'Before you start', zh: '温馨提示' },
  greeting: {
    en: 'Welcome to KivoStrell!',
    zh: '尊敬的 KivoStrell 用户您好，欢迎使用 KivoStrell！',
  },
  beforeLinks: {
    en: 'Before you use our product or services, please read the ',
    zh: '请您在使用我们的产品/服务前，务必仔细阅读',
  },
  link: { en: '{label}', zh: '《{label}》' },
  betweenLinks: { en: ' and the ', zh: '及' },
  afterLinks: {
    en: '. Pay particular attention to the rules that affect your rights, and to how KivoStrell collects and uses your personal information.',
    zh: '。在阅读《用户协议》时请您重点关注与您重大权益的规则。在阅读《KivoStrell 隐私协议》时请您关注涉及 KivoStrell 收集和使用您个人信息的条款。',
  },
  decline: { en: 'Decline and quit', zh: '不同意，退出应用' },
  agree: { en: 'Agree and continue', zh: '同意并继续' },
  back: { en: 'Back', zh: '返回' },
  close: { en: 'Close', zh: '关闭' },
});
