// Why an app failed its self-test. The user reads these, and so does the agent that repairs it.
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

const failure = defineTexts({
  blank: {
    en: 'The page is blank: it shows no text, image or control.',
    zh: '页面是空白的：没有显示任何文字、图片或控件。',
  },
  noDesktop: {
    en: 'The desktop could not be reached, so the test did not run ({error}).',
    zh: '无法连接桌面端，自测没有运行（{error}）。',
  },
  hung: {
    en: 'The page did not respond in time. It may be in an endless loop, or the computer was busy ({error}).',
    zh: '页面没有及时响应，可能陷入了死循环，也可能是电脑当时太忙（{error}）。',
  },
  unfinished: {
    en: 'The interaction did not complete ({error})',
    zh: '真实交互没有完成（{error}）',
  },
  shownByPage: {
    en: 'The page reported a failure: “{marker}”',
    zh: '页面显示了失败信息「{marker}」',
  },
  noOutput: {
    en: 'The main action wrote no output file (expected: {label})',
    zh: '核心操作之后没有出现符合预期的真实产物文件（{label}）',
  },
  separator: { en: '. ', zh: '；' },
  withPageText: {
    en: '{reasons}. The page then showed: {text}',
    zh: '{reasons}。真实交互后页面状态摘要：{text}',
  },
});

const artifact = defineTexts({
  generic: { en: 'a file that is not empty', zh: '非空输出文件' },
  media: { en: 'a media file >100KB', zh: '>100KB 的媒体文件' },
  audio: { en: 'an audio file >16KB', zh: '>16KB 的音频文件' },
  image: { en: 'an image >512B', zh: '>512B 的图片文件' },
  document: { en: 'a document or archive >1KB', zh: '>1KB 的文档/归档文件' },
});

export const createSelfTestTranslator = (locale: Locale) =>
  createTranslator({ failure, artifact }, () => locale);
export type SelfTestTranslator = ReturnType<typeof createSelfTestTranslator>;
