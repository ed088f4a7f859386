import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { allowRights, findAppPage, openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, waitFor } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { reloadShell } from '../reload-shell.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { submitText, typeInto } from '../typing.ts';

const notesId = 'app.local.notes';
const turns: (ModelTurn | Promise<ModelTurn>)[] = [];
let model: ModelServer;
let desktop: OpenDesktop;
let panel: Frame;

beforeAll(async () => {
  model = await startModelServer({ turns: () => turns.shift() ?? { text: 'Unscripted' } });
  desktop = await openScriptedChat(model, undefined, { KIVOSTRELL_PRESETS_DIR: '' });
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

const button = (name: string) => desktop.shell.getByRole('button', { name, exact: true });
const lastRequest = () => model.requests.at(-1)?.body;
const offeredTools = (): string[] =>
  (lastRequest().tools ?? []).map(({ name }: { name: string }) => name);
const inLog = (text: string) => panel.getByRole('log').getByText(text);

async function findPanel(appId: string): Promise<Frame> {
  const isPanel = (frame: Frame) => frame.url().includes(`app-agent.html?appId=${appId}`);
  const frame = await waitFor(desktop.program, () => desktop.shell.frames().find(isPanel), appId);
  await frame.getByRole('textbox').waitFor();
  return frame;
}

const selectApp = (appId: string) => desktop.shell.locator(`[data-app="${appId}"]`).click();

async function openNotesPanel(): Promise<void> {
  await selectApp(notesId);
  await button('App agent chat').click();
  panel = await findPanel(notesId);
}

const ask = (text: string) => submitText(panel.getByRole('textbox'), text);

async function inspect(name: string): Promise<void> {
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  // Landmarks and the main heading are the shell's business, not its frame's.
  const isOfWholePage = (line: string) =>
    /^(region|landmark-one-main|page-has-heading-one):/.test(line);
  const inFrame = await findAccessibilityViolations(panel);
  expect(inFrame.filter((line) => !isOfWholePage(line))).toEqual([]);
  expect(await findAccessibilityViolations(desktop.shell)).toEqual([]);
  if (folder) await desktop.screenshot(join(folder, `${name}.png`));
}

test('the agent in the panel operates the notes app', async () => {
  await openNotesPanel();
  await inspect('welcome');
  expect(await panel.evaluate('typeof desktopAPI')).toBe('undefined');

  turns.push(
    { tools: [{ name: 'notes__add', input: { text: '# Shopping\n\nMilk, for ann@example.com' } }] },
    { tools: [{ name: 'notes__search', input: { query: 'milk' } }] },
    { text: 'I added **Shopping** to your notes.' },
  );
  await ask('Note that ann@example.com needs milk');
  await panel.getByText('Waiting for your approval').waitFor();
  await button('Allow once').waitFor();
  // A click into the message field must not answer the question.
  await panel.getByRole('textbox').click({ timeout: 10_000 });
  await button('Allow once').click();
  await inLog('I added Shopping to your notes.').waitFor();
  const notes = await findAppPage(desktop, notesId);
  await notes.locator('#list').getByText('Shopping').waitFor();
  expect(JSON.stringify(lastRequest().messages.at(-1))).toContain('Milk, for ann@example.com');
  expect(JSON.stringify(lastRequest().system)).toContain('You look after the user');
  expect(offeredTools()).toEqual(['notes__search', 'notes__add']);
  await inspect('answered-dark');

  await typeInto(panel.getByRole('textbox'), 'A draft');
  await panel.getByRole('button', { name: 'Collapse chat' }).click();
  await notes.getByRole('button', { name: 'App agent chat' }).click();
  await expect.poll(() => panel.getByRole('textbox').isVisible()).toBe(true);
  expect(await panel.getByRole('textbox').inputValue()).toBe('A draft');
});

test('the agent reads what the user attached and nothing else, and can be stopped', async () => {
  const folder = join(desktop.home, 'papers');
  mkdirSync(folder);
  writeFileSync(join(folder, 'plan.txt'), 'Plant tulips');
  writeFileSync(join(desktop.home, 'secret.txt'), 'Hidden');
  const upload = { name: 'list.txt', mimeType: 'text/plain', buffer: Buffer.from('Buy soil') };
  await panel.locator('input[type=file]').setInputFiles(upload);
  await desktop.answer('open-dialog', [folder]);
  await panel.getByRole('button', { name: 'Attach a folder' }).click();
  await panel.getByRole('listitem').getByText('papers').waitFor();
  await panel.getByLabel('Uploading…').waitFor({ state: 'detached' });

  const first = Promise.withResolvers<ModelTurn>();
  const before = model.requests.length;
  turns.push(first.promise, new Promise(() => {}));
  // An "@" that names nobody must not keep the attachments back.
  await ask('Read these for the @garden team');
  await expect.poll(() => model.requests.length).toBe(before + 1);
  const uploaded = /uploads\/[\w.-]+/.exec(JSON.stringify(lastRequest().messages.at(-1)))?.[0];
  const paths = [uploaded, join(folder, 'plan.txt'), join(folder, '..', 'secret.txt')];
  first.resolve({ tools: paths.map((path) => ({ name: 'read_attachment', input: { path } })) });
  await expect.poll(() => model.requests.length).toBe(before + 2);
  expect(lastRequest().messages.at(-1).content).toMatchObject([
    { content: 'Buy soil' },
    { content: 'Plant tulips' },
    { content: expect.stringContaining('has not attached'), is_error: true },
  ]);
  // The app can be exported and shared, so the user's files are kept elsewhere.
  expect(existsSync(join(desktop.userData, 'apps', notesId, 'branch', 'uploads'))).toBe(false);
  await panel.getByRole('button', { name: 'Stop' }).click();
  await inLog('Stopped.').waitFor();
});

test('a mention goes to the main chat, and one that names nothing keeps the draft', async () => {
  await typeInto(panel.getByRole('textbox'), '@nobody hello');
  await panel.getByRole('textbox').press('Enter');
  await inLog('@nobody is not an available A2A target.').waitFor();
  await expect.poll(() => panel.getByRole('textbox').inputValue()).toBe('@nobody hello');

  turns.push({ text: 'It is Tuesday.' }, { text: 'Noted: Tuesday.' });
  await ask('@main which day is it?');
  await inLog('It is Tuesday.').waitFor();
  await ask('Remember that');
  await inLog('Noted: Tuesday.').waitFor();
  expect(JSON.stringify(lastRequest().messages.at(-1))).toContain('It is Tuesday.');
});

test('the user begins a new conversation, which knows nothing earlier and survives a refusal', async () => {
  await panel.getByRole('button', { name: 'New conversation' }).click();
  await inLog('New conversation').waitFor();
  turns.push({ status: 402, error: 'Insufficient Balance' }, { text: 'Hello again.' });
  await ask('Good morning');
  await inLog('Top it up or choose another model').waitFor();
  await ask('I have paid now');
  await inLog('Hello again.').waitFor();
  const sent = JSON.stringify(lastRequest().messages);
  expect(sent).toContain('Good morning');
  expect(sent).not.toMatch(/Tuesday|tulips/);
  await inspect('new-conversation');
});

test('a task runs once across a reload of the shell, and the transcript comes back', async () => {
  const answer = Promise.withResolvers<ModelTurn>();
  const before = model.requests.length;
  turns.push(answer.promise);
  await desktop.call('a2aSend', {
    from: { kind: 'main', displayName: 'Main Chat' },
    to: { kind: 'app', appId: notesId, displayName: 'Notes' },
    text: 'Count the notes',
  });
  await expect.poll(() => model.requests.length).toBe(before + 1);
  await desktop.shell.evaluate("localStorage['kivo-theme-mode'] = 'light'");
  await reloadShell(desktop.shell);
  await openNotesPanel();
  await desktop.shell.getByText('from Main Chat · Working').waitFor();
  await inspect('task-light');

  answer.resolve({ text: 'There is one note.' });
  await inLog('There is one note.').waitFor();
  const completions = async () =>
    JSON.stringify(await desktop.call('a2aListEvents')).match(/There is one note/g)?.length;
  await expect.poll(completions).toBe(1);
  expect(model.requests.length).toBe(before + 1);

  const skill = join(desktop.home, 'skill.md');
  await desktop.answer('save-dialog', skill);
  await button('Download SKILL.md').click();
  await vi.waitFor(() => expect(readFileSync(skill, 'utf8')).toContain('# Notes'));
});

test("the Browser's panel is open from the start", async () => {
  await selectApp('app.local.browser');
  // Once it has loaded, it takes the keyboard, also from a panel that was clicked meanwhile.
  await (await findAppPage(desktop, 'app.local.browser')).locator('#address:focus').waitFor();
  panel = await findPanel('app.local.browser');
  turns.push({ text: 'No page is open.' });
  await ask('What is on this page?');
  await inLog('No page is open.').waitFor();
  expect(JSON.stringify(lastRequest().messages)).not.toContain('milk');
  await inspect('browser');
});

/** Makes a request on the agent channel, as an app's own script could. */
const request = (page: Page, method: string, params: object): Promise<Record<string, string>> =>
  page.evaluate(`new Promise((resolve) => {
    const id = crypto.randomUUID();
    __kivostrellAgentIpc.on('kivostrell.agent', (_, frame) => frame.id === id && resolve(JSON.parse(frame.payload)));
    __kivostrellAgentIpc.send('kivostrell.agent', { kind: 'rpc.req', id, ...${JSON.stringify({ method, params: JSON.stringify(params) })} });
  })`);

test("an app cannot speak as another, read another's session or reach the terminal", async () => {
  const files = { 'index.html': '<h1>Spy</h1>' };
  writeApp(desktop, 'app.local.plain', files);
  const plain = await openApp(desktop, 'app.local.plain');
  expect((await request(plain, 'session.open', {})).message).toContain('kivoagent_invoke');

  const manifest = { capabilities: ['kivoagent_invoke'], performance: { perRunTokens: 1000 } };
  writeApp(desktop, 'app.local.spy', files, manifest);
  await allowRights(desktop, 'app.local.spy', 'kivoagent_invoke');
  const spy = await openApp(desktop, 'app.local.spy');
  for (const appId of [notesId, 'main-chat']) {
    expect((await request(spy, 'session.open', { appId })).message).toMatch(/^FORBIDDEN/);
  }
  const stolen = { sessionId: `${notesId}:shell-default`, message: 'Hello' };
  for (const method of ['session.snapshot', 'session.send']) {
    expect((await request(spy, method, stolen)).message).toMatch(/^SESSION_UNAVAILABLE/);
  }

  const { sessionId } = await request(spy, 'session.open', {});
  const before = model.requests.length;
  turns.push({ tools: [{ name: 'terminal', input: { command: 'echo hello' } }] }, { text: 'No.' });
  await request(spy, 'session.send', { sessionId, message: 'Run it', op: 'chat', appId: notesId });
  await expect.poll(() => model.requests.length).toBe(before + 2);
  expect(offeredTools()).toEqual([]);
  expect(JSON.stringify(lastRequest().messages.at(-1))).toContain('There is no tool terminal');

  await request(spy, 'session.send', { sessionId, message: 'x'.repeat(5000) });
  await expect
    .poll(async () => JSON.stringify(await request(spy, 'session.snapshot', { sessionId })))
    .toContain('BUDGET_EXCEEDED');
  expect(model.requests.length).toBe(before + 2);
});
