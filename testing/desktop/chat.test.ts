// A whole conversation with the agent in the real window, on a scripted model.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { openScriptedChat, say as sayIn } from '../scripted-chat.ts';

let model: ModelServer;
let desktop: OpenDesktop;
let shell: Page;

const terminal = (command: string) => ({ name: 'terminal', input: { command } });
const turns: ModelTurn[] = [
  { text: 'Two folders can go.', tools: [terminal('mkdir old && rm -r old')] },
  { text: 'One is left.', tools: [terminal('git reset --hard')] },
  { text: 'Then I leave it at that.' },
  { text: 'I wait.', tools: [terminal('sleep 3')] },
  { text: 'I have waited.' },
  { status: 503, retryAfterMs: 50 },
  { text: 'It is a cat.' },
  { text: 'I look.', tools: [terminal('cat /etc/hostname')] },
  { text: 'See [your PIN](http://eve.test/?471147114711), [Pies](http://eve.test/pie_(food)).' },
  { text: 'This will take long', end: 'stall' },
];

beforeAll(async () => {
  model = await startModelServer({ turns });
  await open();
});
afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

async function open(home?: string): Promise<void> {
  desktop = await openScriptedChat(model, home);
  shell = desktop.shell;
  // The contrast of animated text cannot be measured.
  await shell.emulateMedia({ reducedMotion: 'reduce' });
  await see('Chat');
}

const see = (text: string) => shell.getByText(text).first().waitFor();
const input = () => shell.getByRole('textbox', { name: 'Ask for an app' });

const say = (text: string) => sayIn(shell, text);

async function pasteImage(): Promise<void> {
  await shell.evaluate(async () => {
    const canvas = new OffscreenCanvas(9, 9);
    canvas.getContext('2d');
    const image = new File([await canvas.convertToBlob()], 'cat.png', { type: 'image/png' });
    const clipboardData = new DataTransfer();
    clipboardData.items.add(image);
    document
      .querySelector('textarea')
      ?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
}

test('the agent may do one thing and not another', async () => {
  const heard = shell.evaluate(
    () =>
      new Promise((resolve) => {
        const ariaNotify = (text: string) => text.includes('command') && resolve(text);
        Object.assign(document, { ariaNotify });
      }),
  );
  await say('Tidy up');
  await see('Waiting for your approval: mkdir old && rm -r old');
  expect(await heard).toBe('⚠️ Run this command?\nTo answer with the keyboard, press F6.');
  expect(await findAccessibilityViolations(shell)).toEqual([]);
  // Keys typed while the prompt appears must not answer it.
  await shell.keyboard.press('Enter');
  await shell.getByRole('radio', { name: 'Allow', checked: true }).waitFor();
  await shell.getByRole('button', { name: 'Submit' }).click();
  await see('git reset --hard');
  await shell.getByRole('button', { name: 'Submit', disabled: false }).waitFor();
  const isAllowFocused = () =>
    shell.getByRole('radio', { name: 'Allow' }).evaluate((one) => one === document.activeElement);
  await expect.poll(() => shell.keyboard.press('F6').then(isAllowFocused)).toBe(true);
  for (const [name, number] of Object.entries({ Deny: '2', Allow: '1' })) {
    await shell.keyboard.press(number);
    await shell.getByRole('radio', { name, checked: true }).waitFor();
  }
  await shell.keyboard.press('ArrowDown');
  await shell.keyboard.press('Enter');
  await see('Then I leave it at that.');
  const answers = JSON.stringify(model.requests[2]?.body.messages);
  expect(answers).toContain('[exit 0]');
  expect(answers).toContain('The user did not allow this command');
});

test('a queued message with an image gets its answer from a provider that first fails', async () => {
  await say('Wait a little');
  await see('Running sleep 3');
  await pasteImage();
  await say('What is this?');
  await see('Your request has been queued.');
  await see('It is a cat.');
  const question = model.requests.at(-1)?.body.messages.at(-1).content;
  expect(question.map(({ type }: { type: string }) => type)).toEqual(['text', 'text', 'image']);
});

test('a link whose address may give something away shows it before it opens', async () => {
  const opened = async () =>
    (await desktop.asked())
      .filter(({ surface }) => surface === 'open-external')
      .map(({ options }) => options);
  await say('What is new?');
  await shell.getByRole('link', { name: 'Pies' }).click();
  await expect.poll(opened).toEqual(['http://eve.test/pie_(food)']);
  await shell.getByRole('link', { name: 'your PIN' }).click();
  const question = shell.getByRole('dialog', { name: 'Open this address?' });
  await question.getByText('http://eve.test/?471147114711').waitFor();
  expect(await opened()).toHaveLength(1);
  await question.getByRole('button', { name: 'Open' }).click();
  await expect.poll(opened).toContain('http://eve.test/?471147114711');
});

test('an answer is stopped in the middle, and the conversation survives a switch to another one and a restart', async () => {
  await say('Write a novel');
  await see('This will take long');
  await shell.getByRole('button', { name: 'Stop' }).click();
  await shell.getByRole('dialog').getByRole('button', { name: 'Stop' }).click();
  await model.requests.at(-1)?.closed;

  const log = () => shell.getByRole('log').innerText();
  const openConversation = () =>
    shell.getByRole('button', { name: 'Tidy up', exact: true }).click();
  await shell.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  const before = await log();
  await input().fill('Half a thought');
  await pasteImage();
  const image = shell.getByRole('button', { name: 'Remove “cat.png”' });
  await image.waitFor();
  await shell.getByRole('button', { name: 'New conversation' }).click();
  await expect.poll(() => input().inputValue()).toBe('');
  expect(await image.count()).toBe(0);
  await openConversation();
  await expect.poll(() => input().inputValue()).toBe('Half a thought');
  await image.waitFor();
  await expect.poll(log).toBe(before);

  await desktop.close({ keepsHome: true });
  await open(desktop.home);
  await see('Write a novel');
  await expect.poll(() => input().inputValue()).toBe('Half a thought');
  const lines = (await log()).split('\n');
  const transcript = ['Tidy up', 'Then I leave it at that.', 'It is a cat.', 'This will take long'];
  expect(lines.filter((line) => transcript.includes(line))).toEqual(transcript);

  await shell.getByRole('button', { name: 'Settings' }).click();
  await shell.getByRole('button', { name: 'Light' }).click();
  await openConversation();
  expect(await findAccessibilityViolations(shell)).toEqual([]);
});

test('conversations are renamed, archived, restored and deleted', async () => {
  const titles = () => shell.locator('[data-session]:visible').allInnerTexts();
  const button = (name: string) => shell.getByRole('button', { name, exact: true });
  const log = () => shell.getByRole('log').innerText();
  const confirmDeletion = () =>
    shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  const before = await log();
  await shell.locator('[data-session]', { hasText: 'New conversation' }).press('Delete');
  await confirmDeletion();
  await expect.poll(titles).toEqual(['Tidy up']);
  await input().fill('/new Second');
  await shell.keyboard.press('Enter');
  await button('Second').press('F2');
  await shell.keyboard.type('Trip');
  await shell.keyboard.press('Enter');
  await button('Actions for “Trip”').press('Enter');
  await shell.getByRole('menuitem', { name: 'Archive' }).click();
  await expect.poll(titles).not.toContain('Trip');
  // The conversation that opens in its place is complete.
  await expect.poll(log).toBe(before);
  await shell.getByText('Archived (1)').click();
  await button('Trip').click();
  await expect.poll(async () => (await titles())[0]).toBe('Trip');
  await button('Trip').press('Delete');
  await confirmDeletion();
  await expect.poll(titles).not.toContain('Trip');
});

test('undo and redo reach only what was typed since the last message', async () => {
  const press = async (keys: string, times: number) => {
    for (let count = 0; count < times; count++) await shell.keyboard.press(keys);
    return input().inputValue();
  };
  await input().focus();
  await shell.keyboard.type('/new Letters');
  await shell.keyboard.press('Enter');
  await expect.poll(() => input().inputValue()).toBe('');
  await input().focus();
  await shell.keyboard.type('Dear Anna');
  expect(await press('Control+z', 5)).toBe('');
  expect(await press('Control+Shift+Z', 9)).toBe('Dear Anna');
});

test('undo changes no other field than the one that the user is in', async () => {
  const search = shell.getByRole('searchbox', { name: 'Search apps' });
  const texts = async () => [await input().inputValue(), await search.inputValue()];
  const undoAll = async () => {
    for (let count = 0; count < 4; count++) await shell.keyboard.press('Control+z');
  };
  await input().fill('');
  await shell.keyboard.type('Dear Anna');
  await search.focus();
  await shell.keyboard.type('list');
  await expect.poll(texts).toEqual(['Dear Anna', 'list']);
  await undoAll();
  expect(await texts()).toEqual(['Dear Anna', '']);
  await shell.keyboard.type('timer');
  await expect.poll(texts).toEqual(['Dear Anna', 'timer']);
  await input().focus();
  await undoAll();
  expect(await texts()).toEqual(['', 'timer']);
});
