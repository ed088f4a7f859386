import { isOneOf } from '../../../../contracts/records.ts';
import { hasCardOpener } from '../store/card-blocks.ts';
import type { AssistantText } from '../store/messages.ts';

const pageSources = ['card_compact', 'client_fallback', 'requirement_understanding'];

const internalPatterns = [
  /^(error:|(stdout|stderr|trace|stack|debug)\b)/i,
  /\/Users\/|node_modules\/|npm |KIVOSTRELL_CLI|KIVO_(APP_READY|STATUS|STEP)/i,
  // The agent announcing its next step.
  /^((now\s+)?I['’]ll|let\s+me)\b.*\b(build|create|update|modify|edit|implement|inspect|check|write)\b/i,
];

/** Whether a text is meant for the user, rather than raw output or an unfinished card. */
export function shouldRenderAssistantText(
  { text, source }: Pick<AssistantText, 'text' | 'source'>,
  devMode: boolean,
): boolean {
  if (devMode || source === 'typing_indicator') return true;
  const trimmed = text.trim();
  if (!trimmed || hasCardOpener(trimmed)) return false;
  return isOneOf(pageSources, source) || !internalPatterns.some((one) => one.test(trimmed));
}
