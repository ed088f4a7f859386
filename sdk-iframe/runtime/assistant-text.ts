// What a run reads from the agent's own words.
import type { AgentMessage } from '@kivostrell/coding-agent/messages';
import { assistantTextHasCard } from './card-fence-parser.ts';

/** Counts only together with a question mark. */
const USER_INPUT_QUESTION_CONTEXT_PATTERN =
  /[你您](想|希望|要|需要|更|觉得)|是否|要不要|哪[个种些一]|还是|请问|确认|选择|可以吗|\b(do you|would you|should I|shall I|can you|could you|which|prefer|confirm|choose)\b/i;

const USER_INPUT_DIRECT_PATTERNS = [
  /请[你您]?(告诉我|回复|确认|选择|提供|补充)/,
  /等待?[你您]的?(回复|确认|选择)/,
  /\bplease (tell me|confirm|choose|select|provide|reply)\b/i,
  /\b(let me know (which|what|whether)|waiting for your)\b/i,
];

export function assistantTextRequestsUserInput(text: string): boolean {
  const line = text.replace(/\s+/g, ' ').trim();
  return (
    assistantTextHasCard(line, 'ask') ||
    (/[?？]/.test(line) && USER_INPUT_QUESTION_CONTEXT_PATTERN.test(line)) ||
    USER_INPUT_DIRECT_PATTERNS.some((pattern) => pattern.test(line))
  );
}

/** Removes the text parts that hold a done card. Null when nothing is left to forward. */
export function suppressPrematureDoneCard(message: AgentMessage): AgentMessage | null {
  if (message.type !== 'assistant' || !Array.isArray(message.message.content)) return message;
  const content = message.message.content.filter(
    (part) => part.type !== 'text' || !assistantTextHasCard(part.text, 'done'),
  );
  if (content.length === message.message.content.length) return message;
  return content.length > 0 ? { ...message, message: { ...message.message, content } } : null;
}
