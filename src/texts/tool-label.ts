import { TOOL_DISPLAY_NAMES } from '../../contracts/engine/vocabulary.ts';
import { ownValue } from '../../contracts/records.ts';
import { defineTexts, type Locale } from '../../contracts/texts/translator.ts';

/** By the first word of the tool's name. */
const families = defineTexts({
  app: { en: '📦 Looking into the app', zh: '📦 查看应用' },
  ask: { en: '💬 Asking you', zh: '💬 向你提问' },
  browser: { en: '🌐 Using the browser', zh: '🌐 使用浏览器' },
  debug: { en: '🔧 Checking the app', zh: '🔧 检查应用' },
  execute: { en: '💻 Running code', zh: '💻 运行代码' },
  feishu: { en: '💬 Writing a message', zh: '💬 发送消息' },
  im: { en: '💬 Using your chats', zh: '💬 使用聊天' },
  probe: { en: '🔧 Trying the app', zh: '🔧 试用应用' },
  process: { en: '💻 Running command', zh: '💻 运行命令' },
  send: { en: '📎 Sending file', zh: '📎 发送文件' },
  set: { en: '📋 Planning', zh: '📋 制定计划' },
  terminal: { en: '💻 Running command', zh: '💻 运行命令' },
});

/** What the agent does with a tool. An app's own tool has only its name. */
export function labelOfTool(name: string, locale: Locale): string {
  const label = ownValue(TOOL_DISPLAY_NAMES, name);
  if (label) return label[locale];
  const [, owner, plain = name] = /^(.+?)__(.+)$/.exec(name) ?? [];
  const family = owner ? undefined : ownValue(families, plain.split('_', 1)[0] ?? '');
  if (family) return family[locale];
  const words = plain.replace(/[_-]+/g, ' ').trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
