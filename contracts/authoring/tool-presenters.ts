// Describes an agent's tool call in plain words, for the chat page and the orchestrator's events.
import { DOCUMENT_TOOLS } from '@kivostrell/kivoagent/documents/readers';
import { isRecord, ownValue } from '../records.ts';
import type { Locale } from '../texts/translator.ts';
import { redactForDisplay, sanitizePath, summarizeInline } from './redact.ts';
import { createToolTranslator, type ToolTranslator } from './tool-texts.ts';

export interface ToolPresentation {
  title: string;
  detail: string;
  severity: 'normal' | 'important' | 'muted';
  /** Neighbouring calls with the same key share one row. */
  groupKey: 'read' | 'search' | null;
  /** Outside dev mode the call is only counted in a summary row. */
  hidden: boolean;
  iconName: string | null;
  expandedContent: string;
  canExpand: boolean;
}

type Input = Record<string, unknown>;
interface Call {
  input: Input;
  /** Empty while the call runs. */
  result: string;
  t: ToolTranslator;
}
/** Omitted fields take their defaults. */
type Presenter = (call: Call) => Partial<Omit<ToolPresentation, 'canExpand'>>;

const workerRoles = {
  Research: 'tool.research',
  Coding: 'tool.coding',
  Verify: 'tool.verify',
  CodeReview: 'tool.review',
  Browser: 'tool.browser',
} as const;

const ownCommandTitles = [
  [/\bcreate\s+prepare\b/, 'tool.prepare'],
  [/\bdeliver\b/, 'tool.deliver'],
  [/\b(scaffold|init)\b/, 'tool.scaffold'],
  [/\bvalidate\b/, 'tool.validate'],
  [/\binstall\b/, 'tool.install'],
] as const;
const changesFiles = /^(rm|mv|cp)\b/;
const commandTitles = [
  [/^(npm|pnpm|yarn)\s+install/, 'tool.fetchPackages'],
  [/^(npm|pnpm|yarn)\s+(run\s+)?build|vite\s+build/, 'tool.build'],
  [/^(npm|pnpm)\s+run\s+dev|^node\s+server\.js/, 'tool.serve'],
  [changesFiles, 'tool.moveFiles'],
] as const;

const lookUp = { iconName: 'search', severity: 'muted' } as const;

const toolPresenters: Record<string, Presenter> = {
  TodoWrite: ({ t }) => ({ iconName: 'list', title: t('tool.plan'), hidden: true }),
  Write: presentWrite,
  Edit: (call) => presentEdits(call, [call.input], diffOf),
  MultiEdit: (call) =>
    presentEdits(call, Array.isArray(call.input.edits) ? call.input.edits : [], (edit, index) =>
      labeled(`edit ${index + 1}:\n`, diffOf(edit)),
    ),
  Read: presentRead,
  ...Object.fromEntries(DOCUMENT_TOOLS.map((name) => [name, presentRead])),
  Glob: ({ t }) => ({ ...lookUp, title: t('tool.findFiles'), groupKey: 'search', hidden: true }),
  Grep: ({ t }) => ({ ...lookUp, title: t('tool.findText'), groupKey: 'search', hidden: true }),
  Bash: presentCommand,
  WebFetch: ({ t }) => ({ ...lookUp, title: t('tool.fetch') }),
  WebSearch: ({ t }) => ({ ...lookUp, title: t('tool.searchWeb') }),
  Skill: ({ input: { skill, name }, t }) => ({
    iconName: 'list',
    title: t('tool.skill', { name: asText(skill || name) }).trim(),
    expandedContent: labeled('skill: ', asText(skill)),
  }),
  // The orchestrator reports its agent's calls with their texts already made.
  worker_tool: ({ input: { iconName, title, detail, expand }, t }) => ({
    iconName: asText(iconName) || 'terminal',
    title: asText(title) || t('tool.worker'),
    detail: asText(detail),
    expandedContent: asText(expand),
  }),
  orchestrator_subagent: ({ input: { workerType, workerName }, result, t }) => {
    const type = asText(workerType) || t('tool.subtask');
    const role = ownValue(workerRoles, type);
    return {
      iconName: 'list',
      title: (role ? t(role) : type) + labeled(' · ', asText(workerName)),
      detail: summarizeInline(result, 90),
      expandedContent: result.trim(),
    };
  },
};

export function presentToolUse(
  toolName: string,
  input: unknown,
  result: string,
  locale: Locale,
): ToolPresentation {
  const t = createToolTranslator(locale);
  const own = ownValue(
    toolPresenters,
    toolName,
  )?.({ input: isRecord(input) ? input : {}, result, t });
  const expandedContent = own?.expandedContent ?? redactForDisplay(result);
  return {
    title: t('tool.other'),
    detail: '',
    severity: 'normal',
    groupKey: null,
    hidden: false,
    iconName: null,
    ...own,
    expandedContent,
    canExpand: expandedContent !== '',
  };
}

/** The short form of the file or address that a call works on. */
export const displayPathOf = (input: Input) =>
  sanitizePath(input.file_path || input.path || input.notebook_path || input.url);

/** Such as "+3 -1". A count of zero is left out. */
export const formatLineCounts = (added: number, removed: number) =>
  [added > 0 && `+${added}`, removed > 0 && `-${removed}`].filter(Boolean).join(' ');

function presentRead(call: Call): ReturnType<Presenter> {
  return {
    iconName: 'file',
    severity: 'muted',
    title: fileTitle(call, call.result ? 'read' : 'reading'),
    groupKey: 'read',
    hidden: true,
  };
}

function presentWrite(call: Call): ReturnType<Presenter> {
  const { input, result } = call;
  const isNew = /created|has been written|successfully written/i.test(result);
  const doneVerb = isNew ? 'created' : 'edited';
  return {
    iconName: 'edit',
    severity: 'important',
    title: fileTitle(call, result ? doneVerb : 'creating'),
    detail: result ? formatLineCounts(linesOf(input.content).length, 0) : '',
    expandedContent: fileContent(input, [labeled('content:\n', asText(input.content))], result),
  };
}

function presentEdits(
  call: Call,
  list: unknown[],
  describe: (edit: Input, index: number) => string,
): ReturnType<Presenter> {
  const { input, result } = call;
  const edits = list.map((edit) => (isRecord(edit) ? edit : {}));
  const count = (field: string) => edits.flatMap((edit) => linesOf(edit[field])).length;
  return {
    iconName: 'edit',
    severity: 'important',
    title: fileTitle(call, result ? 'edited' : 'editing'),
    detail: formatLineCounts(count('new_string'), count('old_string')),
    expandedContent: fileContent(input, edits.map(describe), result),
  };
}

function presentCommand({ input, result, t }: Call): ReturnType<Presenter> {
  const command = asText(input.command);
  const line = summarizeInline(redactForDisplay(command), 80);
  const titles = [...(line.includes('KIVOSTRELL_CLI') ? ownCommandTitles : []), ...commandTitles];
  return {
    iconName: 'terminal',
    severity: changesFiles.test(command) ? 'important' : 'normal',
    title: t(titles.find(([pattern]) => pattern.test(line))?.[1] ?? 'tool.other'),
    hidden: /^($|(echo|pwd|ls|cat|head|tail|find)\b)/.test(command.trim()),
    expandedContent: joinBlocks([command, result].map(redactForDisplay)),
  };
}

function diffOf(edit: Input): string {
  const marked = (mark: string, text: unknown) =>
    linesOf(text).flatMap((line) => (line ? [`${mark} ${line}`] : []));
  return [...marked('-', edit.old_string), ...marked('+', edit.new_string)].join('\n');
}

type FileVerb = 'reading' | 'read' | 'creating' | 'created' | 'editing' | 'edited';

function fileTitle({ input, t }: Call, verb: FileVerb): string {
  const path = displayPathOf(input);
  return path ? t(`tool.${verb}`, { path }) : t(`tool.${verb}Unnamed`);
}

const fileContent = (input: Input, blocks: string[], result: string) =>
  joinBlocks([
    labeled('file_path: ', displayPathOf(input)),
    ...blocks,
    labeled('result:\n', result),
  ]);

const asText = (value: unknown) => String(value ?? '');
const linesOf = (value: unknown) => (value ? asText(value).split(/\r?\n/) : []);
const labeled = (label: string, text: string) => text && label + text;
const joinBlocks = (blocks: string[]) => blocks.filter(Boolean).join('\n\n');
