// Folds neighbouring tool calls into one row. Its key comes from the first call, so a group that
// grows keeps its element.
import {
  displayPathOf,
  formatLineCounts,
} from '../../../../contracts/authoring/tool-presenters.ts';
import { ownValue } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import type { ToolUse, TranscriptMessage } from '../store/messages.ts';
import { type Group, takeRun, type WorkRow } from './row.ts';

type Items = readonly TranscriptMessage[];
type QuietKind = 'read' | 'search' | 'command' | 'plan';

const fileTools = new Set(['Read', 'Write', 'Edit', 'MultiEdit']);
const quietKindsByTool: Record<string, QuietKind> = { Bash: 'command', TodoWrite: 'plan' };
const quietIcons = { read: 'file', search: 'search', command: 'terminal', plan: 'list' };
const iconsByTool: Record<string, string> = {
  Bash: 'terminal',
  TodoWrite: 'list',
  Write: 'edit',
  Edit: 'edit',
  MultiEdit: 'edit',
  Read: 'file',
  WebFetch: 'search',
  WebSearch: 'search',
};

export function iconNameOf(call: ToolUse): string | null {
  const { iconName, groupKey, toolName, status, severity } = call;
  // A tick says that the step has succeeded.
  if (iconName === 'check' && status !== 'success') return null;
  const name = iconName || (groupKey ? quietIcons[groupKey] : ownValue(iconsByTool, toolName));
  return name ?? (status === 'success' && severity !== 'error' ? 'check' : null);
}

export function readToolGroup(items: Items, start: number, devMode: boolean): Group | undefined {
  const first = items[start];
  if (first?.type !== 'tool_use') return undefined;
  const take = (belongs: (call: ToolUse) => boolean) =>
    takeRun(items, start, (item): item is ToolUse => item.type === 'tool_use' && belongs(item));
  const group = (prefix: string, calls: ToolUse[], summary: Summary): Group => ({
    length: calls.length,
    row: { kind: 'work', key: `${prefix}:${first.id}`, detail: '', content: '', ...summary },
  });

  const fileWork = take(({ toolName }) => fileTools.has(toolName));
  if (fileWork.some(({ toolName }) => toolName !== 'Read')) {
    return group('file-tool-group', fileWork, summarizeFileWork(fileWork));
  }
  const kind = quietKindOf(first);
  if (kind && first.hidden) {
    const hidden = take((call) => call.hidden && quietKindOf(call) === kind);
    return group('hidden-tool-group', hidden, summarizeQuietWork(kind, hidden));
  }
  if (first.groupKey) {
    const similar = take(({ groupKey }) => groupKey === first.groupKey);
    if (similar.length < 3) return undefined;
    return group('search-group', similar, summarizeQuietWork(first.groupKey, similar));
  }
  const repeats = take(
    ({ title, groupKey, hidden }) => title === first.title && !groupKey && (devMode || !hidden),
  );
  if (!first.title || repeats.length < 2) return undefined;
  return group('tool-group', repeats, summarizeRepeats(repeats, repeats.at(-1) ?? first));
}

type Summary = Pick<WorkRow, 'title' | 'status' | 'severity' | 'iconName'> &
  Partial<Pick<WorkRow, 'detail' | 'content'>>;

const quietKindOf = (call: ToolUse) => call.groupKey ?? ownValue(quietKindsByTool, call.toolName);

const statusOf = (calls: ToolUse[]) =>
  ['error', 'running'].find((one) => calls.some(({ status }) => status === one)) ?? 'success';

function summarizeFileWork(calls: ToolUse[]): Summary {
  const status = statusOf(calls);
  const sum = (pattern: RegExp) =>
    calls.reduce((total, { detail }) => total + Number(pattern.exec(detail)?.[1] ?? 0), 0);
  return {
    title: (status === 'running' && activeFileTitle(calls)) || fileCountTitle(calls, status),
    detail: formatLineCounts(sum(/\+(\d+)/), sum(/-(\d+)/)),
    status,
    severity: 'important',
    iconName: 'edit',
    content: calls.map(({ title, detail }) => (detail ? `${title} · ${detail}` : title)).join('\n'),
  };
}

function activeFileTitle(calls: ToolUse[]): string | undefined {
  const active = calls.filter(
    ({ toolName, status }) => toolName !== 'Read' || status === 'running',
  );
  const path = active.map(({ input }) => displayPathOf(input)).findLast(Boolean);
  const last = active.at(-1);
  if (!path || !last) return undefined;
  if (last.toolName === 'Read') return t('transcript.readingFile', { path });
  const isCreating = last.toolName === 'Write' && !/^(已编辑|edited)/i.test(last.title);
  return t(isCreating ? 'transcript.creatingFile' : 'transcript.editingFile', { path });
}

function fileCountTitle(calls: ToolUse[], status: string): string {
  const isRunning = status === 'running';
  const read = calls.filter(({ toolName }) => toolName === 'Read').length;
  const created = calls.filter(
    ({ toolName, title }) => toolName === 'Write' && /^(已创建|created)/i.test(title),
  ).length;
  const parts = [
    ['readFiles', read],
    [isRunning ? 'editingFiles' : 'editedFiles', calls.length - read - created],
    [isRunning ? 'creatingFiles' : 'createdFiles', created],
  ] as const;
  return parts
    .flatMap(([key, count]) => (count > 0 ? [t(`transcript.${key}`, { count })] : []))
    .join(t('transcript.listSeparator'));
}

function summarizeQuietWork(kind: QuietKind, calls: ToolUse[]): Summary {
  const status = statusOf(calls);
  const title = quietTitle(kind, calls, status === 'running');
  return { title, status, severity: 'muted', iconName: quietIcons[kind] };
}

function quietTitle(kind: QuietKind, calls: ToolUse[], isRunning: boolean): string {
  const count = calls.length;
  switch (kind) {
    case 'read': {
      if (!isRunning) return t('transcript.readFiles', { count });
      const running = calls.filter(({ status }) => status === 'running');
      const path = running.map(({ input }) => displayPathOf(input)).find(Boolean);
      return path ? t('transcript.readingFile', { path }) : t('transcript.readingFiles', { count });
    }
    case 'search':
      return t(isRunning ? 'transcript.searching' : 'transcript.searched', { count });
    case 'command':
      return t(isRunning ? 'transcript.runningCommands' : 'transcript.ranCommands', { count });
    case 'plan':
      return t(isRunning ? 'transcript.planning' : 'transcript.planned');
  }
}

function summarizeRepeats(calls: ToolUse[], last: ToolUse): Summary {
  return {
    title: last.title,
    detail: t('transcript.repeated', { count: calls.length }),
    status: last.status,
    severity: calls.some(({ severity }) => severity === 'important') ? 'important' : last.severity,
    iconName: iconNameOf(last),
  };
}
