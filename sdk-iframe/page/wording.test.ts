// The rules that read a text: a user's message, a line of the tool, an app's name.
import { expect, test, vi } from 'vitest';
import { inferAppName, normalizeAppTitle } from './cards/done-payload.ts';
import { readPlanDraft } from './cards/plans.ts';
import { buildCliAuthoringPrompt } from './prompt/cli-prompt.ts';
import { classifyLocalPromptRoute, localChatOnlyReply } from './prompt/local-route.ts';
import { recognizeActivity } from './run/activity.ts';
import { addCliText, finishCliToolUse, upsertCliToolUse } from './run/cli-events.ts';
import { type Run, transcript } from './state.ts';
import { buildRows } from './transcript/rows/build-rows.ts';

vi.hoisted(() => vi.stubGlobal('window', {}));

test('clear messages are routed without a model', () => {
  const cases: [prompt: string, existingApp: boolean, intent: string | undefined][] = [
    ['在吗？', false, 'chat_only'],
    ['谢谢你', false, undefined],
    ['我想做一个记账工具', false, 'create_app'],
    ['帮我做一个什么都能记的 App', false, 'create_app'],
    ['设计一个登录页面有什么建议', false, undefined],
    ['帮我做一个记账app吗？', false, undefined],
    ['推荐几个颜色给我选', true, 'ask_choice'],
    ['推荐几个颜色', true, undefined],
    ['为什么下载不了，修复这个bug', true, 'edit_app'],
    ['只分析一下，先别改，别修复', true, 'chat_only'],
    ['先不要修复，只告诉我为什么', true, 'chat_only'],
    ['先别修复', true, 'chat_only'],
    ['先别帮我修复这个 bug，看看原因', true, 'chat_only'],
    ['把颜色改成红色，别改字体', true, 'edit_app'],
    ['修一下按钮，不要改颜色', true, 'edit_app'],
    ['不要改代码，帮我修复', true, 'chat_only'],
    ['不要改颜色，把标题变大', true, undefined],
    ['别修改布局，只把字体放大', true, undefined],
    ['先别动颜色，把标题变大', true, undefined],
    ['颜色别改，标题大一点', true, undefined],
    ['让图表只分析加了标签的数据', true, 'edit_app'],
    ['只是想问这个 bug 修好了吗', true, 'chat_only'],
    ['帮我看看为什么打不开，不要改应用', true, 'chat_only'],
    ['页面不动了', true, undefined],
    ["Why is the total wrong? Please don't change the app", true, 'chat_only'],
    ["Don't change the colours, make the title bigger", true, 'edit_app'],
    ['怎么把按钮改成红色', true, 'edit_app'],
    ['fix!', true, 'edit_app'],
    ['fix!', false, undefined],
  ];
  for (const [prompt, existingApp, intent] of cases) {
    expect(classifyLocalPromptRoute(prompt, existingApp), prompt).toBe(intent);
  }
  expect(
    ['好的', '好的谢谢', 'Help!'].map((text) => localChatOnlyReply(text)?.slice(0, 3)),
  ).toEqual(['你好，', '不客气', '我可以']);
});

test('a status line of the tool becomes a row, and narration does not', () => {
  const cases: [line: string, row: string | undefined][] = [
    ['读取 index.html\n', 'file 已读取 index.html'],
    ['· 在 KivoStrell 沙箱里实测…\n', 'check 在 KivoStrell 沙箱里实测…'],
    ['已写入 app.js\n', 'edit 已写入 app.js'],
    ['✓\n', 'check 已完成'],
    ['\n⚠️ invalid api key\n', 'document invalid api key'],
    ['⚠ without the variation selector\n', undefined],
    ['创建一个页面\n', undefined],
    ['✓ 完成\n\n还有别的\n', undefined],
  ];
  for (const [line, expected] of cases) {
    const row = recognizeActivity(line);
    expect(row && `${row.iconName} ${row.title}`, line).toBe(expected);
  }
});

test('a step has its tick once it is finished, and no details that repeat it', () => {
  const run = { id: 'run' } as Run;
  const steps = () =>
    buildRows(transcript.getMessages()).flatMap((row) =>
      row.kind === 'work' ? [[row.title, row.iconName, row.content]] : [],
    );
  addCliText(run, '· Installing and testing…\n', true);
  expect(steps()).toEqual([['Installing and testing…', null, '']]);
  addCliText(run, '✓ Installed\n');
  expect(steps()).toEqual([
    ['Installing and testing…', 'check', ''],
    ['Installed', 'check', ''],
  ]);
  addCliText(run, '· Looking at the page…\n', true);
  transcript.finishOpenWork('error');
  expect(steps().at(-1)).toEqual(['Looking at the page…', null, '']);
});

test('a call whose id an earlier run has used gets a row of its own', () => {
  const call = { id: 'call_0', name: 'Read', input: {} };
  const [first, second] = [{ id: 'run-1' }, { id: 'run-2' }] as [Run, Run];
  for (const run of [first, second, second]) upsertCliToolUse(run, call);
  finishCliToolUse(second, { id: call.id, content: '', isError: false });
  const rows = transcript.getMessages().flatMap((one) => (one.type === 'tool_use' ? [one] : []));
  expect(rows.slice(-2).map(({ runId, status }) => [runId, status])).toEqual([
    ['run-1', 'running'],
    ['run-2', 'success'],
  ]);
  expect(new Set(rows.map(({ id }) => id)).size).toBe(rows.length);
});

test('an app is named by its title or its request, never by an id or a complaint', () => {
  const titles = ['APP-X403', 'app.local.app-z780', '未完成：新应用', '不好看', '未完成：记账本'];
  expect(titles.map(normalizeAppTitle)).toEqual(['', '', '', '', '记账本']);
  const requests = ['帮我做一个番茄钟', '帮我做一个天气查询工具，要好看', '页面混乱', 'a b'];
  expect(requests.map(inferAppName)).toEqual(['番茄钟', '天气查询工具', '这个应用', '新应用']);
});

test('the prompt of a direct run has the selection in its request, but not in its contract', () => {
  const element = { selector: '#a', tag: '', text: '', html: '', styles: { margin: '0px' } };
  const subject = { appId: '', appName: '', existingApp: true, cliAuthoringMode: 'edit' } as const;
  const prompt = buildCliAuthoringPrompt('改红', [element], subject);
  const [, contract = '', request] = prompt.split(/DESIGN.md contract:\n|\n\nUser request:\n/);
  expect(prompt).toContain('edit prepare --app-id <appId>');
  expect(JSON.parse(contract)).toMatchObject({ userRequest: '改红', planMode: 'skip_for_edit' });
  expect(request).toMatch(/\[选中元素: <#a>\]\n- 选择器: #a\n\n\n用户要求：改红$/);
});

test('a plan is readable while its JSON is still being written', () => {
  const json = '```json\n{"title": "Tea \\"Timer\\"", "summary": "Counts", "steps": ["Draw", "Sav';
  expect(readPlanDraft(json)).toBe('Tea "Timer"\n\nCounts\n\n1. Draw\n2. Sav');
  expect([readPlanDraft('{"ti'), readPlanDraft(' 1. Draw ')]).toEqual(['', '1. Draw']);
});
