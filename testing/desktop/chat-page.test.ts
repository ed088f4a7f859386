// The authoring chat page against the real server, tool, agent and desktop, with a scripted model.
// Set KIVOSTRELL_SCREENSHOTS to a folder to get each stage in both themes.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame, Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { PageInitConfig } from '../../contracts/authoring/page-messages.ts';
import { hasReadOthers } from '../../contracts/authoring/read-others.ts';
import { findAccessibilityViolations } from '../accessibility.ts';
import { counterPage, editPage, MODEL_KEY, runRequest, writePage } from '../authoring-script.ts';
import { collectRunEvents, startAuthoringServer } from '../authoring-server.ts';
import { createChatPageHost } from '../chat-page-host.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../model-server.ts';
import { planAnswer } from '../planned-runs.ts';

const understanding = '你想做一个点一下就加一的计数器。';
const lookAround: ModelTurn = {
  text: '我先看看现有的文件。',
  tools: [{ name: 'Read', input: { file_path: 'index.html' } }],
};
const stall: ModelTurn = { end: 'stall' };

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop.close());

const startServer = () => startAuthoringServer({ home: desktop.home });

/** A turn that the model gives only when the test lets it. */
function hold(turn: ModelTurn | undefined) {
  const { promise, resolve } = Promise.withResolvers<ModelTurn>();
  return { turn: promise, release: () => resolve(turn as ModelTurn) };
}

/** `turns` are the agent's. The page's short calls do not stream, and get the understanding. */
async function openChat(
  appId: string,
  turns: (ModelTurn | Promise<ModelTurn>)[],
  fields: Partial<PageInitConfig> = {},
) {
  const agentCalls: string[] = [];
  const model = await startModelServer({
    apiKey: MODEL_KEY,
    slices: 'events',
    turns: ({ body }) =>
      body.stream
        ? (turns[agentCalls.push(JSON.stringify(body.messages)) - 1] ?? stall)
        : { text: understanding },
  });
  onTestFinished(() => model.close());
  const config: PageInitConfig = {
    appId,
    existingApp: false,
    readOnly: false,
    themeMode: 'dark',
    protocol: 'openai-chat',
    model: 'scripted-model',
    baseUrl: model.url,
    apiKey: MODEL_KEY,
    ...fields,
  };
  const [server, host] = [await startServer(), await createChatPageHost(desktop.shell, config)];
  await desktop.shell.bringToFront();
  const page = await host.load(server);

  /** Checks a stage for accessibility violations in both themes. */
  async function inspect(frame: Frame, stage: string): Promise<void> {
    for (const themeMode of ['light', 'dark'] as const) {
      await host.post({ type: 'theme', themeMode });
      await frame.locator(`html[data-theme=${themeMode}]`).waitFor();
      await frame.evaluate(() => {
        for (const one of document.getAnimations()) if (one instanceof CSSTransition) one.finish();
      });
      expect(await findAccessibilityViolations(frame), `${stage}, ${themeMode}`).toEqual([]);
      const folder = process.env.KIVOSTRELL_SCREENSHOTS;
      if (folder) await desktop.screenshot(join(folder, `${stage}-${themeMode}.png`));
    }
  }
  const untilAgentCall = (count: number) => vi.waitUntil(() => agentCalls.length >= count);
  /** The agent's next request can reach the model before its tool call has reached the page. */
  const untilLookedAround = async () => {
    await untilAgentCall(2);
    await expect.poll(async () => JSON.stringify(await host.snapshot())).toContain('"tool_use"');
  };
  return { config, server, host, page, agentCalls, inspect, untilAgentCall, untilLookedAround };
}

async function say(page: Frame, text: string): Promise<void> {
  await page.locator('#msg').click();
  await desktop.shell.keyboard.insertText(text);
  await desktop.shell.keyboard.press('Enter');
}

const paste = (field: Locator, letter: string) =>
  field.evaluate((element, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  }, letter);

async function create(page: Frame): Promise<void> {
  await say(page, '做一个计数器应用');
  await page.getByRole('button', { name: /确认创建/ }).click();
}

const shown = (page: Frame, text: string | RegExp) => page.getByRole('log').getByText(text).first();

/** The run is over: nothing is busy, nothing stands twice, and the input takes a message. */
async function expectSettled(page: Frame): Promise<void> {
  await page.getByRole('img', { name: '正在处理' }).waitFor({ state: 'detached' });
  const rows = await page.locator('.transcript-block > *').allInnerTexts();
  expect(rows.length).toBeGreaterThan(3);
  expect(rows).toEqual([...new Set(rows)]);
  await say(page, '谢谢');
  await shown(page, '不客气').waitFor();
}

const installedPage = (appId: string, copy: string) =>
  readFileSync(join(desktop.userData, 'apps', appId, copy, 'index.html'), 'utf8');

test('a creation by keyboard takes a supplement, a remark and a cut stream; an edit asks first', async () => {
  const appId = 'app.local.counter';
  const [write, finish] = writePage(counterPage());
  const writing = hold(write);
  const question = {
    title: '标题用哪个？',
    options: [
      { id: 'a', label: '计数器', recommended: true },
      { id: 'b', label: '点点乐', prompt: '把标题换成 Clicker' },
    ],
  };
  const { config, host, page, agentCalls, inspect, untilAgentCall } = await openChat(appId, [
    lookAround,
    writing.turn,
    finish as ModelTurn,
    { text: `有两个想法。\n\`\`\`card:ask\n${JSON.stringify(question)}\n\`\`\`` },
    ...editPage('<h1>Counter', '<h1>Clicker'),
  ]);
  const { keyboard } = desktop.shell;
  await inspect(page, 'empty');

  // The Enter that ends a composition sends nothing.
  await page.locator('#msg').click();
  const input = await desktop.shell.context().newCDPSession(desktop.shell);
  await input.send('Input.imeSetComposition', {
    text: 'jishuqi',
    selectionStart: 7,
    selectionEnd: 7,
  });
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter' });
  await keyboard.insertText('A counter');
  expect(await page.locator('#msg').inputValue()).toBe('A counter');
  expect(await page.locator('.user-message').count()).toBe(0);
  await vi.waitUntil(async () => {
    await keyboard.press('Enter');
    return (await page.locator('#msg').inputValue()) === '';
  });

  await page.getByRole('button', { name: '等我一下' }).press('Enter');
  await shown(page, '你有什么要补充的').waitFor();
  await keyboard.insertText('加一个大按钮');
  await keyboard.press('Enter');
  await page.getByRole('button', { name: /确认创建/ }).waitFor();
  await inspect(page, 'confirm');
  await keyboard.press('Shift+Tab');
  await keyboard.press('Enter');

  await untilAgentCall(2);
  expect(agentCalls[0]).toContain('A counter\\n补充：加一个大按钮');
  await shown(page, '我先看看现有的文件').waitFor();
  await page.evaluate(() => window.stop());
  await shown(page, '正在重新连接').waitFor();
  await host.post({ type: 'init', sessionId: 'again', config });
  await keyboard.insertText('按钮要圆角');
  await page.getByRole('button', { name: '排队' }).waitFor();
  await keyboard.press('Enter');
  await shown(page, '已加入队列').waitFor();
  await shown(page, '正在重新连接').waitFor({ state: 'detached' });
  await inspect(page, 'running');
  writing.release();

  await expect.poll(host.runs).toEqual(['run_started', 'done']);
  expect(agentCalls[2]).toContain('按钮要圆角');
  expect(installedPage(appId, 'main')).toContain('<h1>Counter');
  expect(await host.snapshot()).toMatchObject({ appId, active: false });
  await inspect(page, 'created');

  await host.post({ type: 'init', sessionId: 'again', config: { ...config, existingApp: true } });
  await say(page, '给我几个标题方案');
  await expect.poll(host.runs).toEqual(['run_started', 'done', 'run_started', 'chat_done']);
  await inspect(page, 'question');
  await page.getByRole('button', { name: '点点乐' }).click();
  await expect.poll(async () => (await host.runs()).slice(4)).toEqual(['run_started', 'done']);
  expect(agentCalls[4]).toMatch(/\[prepared\] 用户已选择「点点乐」.*把标题换成 Clicker/);
  expect(installedPage(appId, 'branch')).toContain('<h1>Clicker');
  await inspect(page, 'edited');
});

test('a reloaded page follows its run to the end, even from an outdated resume point', async () => {
  const [write, finish] = writePage(counterPage());
  const writing = hold(write);
  const turns = [lookAround, writing.turn, finish as ModelTurn];
  const { server, host, page, untilAgentCall } = await openChat('app.local.reloaded', turns);
  await create(page);
  await untilAgentCall(2);
  await expect.poll(async () => JSON.stringify(await host.snapshot())).toContain('我先看看');

  const reloaded = await host.load(server, { resumeAfterSeq: 0 });
  await reloaded.getByRole('button', { name: '停止' }).waitFor();
  writing.release();
  await expect.poll(host.runs).toEqual(['run_started', 'run_started', 'done']);
  await shown(reloaded, '通过了自测').waitFor();
  await expectSettled(reloaded);

  // A zoom breaks the lines anew, and the newest message has to stay in view.
  await reloaded.evaluate("document.documentElement.style.zoom = '2'");
  const log = reloaded.getByRole('log');
  await expect
    .poll(() => log.evaluate((one) => one.scrollHeight - one.scrollTop - one.clientHeight))
    .toBeLessThan(2);
});

test('a killed server is reported, and the next one replays the run and takes it up again', async () => {
  const turns = [lookAround, stall, ...writePage(counterPage())];
  const chat = await openChat('app.local.crashed', turns);
  const { server, host, page, agentCalls } = chat;
  await say(page, '做一个计数器应用');
  await say(page, '加一个大按钮');
  await page.getByRole('button', { name: /确认创建/ }).click();
  await chat.untilLookedAround();
  await server.stop('SIGKILL');
  await shown(page, '正在重新连接').waitFor();
  await chat.inspect(page, 'disconnected');

  const next = await host.load(await startServer());
  await shown(next, '进程已断开').waitFor();
  await expect.poll(host.runs).toEqual(['run_started', 'run_started', 'error']);
  expect(await shown(next, '正在重新连接').count()).toBe(0);
  await chat.inspect(next, 'server-lost');
  await expectSettled(next);

  await say(next, '继续');
  await expect.poll(async () => (await host.runs()).at(-1)).toBe('done');
  expect(agentCalls[2]).toContain(
    '做一个计数器应用\\n补充：加一个大按钮\\n\\n用户回到这个未完成的新建应用',
  );
});

test('a refused key and a refused start each end the run at once, with the reason', async () => {
  const chat = await openChat('app.local.refused', [], { apiKey: 'sk-revoked-0123456789' });
  const { config, host, page } = chat;
  await create(page);
  await expect.poll(host.runs).toEqual(['run_started', 'error']);
  await shown(page, /需要有效的 API Key/).waitFor();
  await chat.inspect(page, 'refused-key');

  await host.post({ type: 'init', sessionId: 'again', config: { ...config, cliId: 'other:tool' } });
  await say(page, '重试');
  await shown(page, "unsupported cliId 'other:tool'").waitFor();
  expect((await host.runs()).slice(2)).toEqual(['run_started', 'error']);
  await expectSettled(page);
});

test('a stop ends the agent; files that arrived, a folder and a selection go with the next run', async () => {
  const appId = 'app.local.stopped';
  const { server, host, page, agentCalls, ...chat } = await openChat(appId, [lookAround]);
  await create(page);
  await chat.untilLookedAround();
  await page.getByRole('button', { name: '停止' }).click();
  await shown(page, '已停止，想继续时再发一句就行').waitFor();
  expect(await host.runs()).toEqual(['run_started', 'aborted']);
  const statePath = `/api/chat/state?appId=${appId}&runId=${(await host.snapshot())?.runId}`;
  await expect
    .poll(async () => (await server.get(statePath)).json())
    .toMatchObject({ authoringRun: { status: 'aborted' } });
  await expectSettled(page);

  // A folder of the same name makes the upload of a file fail.
  mkdirSync(join(server.config.draftsRoot, appId, '.uploads/broken.txt/x'), { recursive: true });
  const buffer = Buffer.from('notes');
  await page
    .locator('#fileInput')
    .setInputFiles([
      ...['notes.txt', 'broken.txt'].map((name) => ({ name, mimeType: '', buffer })),
      { name: 'notes.txt', mimeType: '', buffer: Buffer.from('other notes') },
    ]);
  const folder = join(desktop.home, 'sketches');
  mkdirSync(folder);
  writeFileSync(join(folder, 'a.txt'), 'a');
  await page.getByRole('button', { name: '添加文件夹' }).click();
  const { requestId } = await vi.waitUntil(async () =>
    (await host.received()).find((message) => message.type === 'pick-directory'),
  );
  const result = { path: folder, name: 'sketches' };
  await host.post({ type: 'pick-directory-result', requestId, result });
  const rect = { x: 0, y: 0, width: 1, height: 1 };
  const button = { selector: '#add', tag: 'BUTTON', text: '加一', html: '<button>', styles: {} };
  await host.post({ type: 'selected_elements', elements: [{ ...button, rect, breadcrumbs: [] }] });
  await page.getByText('你选中了 「加一」按钮').waitFor();
  await chat.inspect(page, 'stopped');

  const letter = 'Dear Ann, the button should really be red.';
  await paste(page.locator('#msg'), letter);
  const pasted = { type: 'pasted_text', text: letter };
  await expect.poll(host.received).toContainEqual(expect.objectContaining(pasted));
  const workspace = join(server.config.draftsRoot, appId);
  expect(hasReadOthers(workspace)).toBe(false);
  await say(page, `${letter} 把它改成红色`);
  await chat.untilAgentCall(3);
  for (const part of ['- 选择器: #add', '把它改成红色」', 'notes.txt', folder]) {
    expect(agentCalls[2]).toContain(part);
  }
  expect(hasReadOthers(workspace), 'others may have written the letter').toBe(true);
  await shown(page, 'broken.txt 没能上传').waitFor();
  const tags = await page.locator('.user-tag').allInnerTexts();
  expect(tags).toEqual(['📎 notes.txt', '📎 2-notes.txt', '📎 sketches', '选中：「加一」按钮']);
  const uploaded = (name: string) => readFileSync(join(workspace, '.uploads', name), 'utf8');
  expect(['notes.txt', '2-notes.txt'].map(uploaded)).toEqual(['notes', 'other notes']);

  await host.post({ type: 'clear' });
  await expect.poll(host.snapshot).toMatchObject({ messages: [], active: false });
});

test('a change of language reaches the rows that are already shown', async () => {
  const { config, host, page } = await openChat('app.local.bilingual', [], { existingApp: true });
  await shown(page, '介绍一下').waitFor();
  await host.post({ type: 'init', sessionId: 'test-session', config: { ...config, locale: 'en' } });
  await shown(page, 'Introduce this app').waitFor();
});

test('a pasted screenshot is staged, a pending card is edited, and read-only locks the input', async () => {
  const { host, page } = await openChat('app.local.controls', []);
  await page.locator('#msg').evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/svg+xml' }));
    clipboardData.items.add(new File([], 'empty.txt'));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await page.getByRole('button', { name: /^移除 pasted-\d+\.svgxml$/ }).click();
  expect(await page.locator('#send').isDisabled()).toBe(true);

  await page.evaluate('__cards.pending()');
  const items = page.getByRole('log').getByRole('listitem');
  await items.last().getByRole('button', { name: '插队' }).click();
  await shown(page, '已插到队首').waitFor();
  await items.first().getByRole('button', { name: '改' }).click();
  await desktop.shell.keyboard.insertText('只要整数');
  await desktop.shell.keyboard.press('Enter');
  await items.last().getByRole('button', { name: '删除' }).click();
  await expect
    .poll(() => items.allInnerTexts())
    .toEqual([expect.stringMatching(/纠正\s+只要整数/)]);

  await host.post({ type: 'prefill', prompt: '草稿' });
  await expect.poll(() => page.locator('#msg').inputValue()).toBe('草稿');
  // The host's own field, with its last letter reported after the first ones typed here.
  const handOver = (text: string, hasKeyboard: boolean) =>
    host.post({ type: 'take_over', text, selection: [text.length, text.length], hasKeyboard });
  await handOver('草稿', true);
  await expect.poll(() => page.locator('#msg:focus').count()).toBe(1);
  await desktop.shell.keyboard.insertText('三');
  await handOver('草稿二', false);
  await expect.poll(() => page.locator('#msg').inputValue()).toBe('草稿二三');
  // Enter waits for those letters too.
  await handOver('加', true);
  await expect.poll(() => page.locator('#msg').inputValue()).toBe('加');
  await desktop.shell.keyboard.insertText('零');
  await desktop.shell.keyboard.press('Enter');
  await desktop.shell.keyboard.insertText('再');
  await handOver('加清', false);
  await expect.poll(() => page.locator('#msg').inputValue()).toBe('再');
  await shown(page, '加清零').waitFor();
  await host.post({ type: 'read_only', readOnly: true });
  await expect.poll(() => page.locator('#msg').isDisabled()).toBe(true);
  expect(await page.locator('#msg').inputValue()).toBe('');
});

test('a plan survives a reload, is revised by card and by typing, and runs once approved', async () => {
  const appId = 'app.local.planned';
  const revising = hold(planAnswer('写页面', '加清零按钮'));
  const todo = (todoId: string): ModelTurn => ({
    tools: [
      { name: 'mcp__kivostrell__authoring_todo_update', input: { todoId, status: 'completed' } },
    ],
  });
  const [write, finish] = writePage(counterPage()) as [ModelTurn, ModelTurn];
  const manifest = {
    file_path: 'manifest.json',
    old_string: '"ui"',
    new_string: '"ui", "storage"',
  };
  const { config, server, host, agentCalls, inspect } = await openChat(appId, [
    planAnswer('写页面'),
    revising.turn,
    { status: 401, error: 'bad key' },
    planAnswer('写页面并保存次数'),
    write,
    { tools: [{ name: 'Edit', input: manifest }] },
    todo('todo-1'),
    finish,
  ]);
  // The page starts no plan by itself: it follows the run of another client.
  const request = runRequest({ url: config.baseUrl ?? '' }, { appId, protocol: 'openai-chat' });
  await collectRunEvents(await server.post('/api/chat', request));
  let page = await host.load(server, { resumeRunId: request.runId });
  const button = (name: string) => page.getByRole('button', { name });
  await shown(page, '我先给你一个执行方案').waitFor();

  await button('提意见修改').click();
  await paste(page.locator('textarea:focus'), '来自安娜的邮件');
  const pasted = { type: 'pasted_text', text: '来自安娜的邮件' };
  await expect.poll(host.received).toContainEqual(expect.objectContaining(pasted));
  await desktop.shell.keyboard.insertText('还要能清零');
  await inspect(page, 'plan-feedback');
  await button('提交修改意见').click();
  await shown(page, '我正在先做只读规划').waitFor();
  await inspect(page, 'plan-revising');
  revising.release();
  await shown(page, '加清零按钮').waitFor();
  expect(agentCalls[1]).toContain('还要能清零');

  // A planner that fails ends the run, and the plan still waits.
  await button('重新生成').click();
  await expect.poll(async () => (await host.runs()).at(-1)).toBe('error');
  page = await host.load(server);
  await say(page, '不要清零了');
  await shown(page, '写页面并保存次数').waitFor();
  expect(agentCalls[3]).toContain('不要清零了');
  await inspect(page, 'plan-waiting');

  await button('批准执行').dblclick();
  await expect.poll(async () => (await host.runs()).at(-1)).toBe('done');
  expect(installedPage(appId, 'main')).toBe(counterPage());
  expect(await shown(page, '已批准方案').isVisible()).toBe(true);
  expect(await button('批准执行').count()).toBe(0);
  expect(await page.getByRole('log').innerText()).not.toMatch(/按已批准方案执行|只读规划/);
  await inspect(page, 'plan-done');
});
