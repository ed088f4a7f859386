import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { findAppPage } from '../app-views.ts';
import { WITH_PRESETS } from '../browser-app.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { reloadShell } from '../reload-shell.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';
import { installApp } from '../tool-servers.ts';
import { submitText } from '../typing.ts';

const NOTES = 'app.local.notes';
const COURIER = 'app.local.courier';

const turns: (ModelTurn | Promise<ModelTurn>)[] = [];
let model: ModelServer;
let desktop: OpenDesktop;

beforeAll(async () => {
  model = await startModelServer({ turns: () => turns.shift() ?? { text: 'Unscripted' } });
  desktop = await openScriptedChat(model, undefined, WITH_PRESETS);
  await desktop.shell.locator(`[data-app="${NOTES}"]`).waitFor();
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

const cards = () => desktop.shell.locator('[data-a2a-status]');
const cardWith = (text: string, status: string) =>
  desktop.shell.locator(`[data-a2a-status="${status}"]`, { hasText: text });
const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body.messages);
const choose = (name: string) => desktop.shell.getByRole('button', { name, exact: true }).click();
const openApp = (appId: string) => desktop.shell.locator(`[data-app="${appId}"]`).click();
const showChat = () => desktop.shell.locator('[data-session]').first().click();
const untilModelWasAsked = () => expect.poll(() => turns.length).toBe(0);

async function screenshot(name: string) {
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, `a2a-${name}.png`));
}

/** Scripts a turn that the model gives only when the returned function is called. */
function holdTurn(): (turn: ModelTurn) => void {
  const { promise, resolve } = Promise.withResolvers<ModelTurn>();
  turns.push(promise);
  return resolve;
}

test('a mention reaches a closed app, which uses its own tool; the main agent learns of it', async () => {
  const { shell } = desktop;
  const input = shell.getByRole('textbox', { name: 'Ask for an app' });
  await input.fill('@');
  await shell.getByRole('option', { name: /@Notes/ }).waitFor();
  await screenshot('menu');
  expect(await findAccessibilityViolations(shell)).toEqual([]);
  await input.press('Escape');
  expect(await input.inputValue()).toBe('');
  await input.pressSequentially('@n');
  await input.press('ArrowDown');
  await shell.getByRole('option', { name: /@Notes/, selected: false }).waitFor();
  await input.press('ArrowUp');
  await input.press('Enter');
  expect(await input.inputValue()).toBe('@Notes ');

  turns.push(
    { tools: [{ name: 'notes__add', input: { text: 'Buy oat milk' } }] },
    { tools: [{ name: 'notes__search', input: { query: 'OAT' } }] },
    { text: 'Saved **one** note.' },
  );
  await input.pressSequentially('remember the shopping');
  await input.press('Enter');
  await choose('Allow once');
  await cardWith('Saved one note.', 'completed').waitFor();
  expect(JSON.stringify(model.requests.at(-1)?.body.messages.at(-1))).toContain('Buy oat milk');
  expect(await cards().count()).toBe(1);
  await screenshot('card');
  expect(await findAccessibilityViolations(shell)).toEqual([]);

  await shell.locator('[data-session]', { hasText: 'remember' }).waitFor();
  turns.push({ text: 'It saved one.' });
  await say(shell, 'Tell me@example.com or @someone what it did.');
  await shell.getByText('It saved one.').waitFor();
  expect(lastRequest()).toMatch(/remember the shopping.*a2a_delegate.*Saved \*\*one\*\* note/);
});

test('the answer arrives once when the user opens the app and reloads the shell meanwhile', async () => {
  const { shell } = desktop;
  const requestCount = model.requests.length;
  const answer = holdTurn();
  await say(shell, '@Notes find the milk');
  await untilModelWasAsked();
  await cardWith('Sent to Notes: find the milk', 'running').waitFor();
  await openApp(NOTES);
  await (await findAppPage(desktop, NOTES)).getByText('Buy oat milk').first().waitFor();
  await reloadShell(desktop.shell);
  await showChat();
  await cardWith('find the milk', 'running').waitFor();

  turns.push({ text: 'Found it.' });
  answer({ tools: [{ name: 'notes__search', input: { query: 'milk' } }] });
  await cardWith('Found it.', 'completed').waitFor();
  await reloadShell(desktop.shell);
  await cardWith('Found it.', 'completed').waitFor();
  expect(await cards().count()).toBe(2);
  expect(model.requests.length - requestCount).toBe(2);
});

test('an app gets the attached files, and its answer stays in the conversation that asked', async () => {
  const { shell } = desktop;
  const list = { name: 'list.txt', mimeType: 'text/plain', buffer: Buffer.from('Milk, soil, ink') };
  await shell.locator('input[type=file]:not([accept])').first().setInputFiles(list);
  const read = holdTurn();
  await say(shell, '@Notes count them');
  await untilModelWasAsked();
  const path = /uploads\/[\w.-]+/.exec(lastRequest())?.[0];
  const answer = holdTurn();
  read({ tools: [{ name: 'read_attachment', input: { path } }] });
  await untilModelWasAsked();
  expect(lastRequest()).toContain('Milk, soil, ink');
  await cardWith('count them', 'running').waitFor();
  await submitText(shell.getByRole('textbox', { name: 'Ask for an app' }), '/new Elsewhere');
  await expect.poll(() => cards().count()).toBe(0);
  answer({ text: 'There are three.' });
  const answers = () => desktop.call('a2aListCompletions');
  await expect.poll(answers).toMatchObject({ length: 3 });
  turns.push({ text: 'Nothing yet.' });
  await say(shell, 'What was counted here?');
  await shell.getByText('Nothing yet.').waitFor();
  expect(await cards().count()).toBe(0);

  await shell.locator('[data-session]', { hasText: 'remember' }).click();
  await cardWith('There are three.', 'completed').waitFor();
  turns.push({ text: 'Three notes.' });
  await say(shell, 'So how many?');
  await shell.getByText('Three notes.').waitFor();
  expect(lastRequest()).toMatch(/count them.*a2a_delegate.*There are three/);
  expect(lastRequest()).not.toContain('counted here');
});

test('the main agent delegates to an open app with its tool', async () => {
  await openApp(NOTES);
  await showChat();
  turns.push(
    { tools: [{ name: 'a2a_delegate', input: { app_id: NOTES, request: 'How many?' } }] },
    { text: 'Just one.' },
    { text: 'Notes has one note.' },
  );
  await say(desktop.shell, 'Count my notes.');
  await desktop.shell.getByText('Notes has one note.').waitFor();
  expect(JSON.stringify(model.requests.at(-1)?.body.messages.at(-1))).toContain('Just one.');
  expect(await cardWith('Just one.', 'completed').count()).toBe(1);

  // The user's stop reaches the app's agent too.
  turns.push({ tools: [{ name: 'a2a_delegate', input: { app_id: NOTES, request: 'Again' } }] });
  const lateTurn = holdTurn();
  await say(desktop.shell, 'Count them again.');
  await cardWith('Again', 'running').waitFor();
  await untilModelWasAsked();
  // The other one is on the card.
  await desktop.shell.getByRole('button', { name: 'Stop', exact: true }).last().click();
  await desktop.shell.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
  await cardWith('The request was stopped.', 'failed').waitFor();
  const requestCount = model.requests.length;
  lateTurn({ tools: [{ name: 'notes__search', input: { query: 'milk' } }] });
  turns.push({ text: 'Hello.' });
  await say(desktop.shell, 'Hi');
  await desktop.shell.getByText('Hello.', { exact: true }).waitFor();
  expect(model.requests.length).toBe(requestCount + 1);

  turns.push(new Promise(() => {}));
  await say(desktop.shell, '@Notes count forever');
  await untilModelWasAsked();
  await screenshot('stop');
  await cardWith('count forever', 'running').getByRole('button', { name: 'Stop' }).click();
  await cardWith('The request was stopped.', 'failed').nth(1).waitFor();
  turns.push({ text: 'Free again.' });
  await say(desktop.shell, '@Notes and now?');
  await cardWith('Free again.', 'completed').waitFor();
});

test("an app's page speaks only as itself, and its tasks run in turn with the user's consent", async () => {
  const manifest = { id: COURIER, name: 'Courier', capabilities: ['ui', 'app_comm'] };
  await installApp(desktop, { manifest, files: { 'index.html': '<h1>Courier</h1>' } });
  await openApp(COURIER);
  const page = await findAppPage(desktop, COURIER);
  await page.getByText('Courier').waitFor();
  const sendToMain = (text: string) =>
    page.evaluate(`kivostrell.a2a.sendToMain({ text: '${text}', clientMessageId: '${text.slice(0, 9)}',
      from: { kind: 'app', appId: '${NOTES}', displayName: 'Notes' } })`);
  await page.evaluate(`answers = [];
    kivostrell.a2a.onEvent(({ clientMessageId, completion: one }) =>
      one && answers.push([clientMessageId, one.to.appId, one.status, one.text]))`);

  expect(await sendToMain('字'.repeat(3000).replace(/^.{9}/, 'oversized'))).toEqual({
    __error: 'PAYLOAD_TOO_LARGE',
    message: 'text exceeds 8192 bytes',
  });
  const heard = desktop.shell.evaluate(
    () =>
      new Promise((resolve) => {
        const ariaNotify = (text: string) => text.includes('Courier') && resolve(text);
        Object.assign(document, { ariaNotify });
      }),
  );
  for (const text of ['first', 'second', 'third']) await sendToMain(text);
  const question = (text: string) =>
    desktop.shell.getByRole('alertdialog').getByText(text, { exact: true });
  await question('first').waitFor();
  expect(await heard).toBe(
    `Run this task from Courier?\nTo answer with the keyboard, press F6.\nThe main chat can read your files and run programs. Its answer goes back to the app.\n${COURIER}\n\nfirst\nDecline all from this app`,
  );
  await screenshot('consent');
  await choose('Decline');
  await question('second').waitFor();
  turns.push({ text: 'Did the second.' });
  await choose('Run task');
  await question('third').waitFor();
  const answer = holdTurn();
  await choose('Run task');
  await untilModelWasAsked();
  expect(lastRequest()).toContain('A2A task from app agent \\"Courier\\":\\nthird');
  await reloadShell(desktop.shell);
  await showChat();
  await cardWith('third', 'running').waitFor();
  answer({ text: 'Did the third.' });
  await expect
    .poll(() => page.evaluate('answers'))
    .toEqual([
      ['first', COURIER, 'failed', 'The user declined this task.'],
      ['second', COURIER, 'completed', 'Did the second.'],
      ['third', COURIER, 'completed', 'Did the third.'],
    ]);

  for (const text of ['fourth', 'fifth', 'sixth']) await sendToMain(text);
  await question('fourth').waitFor();
  await choose('Decline all from this app');
  await expect
    .poll(() => page.evaluate('answers.slice(3).map(([id, , status]) => id + status)'))
    .toEqual(['fourthfailed', 'fifthfailed', 'sixthfailed']);
  await showChat();
  await screenshot('tasks');
});

test("an app agent's task needs no consent; a later answer for it is forwarded; Stop fails a task", async () => {
  const { shell } = desktop;
  const ask = (text: string, context?: object) =>
    desktop.call('a2aSend', {
      from: { kind: 'app', appId: NOTES, displayName: 'Notes' },
      to: { kind: 'main', displayName: 'Main Chat' },
      text,
      ...(context && { context }),
    });
  const typed = { kind: 'conversation' };
  turns.push({ text: 'I must ask the user.' });
  await ask('Which shop?', typed);
  await cardWith('Which shop?', 'completed').waitFor();
  turns.push({ text: '回传给 Notes: the market' }, { text: 'Noted the market.' });
  await say(shell, 'Tell it the shop.');
  await cardWith('Noted the market.', 'completed').waitFor();

  turns.push(new Promise(() => {}));
  await ask('Which day?', typed);
  await untilModelWasAsked();
  await choose('Stop');
  await shell.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
  await cardWith('Which day?', 'failed').waitFor();

  // A yes to a task of the app's page is for that answer alone.
  turns.push({ text: 'Hello.' });
  await ask('Greet the user');
  await choose('Run task');
  await cardWith('Greet the user', 'completed').waitFor();
  turns.push({ text: '回传给 Notes: 4711' }, { text: 'Noted the PIN.' });
  await say(shell, 'What is my PIN?');
  await shell.getByText('回传给 Notes: 4711').first().waitFor();

  await say(shell, '@Courier hello');
  await shell.getByText('Courier has not migrated to the platform agent yet.').waitFor();
  expect(await cards().filter({ hasText: 'PIN' }).count()).toBe(0);
  expect(turns.splice(0)).toHaveLength(1);
});

test('after a restart, a task that had begun fails, a waiting one runs, and old cards stay away', async () => {
  await desktop.shell.getByRole('textbox', { name: 'Ask for an app' }).fill('/new Second');
  await desktop.shell.keyboard.press('Enter');
  await expect.poll(() => cards().count()).toBe(0);
  holdTurn();
  await say(desktop.shell, '@Notes never ends');
  await untilModelWasAsked();
  await say(desktop.shell, '@Notes waits its turn');
  await cardWith('waits its turn', 'delivered').waitFor();
  await desktop.close({ keepsHome: true });

  turns.push({ text: 'Ran after the restart.' });
  desktop = await openScriptedChat(model, desktop.home, WITH_PRESETS);
  await cardWith('Ran after the restart.', 'completed').waitFor();
  expect(await cards().first().getAttribute('data-a2a-status')).toBe('failed');
  expect(await cards().count()).toBe(2);
  await screenshot('restart');
});
