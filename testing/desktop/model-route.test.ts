import type { Locator, Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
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

/** Goes on by the Tab key until the element has the focus. */
async function tabTo(element: Locator): Promise<void> {
  const isThere = () => element.evaluate((one) => one === document.activeElement);
  for (let steps = 0; steps < 40; steps++) {
    if (await isThere()) return;
    await element.page().keyboard.press('Tab');
  }
  throw new Error(`The Tab key does not reach ${element}`);
}

/** From the window's own frame into the page. */
const enterPage = ({ frame }: OpenDesktop) => frame.keyboard.press('Tab');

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

test('a route in each protocol is set up by keyboard, works after a restart, and tells no key', async () => {
  desktop = await openDesktop();
  for (const protocol of protocols) {
    const { url } = await startProvider(protocol);
    await enterPage(desktop);
    const entrance =
      protocol === 'anthropic' ? ['Set up'] : [/^Switch the model/, 'Model settings'];
    for (const name of entrance) {
      await tabTo(desktop.shell.getByRole('button', { name }));
      await desktop.shell.keyboard.press('Enter');
    }
    await setUpRoute(desktop.shell, protocol, url);
    const current = { name: `Switch the model: ${protocol}-model` };
    await desktop.shell.getByRole('button', current).waitFor();

    await desktop.close({ keepsHome: true });
    const told = desktop.output() + desktop.log('boot.log');
    desktop = await openDesktop({ home: desktop.home });
    await desktop.shell.getByRole('button', current).waitFor();
    expect(await desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'ready' });
    await ask(desktop.shell, 'Who are you?');
    await desktop.shell.getByText(`This is ${protocol}.`).waitFor();
    const stored = await desktop.shell.evaluate(() => JSON.stringify(localStorage));
    expect(stored + told).not.toContain(keyOf(protocol));
  }
}, 120_000);
