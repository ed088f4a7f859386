// Why a direct chat gives no answer.
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';

const chat = defineTexts({
  busy: { en: 'The CLI is still working on the last message', zh: 'CLI 上一轮还在进行中' },
  notStarted: {
    en: 'The Claude Code CLI could not be started: {reason}',
    zh: '无法启动 Claude Code CLI：{reason}',
  },
  notSent: {
    en: 'The message did not reach the Claude Code CLI: {reason}',
    zh: '发送到 Claude Code CLI 失败：{reason}',
  },
  exited: {
    en: 'The Claude Code CLI has exited (code {code})',
    zh: 'Claude Code CLI 已退出（code {code}）',
  },
  exitedWith: {
    en: 'The Claude Code CLI has exited (code {code}):\n{output}',
    zh: 'Claude Code CLI 已退出（code {code}）：\n{output}',
  },
});

export const createDirectChatTranslator = (locale: Locale) =>
  createTranslator({ chat }, () => locale);
