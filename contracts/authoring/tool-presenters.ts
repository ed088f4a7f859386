// Turns a tool call into its transcript row, for the chat page and for the orchestrator.
import { isRecord, ownValue } from '../records.ts';
import { redactForDisplay, sanitizePath } from './redact.ts';

export interface ToolPresentation {
  title: string;
  detail: string;
  severity: 'normal' | 'important' | 'muted';
  /** Neighbouring rows with the same key fold into one. */
  groupKey: 'read' | 'search' | null;
  hidden: boolean;
  iconName: string | null;
  expandedContent: string;
  canExpand: boolean;
}

type Input = Record<string, unknown>;
/** `result` is empty while the call runs. Members that are left out take their default. */
type Presenter = (input: Input, result: string) => Partial<Omit<ToolPresentation, 'canExpand'>>;

const DEFAULT_TITLE = '继续处理应用';
const lookup = { iconName: 'search', severity: 'muted' } as const;
const change = { iconName: 'edit', severity: 'important' } as const;

const workerRoles: Readonly<Record<string, string>> = {
  Research: '调研',
  Coding: '编码',
  Verify: '验证',
  CodeReview: '代码审查',
  Browser: '浏览器验证',
};

export const toolPresenters: Readonly<Record<string, Presenter>> = {
  TodoWrite: () => ({ iconName: 'list', title: '规划创建步骤', hidden: true }),
  Write(input, result) {
    const path = pathOf(input);
    const verb = /created|has been written|successfully written/i.test(result)
      ? '已创建'
      : '已编辑';
    const running = path ? `正在创建 ${path}` : '正在编写应用文件';
    return {
      ...change,
      title: result ? `${verb} ${path}`.trim() : running,
      detail: result && lineFigure([{ new_string: input.content }]),
      expandedContent: describeChange(path, [labelled('content:\n', input.content)], result),
    };
  },
  Edit: (input, result) => presentEdits(input, result, [input], [diffBlock(input)]),
  MultiEdit(input, result) {
    const listed: unknown[] = Array.isArray(input.edits) ? input.edits : [];
    const edits = listed.map((edit) => (isRecord(edit) ? edit : {}));
    const blocks = edits.map((edit, index) => labelled(`edit ${index + 1}:\n`, diffBlock(edit)));
    return presentEdits(input, result, edits, blocks);
  },
  Read: (input, result) => ({
    iconName: 'file',
    severity: 'muted',
    title: `${result ? '已读取' : '正在读取'}${labelled(' ', pathOf(input)) || '应用文件'}`,
    groupKey: 'read',
    hidden: true,
  }),
  Glob: () => ({ ...lookup, title: '查找项目文件', groupKey: 'search', hidden: true }),
  Grep: () => ({ ...lookup, title: '查找项目内容', groupKey: 'search', hidden: true }),
  Bash(input, result) {
    const command = textOf(input.command);
    return {
      iconName: 'terminal',
      severity: fileCommand.test(command) ? 'important' : 'normal',
      title: commandTitle(command),
      hidden: /^(?:$|(?:echo|pwd|ls|cat|head|tail|find)\b)/.test(command.trim()),
      expandedContent: paragraphs([command, result].map(redactForDisplay)),
    };
  },
  WebFetch: () => ({ ...lookup, title: '查看参考资料' }),
  WebSearch: () => ({ ...lookup, title: '查找参考资料' }),
  Skill: (input) => ({
    iconName: 'list',
    title: `调用技能 ${textOf(input.skill || input.name)}`.trim(),
    expandedContent: labelled('skill: ', input.skill),
  }),
  worker_tool: (input) => ({
    iconName: textOf(input.iconName) || 'terminal',
    title: textOf(input.title) || '处理',
    detail: textOf(input.detail),
    expandedContent: textOf(input.expand),
  }),
  orchestrator_subagent(input, result) {
    const type = textOf(input.workerType);
    return {
      iconName: 'list',
      title:
        (ownValue(workerRoles, type) ?? (type || '子任务')) + labelled(' · ', input.workerName),
      detail: toOneLine(result, 90),
      expandedContent: result.trim(),
    };
  },
};

export function presentToolUse(name: string, input: unknown, result?: unknown): ToolPresentation {
  const own = ownValue(toolPresenters, name)?.(isRecord(input) ? input : {}, textOf(result));
  const expandedContent = own?.expandedContent ?? redactForDisplay(result);
  return {
    title: DEFAULT_TITLE,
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

function presentEdits(input: Input, result: string, edits: Input[], blocks: string[]) {
  const path = labelled(' ', pathOf(input));
  return {
    ...change,
    title: result ? `已编辑${path || '文件'}` : `正在编辑${path || '应用文件'}`,
    detail: lineFigure(edits),
    expandedContent: describeChange(pathOf(input), blocks, result),
  };
}

const describeChange = (path: string, blocks: string[], result: string) =>
  paragraphs([labelled('file_path: ', path), ...blocks, labelled('result:\n', result)]);

function lineFigure(edits: Input[]): string {
  const count = (member: string) => edits.flatMap((edit) => linesOf(edit[member])).length;
  return `${labelled('+', count('new_string'))} ${labelled('-', count('old_string'))}`.trim();
}

function diffBlock({ old_string, new_string }: Input): string {
  const marked = (mark: string, text: unknown) => linesOf(text).map((line) => labelled(mark, line));
  return [...marked('- ', old_string), ...marked('+ ', new_string)].filter(Boolean).join('\n');
}

const fileCommand = /^(?:rm|mv|cp)\b/;
const toolCommandTitles: [RegExp, string][] = [
  [/\bcreate\s+prepare\b/, '准备应用工作区'],
  [/\bdeliver\b/, '安装并自测应用'],
  [/\b(?:scaffold|init)\b/, '准备应用页面'],
  [/\bvalidate\b/, '确认应用能正常打开'],
  [/\binstall\b/, '放到右侧预览'],
];
const commandTitles: [RegExp, string][] = [
  [/^(?:npm|pnpm|yarn) install/, '准备应用所需内容'],
  [/^(?:npm|pnpm|yarn) (?:run )?build|vite build/, '让应用准备好预览'],
  [/^(?:(?:npm|pnpm) run dev|node server\.js)/, '打开预览'],
  [fileCommand, '整理应用内容'],
];

function commandTitle(command: string): string {
  const short = toOneLine(redactForDisplay(command), 80);
  const rows = [...(short.includes('KIVOSTRELL_CLI') ? toolCommandTitles : []), ...commandTitles];
  return rows.find(([pattern]) => pattern.test(short))?.[1] ?? DEFAULT_TITLE;
}

function toOneLine(text: string, maxLength: number): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > maxLength ? `${line.slice(0, maxLength - 1)}…` : line;
}

const textOf = (value: unknown) => String(value ?? '');
const linesOf = (value: unknown) => (value ? textOf(value).split(/\r?\n/) : []);
const labelled = (label: string, value: unknown) => (value ? `${label}${value}` : '');
const paragraphs = (parts: string[]) => parts.filter(Boolean).join('\n\n');
const pathOf = (input: Input) =>
  sanitizePath(input.file_path || input.path || input.notebook_path || input.url);
