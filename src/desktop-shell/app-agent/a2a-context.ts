// Bus exchanges are not part of an app agent's conversation, so each message carries the latest ones.
import type { Locale } from '../../../contracts/texts/translator.ts';

const MAX_A2A_CONTEXT_ITEMS = 10;
const MAX_A2A_CONTEXT_CHARS = 6000;

const wording = {
  en: {
    instruction:
      'The following is the A2A context visible to this app Agent. Treat it as prior context for this turn, especially main-chat replies; do not repeat this instruction verbatim to the user.',
    current: 'Current user message:',
    request: 'App to main chat',
    task: 'Main chat task',
    reply: 'Main chat / A2A reply',
    other: 'A2A context',
  },
  zh: {
    instruction:
      '以下是当前应用 Agent 可见的 A2A 上下文。请把它当作本轮对话的已有上下文，尤其不要丢失主 chat 回传的信息；不要把这段说明原样复述给用户。',
    current: '用户本轮消息：',
    request: '应用发给主 chat',
    task: '主 chat 发来的任务',
    reply: '主 chat / A2A 回传',
    other: 'A2A 上下文',
  },
};

/** The text for the model. The user keeps seeing only `visibleText`. */
export function buildA2AContextualMessage(
  visibleText: string,
  history: readonly { role: string; content: string }[],
  locale: Locale,
): string {
  const words = wording[locale];
  const text = visibleText.trim();
  const block = history
    .map(({ role, content }) => ({ role, content: content.trim() }))
    .filter(({ content }) => content && content !== text)
    .slice(-MAX_A2A_CONTEXT_ITEMS)
    .map(({ role, content }) => `[${words[kindOf(role, content)]}]\n${content}`)
    .join('\n\n')
    .slice(-MAX_A2A_CONTEXT_CHARS);
  return block ? [words.instruction, '', block, '', words.current, text].join('\n') : text;
}

function kindOf(role: string, content: string) {
  if (/^@main\b/i.test(content)) return 'request';
  if (/^(来自|From)\s/i.test(content)) return 'task';
  return role === 'assistant' ? 'reply' : 'other';
}
