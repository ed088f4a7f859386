import { execFileSync } from 'node:child_process';
import type { Locator, Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { findFilesWith } from '../find-files-with.ts';
import { type ModelProtocol, type ModelServer, startModelServer } from '../model-server.ts';

const protocols: ModelProtocol[] = ['anthropic', 'openai-chat', 'openai-responses'];
const servers: ModelServer[] = [];
let desktop: OpenDesktop;
afterAll(async () => {
  await desktop?.close();
  for (const server of servers) await server.close();
});

const keyOf = (protocol: ModelProtocol) => `key-for-${protocol}`;

/** Speaks one protocol only, and names it in its answers. */
async function startProvider(protocol: ModelProtocol): Promise<ModelServer> {
  const server = await startModelServer({
    turns: (request) =>
      request.protocol === protocol ? { text: `This is ${protocol}.` } : { status: 404 },
    models: [`${protocol}-model`],
    apiKey: keyOf(protocol),
  });
  servers.push(server);
  return server;
}

/** Presses Tab until the element has the focus. */
async function tabTo(element: Locator): Promise<void> {
  const isThere = () => element.evaluate((one) => one === document.activeElement);
  for (let steps = 0; steps < 40; steps++) {
    if (await isThere()) return;
    await element.page().keyboard.press('Tab');
  }
  throw new Error(`The Tab key does not reach ${element}`);
}

/** Moves the focus from the window frame into the page, which may also get it by itself. */
async function enterPage({ frame }: OpenDesktop): Promise<void> {
  const isInPage = () => frame.evaluate('document.activeElement.matches("controlledframe")');
  const enter = async () => {
    if (!(await isInPage())) await frame.keyboard.press('Tab');
    return isInPage();
  };
  await expect.poll(enter).toBe(true);
}

async function setUpRoute(page: Page, protocol: ModelProtocol, address: string): Promise<void> {
  const { keyboard } = page;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const tab = page.getByRole('tab', { selected: true });
  await tabTo(tab);
  if ((await tab.innerText()) !== 'API Connection') await keyboard.press('ArrowRight');
  await keyboard.press('Enter');
  await tabTo(page.getByLabel('Base URL'));
  await keyboard.press('ControlOrMeta+A');
  await keyboard.type(address);
  await tabTo(page.getByLabel('API Key'));
  await keyboard.type(keyOf(protocol));
  const model = page.getByRole('combobox', { name: /^Model/ });
  await model.waitFor();
  await tabTo(model);
  await keyboard.press('Enter');
  await keyboard.type(protocol);
  await keyboard.press('Enter');
  await tabTo(button('Save & Start'));
  await keyboard.press('Enter');
}

async function ask(page: Page, text: string): Promise<void> {
  const input = page.getByRole('textbox', { name: 'Ask for an app' });
  // Without the click the embedded page gets no keys.
  await input.click();
  await input.fill(text);
  await page.keyboard.press('Enter');
}

/** Everything that the desktop has left on the disk. */
test('a route in each protocol is set up by keyboard, works after a restart, and leaks no key', async () => {
  desktop = await openDesktop();
  for (const protocol of protocols) {
    const { url } = await startProvider(protocol);
    await enterPage(desktop);
    const entrance =
      protocol === 'anthropic' ? [/^Setup required/] : [/^Switch the model/, 'Model settings'];
    for (const name of entrance) {
      await tabTo(desktop.shell.getByRole('button', { name }));
      await desktop.shell.keyboard.press('Enter');
    }
    await setUpRoute(desktop.shell, protocol, url);
    const current = { name: `Switch the model: ${protocol}-model` };
    await desktop.shell.getByRole('button', current).waitFor();

    await desktop.close({ keepsHome: true });
    expect(desktop.output()).not.toContain(keyOf(protocol));
    desktop = await openDesktop({ home: desktop.home });
    await desktop.shell.getByRole('button', current).waitFor();
    await expect.poll(() => desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'ready' });
    await ask(desktop.shell, 'Who are you?');
    await desktop.shell.getByText(`This is ${protocol}.`).waitFor();
    const seen = await desktop.shell.evaluate(
      () => JSON.stringify(localStorage) + document.documentElement.outerHTML,
    );
    const processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' });
    expect(seen + processes).not.toContain(keyOf(protocol));
  }
  await desktop.close({ keepsHome: true });
  expect(findFilesWith(protocols.map(keyOf), desktop.home)).toEqual([]);
});

/** Simulates a damaged file. */
async function loseSavedKey(model: string): Promise<void> {
  const answer = await desktop.call('safeDecryptLoad', 'kivoagent', 'saved-configs');
  const entries: { id: string; model: string }[] = JSON.parse((answer as { value: string }).value);
  const id = entries.find((entry) => entry.model === model)?.id;
  await desktop.call('safeEncryptStore', 'kivoagent', `api-key-preset-${id}`, '');
}

test('a refused switch leaves the old model answering, and a deleted one is gone with its key', async () => {
  desktop = await openDesktop({ home: desktop.home });
  const { shell } = desktop;
  const button = (name: string | RegExp) => shell.getByRole('button', { name });
  await loseSavedKey('anthropic-model');
  await button('Switch the model: openai-responses-model').click();
  await button(/· anthropic-model/).click();
  await shell.getByText('The switch failed, so the model stays as it was.').waitFor();
  await shell.keyboard.press('Escape');
  await ask(shell, 'Still there?');
  await shell.getByText('This is openai-responses.').nth(1).waitFor();

  await button('Switch the model: openai-responses-model').click();
  await button(/· openai-chat-model/).waitFor();
  // The lock holds the switch until the user has gone on to the dialog, which must stay open.
  await shell.evaluate(() => {
    const hold = () => new Promise((release) => Object.assign(window, { release }));
    void navigator.locks.request('kivoagent-live-route', hold);
  });
  await button(/· openai-chat-model/).click();
  await button(/^Connect a model/).click();
  const key = shell.getByLabel('API Key').last();
  await key.fill('typed during the switch');
  await shell.evaluate('release()');
  await shell.locator('[data-model-trigger]', { hasText: 'openai-chat' }).waitFor();
  await expect.poll(() => desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'ready' });
  await key.press('End');
  expect(await key.inputValue()).toBe('typed during the switch');
  await button('Cancel').click();
  await button('Switch the model: openai-chat-model').click();
  await button('Model settings').click();
  await button(/^Delete .*openai-chat-model/).click();
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await button(/^Delete .*openai-chat-model/).waitFor({ state: 'detached' });
  expect(await desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'no-engine' });
  await button('KivoAgent Chat').first().click();
  await button('Switch the model: Not configured').waitFor();
  await desktop.close({ keepsHome: true });
  desktop = await openDesktop({ home: desktop.home });
  await desktop.shell.getByRole('button', { name: /^Setup required/ }).waitFor();
});

test('a local server takes any text as its key, and one click saves a model that was just typed', async () => {
  const server = await startModelServer({ turns: () => ({ text: 'This is local.' }), models: [] });
  servers.push(server);
  const { shell } = desktop;
  await shell.getByRole('button', { name: /^Setup required/ }).click();
  await shell.getByRole('tab', { name: 'API Connection' }).click();
  const texts = { 'Base URL': new URL(server.url).host, 'API Key': 'x', Model: 'llama' };
  for (const [label, text] of Object.entries(texts)) {
    await shell.getByLabel(label, { exact: true }).click();
    await shell.keyboard.type(text);
  }
  await shell.getByRole('button', { name: 'Save & Start' }).click();
  await shell.getByRole('button', { name: 'Switch the model: llama' }).waitFor();
  await ask(shell, 'Who are you?');
  await shell.getByText('This is local.').waitFor();
});

test('the screens have no accessibility violations, in both themes and languages', async () => {
  const { shell } = desktop;
  const button = (name: RegExp) => shell.getByRole('main').getByRole('button', { name });
  for (const theme of [/Light|浅色/, /Dark|深色/]) {
    for (const language of ['中文', 'English']) {
      await shell.getByRole('button', { name: /^(Settings|设置)$/ }).click();
      await shell.getByRole('button', { name: theme }).click();
      await shell.getByRole('button', { name: language }).click();
      await button(/^(Model settings|模型设置)/).click();
      for (const tab of await shell.getByRole('tab').all()) {
        await tab.click();
        expect(await findAccessibilityViolations(shell), `${theme} ${language}`).toEqual([]);
      }
    }
  }
});
