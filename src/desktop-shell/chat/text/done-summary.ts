// After it has made or changed an app, the agent sums up technically what the app's card says better.
import { type ChatMessage, readUpdateDiff } from '../../../store/chat/message.ts';

/** Each needs a code span and one of both. */
const signs = [
  [/已写入[\s\S]*`[^`]+`/, /语法检查|已创建完成|已修改完成/],
  [
    /已修复|已移除|已替换|已按|重新验证|语法检查通过|违规并|声明.*冲突/,
    /语法检查|未发现|规则复查|检查通过|已创建完成|已更新完成|已修改完成/,
  ],
  [/未发现|规则复查|检查通过|已创建完成|已更新完成/],
];

/** An ordinary answer may use the same words, so it takes the card of an app in the same turn. */
export function isToldByAppCard(messages: readonly ChatMessage[], index: number): boolean {
  const content = messages[index]?.content ?? '';
  if (!/`[^`]+`/.test(content)) return false;
  if (!signs.some((all) => all.every((sign) => sign.test(content)))) return false;
  const isQuestion = ({ role }: ChatMessage) => role === 'user';
  const next = messages.findIndex((message, at) => at > index && isQuestion(message));
  const turn = messages.slice(
    messages.findLastIndex((message, at) => at < index && isQuestion(message)) + 1,
    next < 0 ? undefined : next,
  );
  return turn.some((message) => readUpdateDiff(message.content));
}
