// Describes an agent's tool call in plain words, for the chat page and the orchestrator's events.
import { isRecord, ownValue } from '../records.ts';
import { redactForDisplay, sanitizePath, summarizeInline } from './redact.ts';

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
/** `result` is empty while the call runs. Omitted fields take their defaults. */
type Presenter = (input: Input, result: string) => Partial<Omit<ToolPresentation, 'canExpand'>>;

const defaultTitle = '继续处理应用';

const workerRoles: Record<string, string> = {
  Research: '调研',
  Coding: '编码',
  Verify: '验证',
  CodeReview: '代码审查',
  Browser: '浏览器验证',
};

const ownCommandTitles: [RegExp, string][] = [
  [/\bcreate\s+prepare\b/, '准备应用工作区'],
  [/\bdeliver\b/, '安装并自测应用'],
  [/\b(scaffold|init)\b/, '准备应用页面'],
  [/\bvalidate\b/, '确认应用能正常打开'],
  [/\binstall\b/, '放到右侧预览'],
];
const changesFiles = /^(rm|mv|cp)\b/;
const commandTitles: [RegExp, string][] = [
  [/^(npm|pnpm|yarn)\s+install/, '准备应用所需内容'],
  [/^(npm|pnpm|yarn)\s+(run\s+)?build|vite\s+build/, '让应用准备好预览'],
  [/^(npm|pnpm)\s+run\s+dev|^node\s+server\.js/, '打开预览'],
  [changesFiles, '整理应用内容'],
];

const lookUp = { iconName: 'search', severity: 'muted' } as const;

export const toolPresenters: Record<string, Presenter> = {
  TodoWrite: () => ({ iconName: 'list', title: '规划创建步骤', hidden: true }),
  Write: presentWrite,
  Edit: (input, result) => presentEdits(input, result, [input], diffOf),
  MultiEdit: (input, result) =>
    presentEdits(input, result, Array.isArray(input.edits) ? input.edits : [], (edit, index) =>
      labeled(`edit ${index + 1}:\n`, diffOf(edit)),
    ),
  Read: (input, result) => ({
    iconName: 'file',
    severity: 'muted',
    title: fileTitle(result ? '已读取' : '正在读取', input, '应用文件'),
    groupKey: 'read',
    hidden: true,
  }),
  Glob: () => ({ ...lookUp, title: '查找项目文件', groupKey: 'search', hidden: true }),
  Grep: () => ({ ...lookUp, title: '查找项目内容', groupKey: 'search', hidden: true }),
  Bash: (input, result) => presentCommand(asText(input.command), result),
  WebFetch: () => ({ ...lookUp, title: '查看参考资料' }),
  WebSearch: () => ({ ...lookUp, title: '查找参考资料' }),
  Skill: ({ skill, name }) => ({
    iconName: 'list',
    title: `调用技能 ${asText(skill || name)}`.trim(),
    expandedContent: labeled('skill: ', asText(skill)),
  }),
  // The orchestrator reports its agent's calls with their texts already made.
  worker_tool: ({ iconName, title, detail, expand }) => ({
    iconName: asText(iconName) || 'terminal',
    title: asText(title) || '处理',
    detail: asText(detail),
    expandedContent: asText(expand),
  }),
  orchestrator_subagent: ({ workerType, workerName }, result) => {
    const type = asText(workerType) || '子任务';
    return {
      iconName: 'list',
      title: (ownValue(workerRoles, type) ?? type) + labeled(' · ', asText(workerName)),
      detail: summarizeInline(result, 90),
      expandedContent: result.trim(),
    };
  },
};

export function presentToolUse(toolName: string, input: unknown, result = ''): ToolPresentation {
  const own = ownValue(toolPresenters, toolName)?.(isRecord(input) ? input : {}, result);
  const expandedContent = own?.expandedContent ?? redactForDisplay(result);
  return {
    title: defaultTitle,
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

function presentWrite(input: Input, result: string): ReturnType<Presenter> {
  const path = displayPathOf(input);
  const isNew = /created|has been written|successfully written/i.test(result);
  const runningTitle = path ? `正在创建 ${path}` : '正在编写应用文件';
  return {
    iconName: 'edit',
    severity: 'important',
    title: result ? fileTitle(isNew ? '已创建' : '已编辑', input, '') : runningTitle,
    detail: result ? formatLineCounts(linesOf(input.content).length, 0) : '',
    expandedContent: fileContent(input, [labeled('content:\n', asText(input.content))], result),
  };
}

function presentEdits(
  input: Input,
  result: string,
  list: unknown[],
  describe: (edit: Input, index: number) => string,
): ReturnType<Presenter> {
  const edits = list.map((edit) => (isRecord(edit) ? edit : {}));
  const count = (field: string) => edits.flatMap((edit) => linesOf(edit[field])).length;
  return {
    iconName: 'edit',
    severity: 'important',
    title: result ? fileTitle('已编辑', input, '文件') : fileTitle('正在编辑', input, '应用文件'),
    detail: formatLineCounts(count('new_string'), count('old_string')),
    expandedContent: fileContent(input, edits.map(describe), result),
  };
}

function presentCommand(command: string, result: string): ReturnType<Presenter> {
  const line = summarizeInline(redactForDisplay(command), 80);
  const titles = [...(line.includes('KIVOSTRELL_CLI') ? ownCommandTitles : []), ...commandTitles];
  return {
    iconName: 'terminal',
    severity: changesFiles.test(command) ? 'important' : 'normal',
    title: titles.find(([pattern]) => pattern.test(line))?.[1] ?? defaultTitle,
    hidden: /^($|(echo|pwd|ls|cat|head|tail|find)\b)/.test(command.trim()),
    expandedContent: joinBlocks([command, result].map(redactForDisplay)),
  };
}

function diffOf(edit: Input): string {
  const marked = (mark: string, text: unknown) =>
    linesOf(text).flatMap((line) => (line ? [`${mark} ${line}`] : []));
  return [...marked('-', edit.old_string), ...marked('+', edit.new_string)].join('\n');
}

const fileTitle = (verb: string, input: Input, withoutPath: string) =>
  verb + (labeled(' ', displayPathOf(input)) || withoutPath);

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
