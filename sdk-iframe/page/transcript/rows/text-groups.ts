// The command-line tool's output arrives as one item per line, so it is judged run by run.
import { hasCardOpener } from '../store/card-blocks.ts';
import { type AssistantText, CLI_ACTIVITY, type TranscriptMessage } from '../store/messages.ts';
import { shouldRenderAssistantText } from './assistant-text.ts';
import {
  cliDocumentLikeText,
  type DocumentSummary,
  describeUnclassified,
  isCodeFencePiece,
  isEmptyCodeFence,
} from './documents.ts';
import { type Group, takeRun, type WorkRow } from './row.ts';

type Items = readonly TranscriptMessage[];

const isCandidate = (item: TranscriptMessage): item is AssistantText =>
  item.type === 'assistant_text' && item.source === 'cli' && !hasCardOpener(item.text);

const joinTexts = (run: AssistantText[]) => run.map(({ text }) => text).join('');

/** An empty code block, whole or in pieces. */
export function readAssistantNoiseGroup(items: Items, start: number): Group | undefined {
  const first = items[start];
  if (!first || !isCandidate(first)) return undefined;
  if (isEmptyCodeFence(first.text)) return { length: 1 };
  const pieces = takeRun(
    items,
    start,
    (item): item is AssistantText => isCandidate(item) && isCodeFencePiece(item.text),
  );
  return isEmptyCodeFence(joinTexts(pieces)) ? { length: pieces.length } : undefined;
}

/**
 * What the agent says last is its answer or its question, however long or structured. Only once the
 * run is over can nothing else follow.
 */
export function readClosingText(items: Items, start: number, isOver: boolean): Group | undefined {
  const run = takeRun(items, start, isCandidate);
  const [first] = run;
  if (!first || !isLastOfTurn(items, start + run.length, isOver)) return undefined;
  const text = joinTexts(run);
  if (!text.trim() || !(isOver || shouldRenderAssistantText({ ...first, text }, false))) {
    return undefined;
  }
  return { length: run.length, row: { kind: 'assistant', key: first.id, text } };
}

/** During a run, more is to come after a tool call, but not after the install and the test. */
function isLastOfTurn(items: Items, from: number, isOver: boolean): boolean {
  for (let at = from; at < items.length; at++) {
    const item = items[at] as TranscriptMessage;
    if (item.type === 'user_message' || item.type === 'choice_tag') return true;
    if (isCandidate(item)) return false;
    if (!isOver && item.type === 'tool_use' && item.toolName !== CLI_ACTIVITY) return false;
  }
  return true;
}

export function readAssistantDocumentGroup(items: Items, start: number): Group | undefined {
  const run = takeRun(items, start, isCandidate);
  const [first] = run;
  if (!first) return undefined;
  const isStreaming = run.some(({ status }) => status === 'streaming');
  const content = joinTexts(run);
  const summary = classify(first, content, run.length > 1 || isStreaming);
  if (!summary) return undefined;
  const row: WorkRow = {
    ...summary,
    kind: 'work',
    key: `assistant-doc-group:${first.id}`,
    status: isStreaming ? 'running' : 'success',
    severity: 'muted',
  };
  return { length: run.length, row };
}

/** Every text is classified again for each frame, and nearly all of them are unchanged. */
const classified = new WeakMap<
  AssistantText,
  { content: string; isGrowing: boolean; summary: DocumentSummary | undefined }
>();

function classify(first: AssistantText, content: string, isGrowing: boolean) {
  const known = classified.get(first);
  if (known?.content === content && known.isGrowing === isGrowing) return known.summary;
  const summary =
    cliDocumentLikeText(content) ?? (isGrowing ? describeUnclassified(content) : undefined);
  classified.set(first, { content, isGrowing, summary });
  return summary;
}
