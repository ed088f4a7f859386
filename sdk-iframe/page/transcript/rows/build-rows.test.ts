import { expect, test } from 'vitest';
import { formatElementBlock } from '../../../../contracts/element-block.ts';
import { streamedText, toolCall } from '../../../../testing/transcript/agent-messages.ts';
import { TranscriptStore } from '../store/transcript-store.ts';
import { buildRows } from './build-rows.ts';

/** One line per row. A string stands for a line of the command-line tool's output. */
function linesOf(input: (object[] | string)[], devMode = false): string[] {
  const store = new TranscriptStore();
  for (const entry of input) {
    if (typeof entry === 'string') store.addAssistantMessage(entry, { source: 'cli' });
    else for (const message of entry) store.ingest(message);
  }
  return buildRows(store.getMessages(), { devMode }).map((row) => {
    if (row.kind === 'work') return `${row.status}: ${row.title} | ${row.detail}`;
    if (row.kind === 'collapsed') return `+${row.rows.length}`;
    return 'text' in row ? row.text : row.kind;
  });
}

const read = (result?: string) => toolCall('Read', { file_path: 'r.js' }, result);
const write = () => toolCall('Write', { file_path: 'a.js', content: '1\n2' }, 'created');
const edit = (result?: string) =>
  toolCall('Edit', { file_path: 'b.js', old_string: '1', new_string: '2' }, result);
const step = (title: string, isError = false) => toolCall('worker_tool', { title }, 'ok', isError);

test('elements described in a message show as tags', () => {
  const store = new TranscriptStore();
  const element = { selector: 'nav > b', tag: 'b', text: 'Save', html: '<b>Save</b>', styles: {} };
  store.addUserMessage(`${formatElementBlock(element)}\n\nMake it blue`);
  expect(buildRows(store.getMessages(), { devMode: false })).toMatchObject([
    { text: 'Make it blue', selectedElements: [{ selector: 'nav > b', label: '“Save”' }] },
  ]);
});

test('related tool calls share one row', () => {
  const list = () => toolCall('Bash', { command: 'ls' }, 'ok');
  const cases: [object[][], string[]][] = [
    [[write(), edit()], ['running: 正在编辑 b.js | +3 -1']],
    [
      [read('ok'), write(), edit('ok')],
      ['success: 已读取 1 个文件，已编辑 1 个文件，已创建 1 个文件 | +3 -1'],
    ],
    [[write(), edit('cancelled')], ['success: 已创建 1 个文件 | +2']],
    [[read('ok'), read()], ['running: 正在读取 r.js | ']],
    [
      [list(), list(), read('ok')],
      ['success: 已运行 2 条命令 | ', 'success: 已读取 1 个文件 | '],
    ],
    [[step('检查'), step('检查', true)], ['error: 检查 | 已处理 2 次']],
    [[step('⚠️ no result', true), step('未完成 (cancelled)')], ['success: no result | ']],
  ];
  for (const [calls, lines] of cases) expect(linesOf(calls)).toEqual(lines);
});

test('long or structured output is folded, and debris is dropped', () => {
  const cases: [string[], string][] = [
    [['```json\n', '{}\n', '```\n', '```json\n{}\n```\n', '继续整理。'], '继续整理。'],
    [['```html\n<div>Hi</div>\n```'], 'success: HTML 代码块 | 3 行 · 25 字符'],
    [['## COMMAND 2: `ls -la`\na\nb\nc\nd'], 'success: 命令输出 2 | ls -la'],
    [['# 用法\n', '## 开始\n'], 'success: 用法 | 2 个章节 · 2 行 · 10 字符'],
    [[`{"id": "app", "a": "${'x'.repeat(1478)}"}`], 'success: JSON：app | 1 行 · 1.5k 字符'],
    [['app\n', ...Array(5).fill('├─ a\n')], 'success: 文件结构 | 6 行 · 28 字符'],
    [['---\n', ...Array(4).fill('一行\n')], 'success: 一行 | 6 行 · 16 字符'],
    [['```card:ask\n{\n"options": [\n1,\n2,\n3'], 'empty'],
  ];
  for (const [texts, line] of cases) {
    const lines = linesOf([...texts, step('下一步'), '完。']);
    expect(lines.slice(0, -2), line).toEqual(line === 'empty' ? [] : [line]);
  }
});

test('what the agent says last is shown as its answer, however long or structured', () => {
  const answer = ['Two ways:\n', '```js\nstart()\n```\n', ...Array(9).fill('Line\n'), 'Which one?'];
  expect(linesOf([step('Read'), ...answer])).toEqual(['success: Read | ', answer.join('')]);

  const store = new TranscriptStore();
  const question = "I'll need to know where to write the entries.";
  store.addAssistantMessage(question, { source: 'cli' });
  expect(buildRows(store.getMessages())).toMatchObject([{ text: question }]);
  // While the agent works, it may as well be the announcement of its next step.
  store.addAssistantMessage('...', { source: 'typing_indicator' });
  expect(buildRows(store.getMessages())).toMatchObject([{ kind: 'typing' }]);
});

test('internal texts and all but three steps of a run only show in dev mode', () => {
  const input = [
    streamedText("Now I'll build the timer."),
    streamedText('正在做计时器。'),
    ...['a', 'b', 'c', 'd', 'e'].map((title) => step(title)),
  ];
  const last = ['success: c | ', 'success: d | ', 'success: e | '];
  expect(linesOf(input)).toEqual(['正在做计时器。', '+2', ...last]);
  expect(linesOf(input, true)).toHaveLength(8);
});

test('one waiting indicator comes last; working and future cards are left out', () => {
  const store = new TranscriptStore();
  store.addAssistantMessage('...', { source: 'typing_indicator' });
  store.addAssistantMessage('...', { source: 'typing_indicator' });
  store.addCard('working');
  store.addCard('done', {}, { visibleAfter: Date.now() + 3_600_000 });
  store.addUserMessage('hello');
  expect(buildRows(store.getMessages()).map(({ kind }) => kind)).toEqual(['user', 'typing']);
});
