// Detects the agent's technical summary after creating or changing an app, which the app's card
// makes redundant.
import { type ChatMessage, readUpdateDiff } from '../../../store/chat/message.ts';

/** A summary contains a code span and matches every pattern of one row. */
const summaryPatterns = [
  [/已写入[\s\S]{0,200}`[^`]+`/, /语法检查|已创建完成|已修改完成/],
  [
    /已修复|已移除|已替换|已按|重新验证|语法检查通过|违规并|声明.{0,200}冲突/,
    /语法检查|未发现|规则复查|检查通过|已创建完成|已更新完成|已修改完成/,
  ],
  [/未发现|规则复查|检查通过|已创建完成|已更新完成/],
];

/** An ordinary answer may use the same words, so the turn must also contain an app card. */
export function isCoveredByAppCard(messages: readonly ChatMessage[], index: number): boolean {
  const content = messages[index]?.content ?? '';
  if (!/`[^`]+`/.test(content)) return false;
  if (!summaryPatterns.some((all) => all.every((pattern) => pattern.test(content)))) return false;
  const isFromUser = ({ role }: ChatMessage) => role === 'user';
  const next = messages.findIndex((message, at) => at > index && isFromUser(message));
  const turn = messages.slice(
    messages.findLastIndex((message, at) => at < index && isFromUser(message)) + 1,
    next < 0 ? undefined : next,
  );
  return turn.some((message) => readUpdateDiff(message.content));
}
