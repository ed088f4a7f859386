// Decides which stored assistant messages are hidden, and when the welcome card is shown.
import {
  type ChatMessage,
  isNonInteractiveKivoAgentMessage,
  isPromptCacheWarningOnly,
} from '../../store/chat/message.ts';
import { MAX_PERSISTED_MESSAGES } from '../../store/chat/persistence.ts';

const KIVOAGENT_WELCOME_MARKER = '<!--KIVOAGENT_WELCOME-->';
/** Renders as a button that opens the model settings. */
export const KIVOAGENT_KEY_MARKER = '<!--KIVOAGENT_KEY_BUTTON-->';

type Message = Pick<ChatMessage, 'role' | 'content'>;

/** The welcome card only appears as the first message of a conversation. */
export function shouldRenderKivoAgentWelcome(
  content: string,
  position: number,
  messages: readonly Message[],
): boolean {
  if (position !== 0) return false;
  // A conversation at the storage limit has been truncated, so its first message may be an answer.
  const hasStart = messages.length < MAX_PERSISTED_MESSAGES;
  return content === KIVOAGENT_WELCOME_MARKER || (hasStart && isLegacyWelcome(content));
}

function shouldSuppressKivoAgentWelcome(
  content: string,
  position: number,
  messages: readonly Message[],
): boolean {
  if (shouldRenderKivoAgentWelcome(content, position, messages)) return false;
  if (content === KIVOAGENT_WELCOME_MARKER) return true;
  // Answers can mention API keys too, so only text before the first user message counts.
  const firstQuestion = messages.findIndex(({ role }) => role === 'user');
  const isBeforeQuestions = firstQuestion < 0 || position < firstQuestion;
  return position > 0 && isBeforeQuestions && isLegacyWelcome(content);
}

export function shouldSuppressAssistantChatMessage(
  content: string,
  position: number,
  messages: readonly Message[],
): boolean {
  return (
    shouldSuppressKivoAgentWelcome(content, position, messages) ||
    isPromptCacheWarningOnly(content) ||
    isNonInteractiveKivoAgentMessage(content)
  );
}

/** Earlier versions stored the welcome as plain text. */
function isLegacyWelcome(content: string): boolean {
  if (content.length > 2_000 || !/KivoAgent|KivoStrell/.test(content)) return false;
  return /api key/i.test(content) || content.includes('密钥') || content.includes('90%');
}
