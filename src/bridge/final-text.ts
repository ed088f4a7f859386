// The whole answer of a turn as people read it.
import { stripInlineMarkers } from '../store/chat/hidden-markers.ts';
import { trimMarkdown } from '../store/chat/trim-markdown.ts';

const leftOvers = [
  /<!--KIVO_PAUSE[^>]*-->/g,
  /<!--KIVO_(?:PLAN_APPROVED|ACTION_RESPONSE):\{[^{}]*\}-->/g,
  // Files stand on messages of their own.
  /<!--KIVOAGENT_FILE:(?:[^-]|-(?!->))*-->/g,
  /方案如上[，,].*(?:回复|输入)「继续」.*?[。.]/g,
];

export function sanitizeVisibleAssistantText(content: string): string {
  return trimMarkdown(
    leftOvers.reduce((text, pattern) => text.replace(pattern, ''), stripInlineMarkers(content)),
  );
}
