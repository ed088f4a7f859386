// Strips machine markers from a turn's final answer.
import {
  type MarkerRule,
  removeContinuePrompts,
  removeMarkers,
  stripInlineMarkers,
} from '../store/chat/hidden-markers.ts';
import { trimMarkdown } from '../store/chat/trim-markdown.ts';

const finalRules: MarkerRule[] = [
  {
    open: /<!--KIVO_PAUSE/g,
    close: '>',
    isEnd: (text, closeStart) => text.startsWith('--', closeStart - 2),
  },
  {
    open: /<!--KIVO_(?:PLAN_APPROVED|ACTION_RESPONSE):(?=\{[^{}]*\}-->)/g,
    close: '}',
  },
  // Files are shown as separate messages.
  { open: /<!--KIVOAGENT_FILE:/g, close: '-->' },
];

export const sanitizeVisibleAssistantText = (content: string): string =>
  trimMarkdown(
    removeContinuePrompts(finalRules.reduce(removeMarkers, stripInlineMarkers(content))),
  );
