// Strips markers and other machine-only content from a message's text, and splits out reasoning.
import {
  type MarkerRule,
  removeContinuePrompts,
  removeMarkers,
} from '../../../store/chat/hidden-markers.ts';
import { stripPromptCacheWarningLines } from '../../../store/chat/message.ts';
import { trimMarkdown } from '../../../store/chat/trim-markdown.ts';

const inlineMarkers: MarkerRule[] = [
  {
    open: /<!--KIVO(?:STRELL_(?:REFRESH|REQUEST)|_(?:FEEDBACK|APP_READY|STEP|STATUS|DEBUG_TRIGGER|APP_HEALTH_CHANGED|PLAN_APPROVED)):\{/g,
    close: '}',
    isEnd: (text, closeStart) => text.startsWith('-->', closeStart + 1),
  },
  {
    open: /<!--(?:KIVOSTRELL_CONTEXT|KIVO_PAUSE):/g,
    close: '>',
    isEnd: (text, closeStart) => text.startsWith('--', closeStart - 2),
  },
  // These payloads can be nested; their serialiser escapes every "--".
  {
    open: /<!--(?:KIVO_ACTION_RESPONSE|(?:DRIFT_SUGGESTION|SESSION_DIVIDER)(?:_B64)?):/g,
    close: '-->',
  },
];
const documentReference = /\n\n---\nReference: `~\/\.devedide\/workspace\/[^`]+`[^\n]*/g;

const budgetNotice = /^\[SYSTEM\s+WARNING:([^\]]+)\][ \t]*\n?/i;

/** A cheap pre-check: text that matches none of these needs no cleaning. */
const machineText =
  /<!--(?:KIVO|DRIFT|SESSION)|<think>|prompt cache break:|方案如上|Reference: `~\/\.devedide/i;
const maxPrefixLength = 40;

export const mayContainMachineText = (text: string, from = 0) =>
  machineText.test(from > 0 ? text.slice(Math.max(0, from - maxPrefixLength)) : text);

export function removeMachineText(text: string, suppressInternalDiagnostics = true): string {
  let shown = inlineMarkers.reduce(removeMarkers, text).replace(documentReference, '');
  if (suppressInternalDiagnostics) shown = stripPromptCacheWarningLines(shown);
  return trimMarkdown(removeContinuePrompts(shown));
}

/** The model may repeat the session's budget notice at the start of its answer. */
export function splitBudgetNotice(text: string): { notice?: string; text: string } {
  const match = budgetNotice.exec(text);
  const notice = match?.[1]?.trim();
  return match && notice ? { notice, text: text.slice(match[0].length) } : { text };
}

interface ParsedBlock {
  type: 'text' | 'thinking';
  content: string;
}

const fencedCode =
  /(?:^|(?<=<\/think>)) *(?<fence>`{3,}(?=[^`\n]*$)|~{3,})[\s\S]*?(?:^ *\k<fence>[`~]* *$|(?![\s\S]))/;
const inlineCode = /`[^`\n]+`/;
const thinkingSpan = /<think>(?<reasoning>[\s\S]*?)<\/think>/;
/** Code is matched too, so that tags inside it are skipped. */
const codeOrThinking = new RegExp(
  [fencedCode, inlineCode, thinkingSpan].map(({ source }) => source).join('|'),
  'gim',
);

export function parseThinkingBlocks(content: string): ParsedBlock[] {
  const blocks: ParsedBlock[] = [];
  const add = (type: ParsedBlock['type'], text: string) => {
    const trimmed = type === 'text' ? trimMarkdown(text) : text.trim();
    if (trimmed) blocks.push({ type, content: trimmed });
  };
  let end = 0;
  // Spans end at a closing tag, so the text after the last one needs no scan.
  const lastClose = [...content.matchAll(/<\/think>/gi)].at(-1);
  const head = lastClose ? content.slice(0, lastClose.index + lastClose[0].length) : '';
  for (const span of head.matchAll(codeOrThinking)) {
    const reasoning = span.groups?.reasoning;
    if (reasoning === undefined) continue;
    add('text', content.slice(end, span.index));
    add('thinking', reasoning);
    end = span.index + span[0].length;
  }
  add('text', content.slice(end));
  if (blocks.length === 0) add('text', content);
  return blocks;
}
