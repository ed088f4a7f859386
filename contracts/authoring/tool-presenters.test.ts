import { expect, test } from 'vitest';
import { redactForDisplay } from './redact.ts';
import { presentToolUse, type ToolPresentation } from './tool-presenters.ts';

test('a tool call is described in plain words', () => {
  const write = { file_path: 'C:\\Users\\ann\\app\\index.html', content: 'a\r\nb\n' };
  const edit = { file_path: 'a/b/c/d/e.js', old_string: 'x', new_string: '1\n\n3' };
  const cases: [string, unknown, string, Partial<ToolPresentation>][] = [
    ['Write', write, '', { title: '正在创建 index.html', detail: '' }],
    ['Write', write, 'File created', { title: '已创建 index.html', detail: '+3' }],
    ['Write', write, 'updated', { title: '已编辑 index.html' }],
    ['Edit', edit, 'ok', { title: '已编辑 c/d/e.js', detail: '+3 -1' }],
    [
      'MultiEdit',
      { edits: [null, edit] },
      'ok',
      { title: '已编辑文件', expandedContent: 'edit 2:\n- x\n+ 1\n+ 3\n\nresult:\nok' },
    ],
    ['Read', null, '', { title: '正在读取应用文件', hidden: true, groupKey: 'read' }],
    [
      'Bash',
      { command: 'rm a' },
      '',
      { title: '整理应用内容', severity: 'important', hidden: false },
    ],
    ['Bash', { command: ' ls -la' }, '', { hidden: true }],
    ['Bash', { command: 'node "$KIVOSTRELL_CLI" deliver' }, '', { title: '安装并自测应用' }],
    ['Bash', { command: 'deliver' }, '', { title: '继续处理应用' }],
    ['orchestrator_subagent', { workerType: 'Verify', workerName: 'a' }, '', { title: '验证 · a' }],
    ['constructor', {}, 'token=1', { expandedContent: 'token=[redacted]', canExpand: true }],
    ['constructor', {}, '', { title: '继续处理应用', canExpand: false }],
  ];
  for (const [name, input, result, expected] of cases) {
    expect(presentToolUse(name, input, result, 'zh'), name).toMatchObject(expected);
  }
});

test('secrets and home folders are masked', () => {
  const cases: [string, string][] = [
    ['MY_API_KEY=abc, next', 'MY_API_KEY=[redacted], next'],
    ['-H "Authorization: Bearer abc"', '-H "Authorization=[redacted]"'],
    ['{"apiKey": "sk-1", "a": 1}', '{"apiKey=[redacted]", "a": 1}'],
    ['{\\"token\\":\\"sk-1\\"}', '{\\"token=[redacted]"}'],
    ['in /Users/ann/work/app.js now', 'in app.js now'],
    ['in /home/ann/work/app.js and src/home/a/b.js', 'in app.js and src/home/a/b.js'],
    ['{"path":"C:\\\\Users\\\\ann\\\\app.js"}', '{"path":"app.js"}'],
    ['the token expired', 'the token expired'],
  ];
  for (const [text, shown] of cases) expect(redactForDisplay(text)).toBe(shown);
});
