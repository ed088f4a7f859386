// Strips machine markers from a turn's final answer.
import { stripInlineMarkers } from '../store/chat/hidden-markers.ts';
import { trimMarkdown } from '../store/chat/trim-markdown.ts';

const hiddenPatterns = [
  /<!--KIVO_PAUSE[^>]*-->/g,
  /<!--KIVO_(?:PLAN_APPROVED|ACTION_RESPONSE):\{[^{}]*\}-->/g,
  // Files are shown as separate messages.
  /<!--KIVOAGENT_FILE:(?:[^-]|-(?!->))*-->/g,
  /方案如上[，,].*(?:回复|输入)「继续」.*?[。.]/g,
];

export function sanitizeVisibleAssistantText(content: string): string {
  return trimMarkdown(
    hiddenPatterns.reduce(
      (text, pattern) => text.replace(pattern, ''),
      stripInlineMarkers(content),
    ),
  );
}
