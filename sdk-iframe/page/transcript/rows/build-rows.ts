// Decides which items are shown, and which are folded or dropped as noise.
import { summarizeInline } from '../../../../contracts/authoring/redact.ts';
import { readElementTags, removeElementTags } from '../../../../contracts/element-tags.ts';
import type { AssistantText, TranscriptMessage } from '../store/messages.ts';
import { shouldRenderAssistantText } from './assistant-text.ts';
import type { Row, WorkRow } from './row.ts';
import {
  readAssistantDocumentGroup,
  readAssistantNoiseGroup,
  readClosingText,
} from './text-groups.ts';
import { iconNameOf, readToolGroup } from './tool-groups.ts';

export interface RowOptions {
  /** Shows nearly everything, and the raw agent messages below it. */
  devMode?: boolean;
  devEvents?: readonly unknown[];
}

/** How many work rows in a row stay visible. */
const noiseBudget = 3;
const warningSign = /^\s*⚠\uFE0F?\s*/;

export function buildRows(
  messages: readonly TranscriptMessage[],
  { devMode = false, devEvents = [] }: RowOptions = {},
): Row[] {
  const items = messages.filter((item) => !isTyping(item) && (devMode || !isCanceledWork(item)));
  const typing = messages.findLast(isTyping);
  const rows: Row[] = [];
  for (let at = 0; at < items.length; ) {
    const group =
      readToolGroup(items, at, devMode) ??
      readAssistantNoiseGroup(items, at) ??
      readClosingText(items, at, !typing) ??
      readAssistantDocumentGroup(items, at);
    const row = group ? group.row : rowOf(items[at] as TranscriptMessage, devMode);
    if (row) rows.push(row.kind === 'work' ? withoutRepetition(softenWarning(row)) : row);
    at += group?.length ?? 1;
  }
  // One key for all indicators: the page replaces its indicator with nearly every event.
  if (typing) rows.push({ kind: 'typing', key: 'typing', text: typing.text });
  if (devMode) {
    return [...rows, { kind: 'dev', key: 'dev-panel', events: devEvents, count: devEvents.length }];
  }
  return rows.length > 0 ? applyNoiseBudget(rows) : [{ kind: 'empty', key: 'empty-state' }];
}

const isTyping = (item: TranscriptMessage): item is AssistantText =>
  item.type === 'assistant_text' && item.source === 'typing_indicator';

function isCanceledWork(item: TranscriptMessage): boolean {
  const marker = '(cancelled)';
  if (item.type === 'system') return item.text.includes(marker);
  if (item.type !== 'tool_use' && item.type !== 'task') return false;
  const { status, title, detail = '' } = item;
  const isCanceled = status === 'canceled' || status === 'cancelled';
  return isCanceled || title.includes(marker) || detail.includes(marker);
}

function rowOf(item: TranscriptMessage, devMode: boolean): Row | undefined {
  const key = item.id;
  switch (item.type) {
    case 'user_message': {
      // Transcripts of earlier versions lack the lists.
      const { text, selectedElements = [], attachedFiles } = item;
      // A message from the main chat has its selection in the text.
      const described = readElementTags(text).map((tag) => {
        const [, selector, content] = /^<(.*?)>(?: "(.*)")?$/s.exec(tag) ?? [];
        return { selector, label: content && `“${summarizeInline(content, 30)}”` };
      });
      return {
        kind: 'user',
        key,
        text: removeElementTags(text).trim(),
        selectedElements: [...selectedElements, ...described],
        attachedFiles,
      };
    }
    case 'choice_tag':
      return { kind: 'choice', key, label: item.label, text: item.text };
    case 'assistant_text':
      if (!item.text.trim() || !shouldRenderAssistantText(item, devMode)) return undefined;
      return { kind: 'assistant', key, text: item.text };
    case 'tool_use': {
      if (item.hidden && !devMode) return undefined;
      const { title, detail, status, severity } = item;
      const [iconName, content] = [iconNameOf(item), item.canExpand ? item.expandedContent : ''];
      return { kind: 'work', key, title, detail, status, severity, iconName, content };
    }
    case 'task': {
      const { title, detail = '', status, iconName = 'list' } = item;
      return {
        kind: 'work',
        key,
        title,
        detail,
        status,
        severity: 'normal',
        iconName,
        content: '',
      };
    }
    case 'system':
      if (!item.defaultVisible) return undefined;
      return { kind: 'system', key, text: item.text, severity: item.severity };
    case 'card': {
      const { cardType, payload, runId, visibleAfter = 0 } = item;
      if (cardType === 'working' || visibleAfter > Date.now()) return undefined;
      return { kind: 'card', key, cardType, payload, runId, signature: JSON.stringify(payload) };
    }
  }
}

/** A notice of the command-line tool must not look like a failure. */
function softenWarning(row: WorkRow): WorkRow {
  if (!warningSign.test(row.title)) return row;
  return {
    ...row,
    title: row.title.replace(warningSign, ''),
    detail: row.detail.replace(warningSign, ''),
    content: row.content.replace(warningSign, ''),
    status: row.status === 'running' ? 'running' : 'success',
    severity: row.severity === 'important' ? 'important' : 'muted',
    iconName: row.iconName === null || row.iconName === 'alert' ? 'document' : row.iconName,
  };
}

/** Folds away only what the line doesn't say already. */
function withoutRepetition(row: WorkRow): WorkRow {
  const said = [row.title, row.detail].filter(Boolean).join(' · ');
  const content = row.content.trim().replace(/^(?:[·•✓✔]|⚠\uFE0F?)\s*/, '');
  return [said, row.title, row.detail].includes(content) ? { ...row, content: '' } : row;
}

/** Folds all but the last rows of each run of work into one row. */
function applyNoiseBudget(rows: Row[]): Row[] {
  const shown: Row[] = [];
  let run: WorkRow[] = [];
  const endRun = () => {
    const folded = run.slice(0, -noiseBudget);
    if (folded.length > 0) {
      shown.push({ kind: 'collapsed', key: `collapsed-${run[0]?.key}`, rows: folded });
    }
    shown.push(...run.slice(-noiseBudget));
    run = [];
  };
  for (const row of rows) {
    if (row.kind === 'work') {
      run.push(row);
    } else {
      endRun();
      shown.push(row);
    }
  }
  endRun();
  return shown;
}
