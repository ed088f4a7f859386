import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import {
  BROWSER_APP_ID,
  findBrowser,
  type OpenBrowser,
  openBrowser,
  WITH_PRESETS,
} from '../browser-app.ts';
import { type BrowserSite, startBrowserSite } from '../browser-site.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { answerMessageBox } from '../message-box.ts';

const env = { ...WITH_PRESETS, KIVO_BROWSER_DIAGNOSTICS: '1', XDG_DOWNLOAD_DIR: '' };

let site: BrowserSite;
let desktop: OpenDesktop;
let browser: OpenBrowser;
let home: Page;

beforeAll(async () => {
  site = await startBrowserSite();
  desktop = await openDesktop({ env });
  browser = await openBrowser(desktop);
});

afterAll(async () => {
  await desktop?.close();
  site?.close();
});

const button = (name: string) => browser.chrome.getByRole('button', { name, exact: true });
const address = () => browser.chrome.locator('#address').inputValue();
const expectTitles = (...titles: string[]) => expect.poll(browser.titles).toEqual(titles);
/** The views above the desktop's own page that the user sees. */
const countShownViews = async () =>
  (await desktop.frame.locator('.view[data-state=shown]').count()) - 1;

async function openTab(url: string): Promise<Page> {
  const count = (await browser.titles()).length;
  await browser.chrome.locator('[data-command=new-tab]').click();
  await expect.poll(browser.titles).toHaveLength(count + 1);
  return browser.visit(url);
}

const closeLastTab = () => button('Close tab').last().click();

test('the user browses in tabs, with history and shortcuts', async () => {
  await browser.chrome.getByText('Where to?').waitFor();
  await browser.enter(site.url.replace('http://', ''));
  home = await browser.pageAt(`${site.url}/`);
  await expectTitles('Test site');
  expect(await button('Back').isDisabled()).toBe(true);
  await home.getByRole('link', { name: 'dialogs' }).click();
  await expectTitles('Dialogs');
  await button('Back').click();
  await expectTitles('Test site');
  await button('Forward').click();
  await expectTitles('Dialogs');
  await home.keyboard.press('Alt+ArrowLeft');
  await expectTitles('Test site');

  await home.getByRole('link', { name: 'form in a new tab' }).click();
  await expectTitles('Test site', 'Form');
  const form = await browser.pageAt(`${site.url}/form`);
  await form.getByLabel('Nickname').click();
  await form.keyboard.type('Ada');
  expect(await form.locator('#nickname-state').textContent()).toBe('Ada');
  expect(await countShownViews()).toBe(2);
  expect(await findAccessibilityViolations(browser.chrome)).toEqual([]);
  // The same keys in the menu close the window. The page is gone before they are released.
  await form.keyboard.press('Control+w').catch(() => {});
  await expectTitles('Test site');
});

test('a page that warns of leaving it is kept until the user agrees', async () => {
  await openTab(`${site.url}/account`);
  const form = await browser.visit(`${site.url}/form`);
  form.on('dialog', () => {});
  const warn = "onbeforeunload = () => document.querySelector('#message').value || undefined";
  await form.evaluate(warn);
  await form.locator('#message').click();
  await form.keyboard.type('Half a letter');
  const leave = [
    () => button('Back').click(),
    () => browser.enter(`${site.url}/dialogs`),
    () => closeLastTab(),
  ];
  for (const act of leave) {
    await act();
    await answerMessageBox(desktop, 'Stay');
    await expect.poll(address).toBe(`${site.url}/form`);
    expect(await form.locator('#message').inputValue()).toBe('Half a letter');
  }
  await closeLastTab();
  await answerMessageBox(desktop, 'Leave');
  await expectTitles('Test site');
});

test('what opens a new tab reaches the site once, with the data of a form', async () => {
  site.requests.length = 0;
  await home.getByRole('button', { name: 'Send in a new tab' }).click();
  await expectTitles('Test site', 'Thanks');
  expect(site.submissions).toEqual([{ name: 'Ada' }]);
  await home.evaluate("void open('/account')");
  await expectTitles('Test site', 'Thanks', 'Account');
  const tab = await browser.pageAt(`${site.url}/account`);
  expect(await tab.evaluate('opener')).toBe(null);
  const pages = site.requests.filter((request) => !request.endsWith('/favicon.ico'));
  expect(pages).toEqual(['POST /submit', 'GET /account']);
  await home.evaluate("const later = open(''); setTimeout(() => { later.location = '/dialogs'; })");
  await expectTitles('Test site', 'Thanks', 'Account', 'Dialogs');
  for (let count = 0; count < 3; count++) await closeLastTab();
  await expectTitles('Test site');
});

test('the address bar tells addresses from searches', async () => {
  const cases = [
    ['example.com/a?b=1', 'https://example.com/a?b=1'],
    ['localhost:3000', 'http://localhost:3000'],
    ['version 2.0', expect.stringMatching(/\?q=version%202.0$/)],
    ['https://a.example/?key=%5BREDACTED%5D&page=2', 'https://a.example/?page=2'],
    ['file:///etc/hosts', undefined],
  ];
  const typed = JSON.stringify(cases.map(([text]) => text));
  const urls = browser.chrome.evaluate(
    `import('./code/address.js').then(({ toUrl }) => ${typed}.map(toUrl))`,
  );
  expect(await urls).toEqual(cases.map(([, url]) => url));
});

test('failing, refused and endless pages are explained or stopped', async () => {
  await openTab(`${site.url}/status/429?token=abc`);
  await browser.chrome.getByText('This site is limiting requests').waitFor();
  await expect.poll(address).toBe(`${site.url}/status/429?token=%5BREDACTED%5D`);

  await browser.enter(`${site.url}/broken`);
  await browser.chrome.getByText('ERR_EMPTY_RESPONSE').waitFor();
  await expect.poll(countShownViews).toBe(1);
  await browser.visit(`${site.url}/endless`);
  await expect.poll(countShownViews).toBe(2);
  await button('Stop').click();
  await browser.chrome.locator('#reload').waitFor();
  expect(await browser.chrome.locator('#problem, #notice').filter({ visible: true }).count()).toBe(
    0,
  );
  await closeLastTab();
  await expectTitles('Test site');
});

test('a site gets no permission, no bridge and no files of apps', async () => {
  const appUrl = browser.chrome.url();
  const read = (url: string) =>
    fetch(url, { credentials: 'include', mode: 'no-cors' }).then(
      () => {},
      () => {},
    );
  const refusal = home.waitForResponse(appUrl);
  await home.evaluate(read, appUrl);
  expect((await refusal).status()).toBe(403);
  expect(await home.evaluate('typeof kivostrell')).toBe('undefined');
  const locate =
    'new Promise((end) => navigator.geolocation.getCurrentPosition(end, (e) => end(e.code)))';
  expect(await home.evaluate(locate)).toBe(1);
  await expect.poll(desktop.output).toContain('[partition-permissions] denied "geolocation"');

  for (const url of [appUrl, 'file:///etc/hosts', 'data:text/html,x']) {
    await browser.chrome.evaluate(`kivostrell.browser.listTabs().then(([{ tabHandle }]) =>
      kivostrell.browser.navigate(tabHandle, ${JSON.stringify(url)}))`);
    await home.evaluate((target) => void open(target), url);
  }
  const diagnosed = await browser.chrome.evaluate('kivostrell.browser.environmentDiagnostics()');
  expect(await browser.titles()).toEqual(['Test site']);
  expect(diagnosed).toMatchObject({
    diagnostics: {
      url: `${site.url}/`,
      consistency: {
        sessionAndNavigatorUserAgentMatch: true,
        acceptLanguageMatchesNavigator: true,
        requestAcceptLanguageMatchesProfile: true,
      },
    },
  });
});

test('downloads never replace each other, and a broken one leaves no file', async () => {
  const folder = join(desktop.home, 'Downloads');
  const statuses = () => browser.chrome.locator('.download small').allTextContents();
  await browser.enter(`${site.url}/download/notes.txt?ms=600000`);
  await button('Cancel').waitFor();
  await home.getByRole('link', { name: 'Download in a new tab' }).click();
  await button('Show in folder').click();
  await button('Cancel').click();
  await browser.enter(`${site.url}/download/half.txt?broken&ms=100`);
  await expect.poll(statuses).toEqual(['Download failed', 'Saved to Downloads', 'Cancelled']);

  expect(readdirSync(folder)).toEqual(['notes (1).txt']);
  expect(readFileSync(join(folder, 'notes (1).txt'), 'utf8')).toBe('contents of notes.txt');
  expect(JSON.stringify(await desktop.asked())).toContain('notes (1).txt');
  await expectTitles('Test site');
  await expect.poll(address).toBe(`${site.url}/`);
});

test('without a click, a page saves one file and opens no tab until the user allows it', async () => {
  const folder = join(desktop.home, 'Downloads');
  const saved = () => readdirSync(folder).filter((name) => name.startsWith('greedy')).length;
  const greedy = await openTab(`${site.url}/greedy`);
  await browser.chrome.getByText('wants to save more files').waitFor();
  expect([saved(), await browser.titles()]).toEqual([1, ['Test site', 'Greedy']]);
  await button('Don’t allow').click();
  await browser.chrome.getByText('wants to open a tab').waitFor();
  expect(saved()).toBe(1);
  await greedy.evaluate('open = () => {}');
  await button('Allow').click();
  await expectTitles('Test site', 'Greedy', 'Account');
  await closeLastTab();
  await expectTitles('Test site', 'Greedy');
  await closeLastTab();
  await expectTitles('Test site');
});

test('a hung or crashed tab costs only that tab, also among tabs of one site', async () => {
  const tab = await openTab(`${site.url}/dialogs`);
  await tab.evaluate('setTimeout(() => { for (;;); })');
  await browser.chrome.getByText('This page is not responding').waitFor();
  expect(await home.evaluate('window.note = "kept"')).toBe('kept');
  await browser.chrome.locator('#problem button').click();
  await expect.poll(countShownViews).toBe(2);
  await expectTitles('Test site', 'Dialogs');

  const other = await openTab(`${site.url}/frame`);
  const session = await other.context().newCDPSession(other);
  session.send('Page.crash').catch(() => {});
  await browser.chrome.getByText('This tab has crashed').waitFor();
  expect(await home.evaluate('note')).toBe('kept');
  await closeLastTab();
  await expectTitles('Test site', 'Dialogs');
  await closeLastTab();
  await expectTitles('Test site');
});

test('a popup signs the user in through its opener, and closes with its button', async () => {
  await browser.visit(`${site.url}/login`);
  const caption = desktop.frame.locator('.caption');
  await home.getByRole('button', { name: 'Continue with Provider' }).click();
  await expect.poll(() => caption.locator('span').textContent()).toBe(site.otherUrl);
  const first = await browser.pageAt(`${site.otherUrl}/oauth/authorize?token=abc`);
  await caption.getByRole('button').click();
  await expect.poll(() => first.isClosed()).toBe(true);

  await home.getByRole('button', { name: 'Continue with Provider' }).click();
  const popup = await browser.pageAt(`${site.otherUrl}/oauth/authorize?token=abc`);
  await popup.waitForLoadState();
  await popup.evaluate(
    'account.value = "ada"; setTimeout(() => document.querySelector("button").click())',
  );
  await home.getByText('Signed in as ada').waitFor();
  await expect.poll(countShownViews).toBe(2);
});

test('tabs follow the app: under popovers, out of sight and into the App Window', async () => {
  const clipPaths = () =>
    desktop.frame.locator('.view[data-state=shown][style*=clip-path]').count();
  const holes = [{ x: 400, y: 300, width: 100, height: 100 }];
  await desktop.call('appViewSetOverlays', { hasModal: false, holes });
  await expect.poll(clipPaths).toBe(2);
  await desktop.call('appViewSetOverlays', { hasModal: false, holes: [] });

  await desktop.shell.getByRole('button', { name: 'Settings' }).click();
  await expect.poll(countShownViews).toBe(0);
  await desktop.shell.getByRole('button', { name: 'Light' }).click();
  await browser.chrome.locator('html.light').waitFor({ state: 'attached' });
  await openBrowser(desktop);
  await expect.poll(countShownViews).toBe(2);

  await desktop.call('appViewOpenInNewWindow', BROWSER_APP_ID);
  await expect.poll(() => browser.chrome.isClosed() && home.isClosed()).toBe(true);
  browser = await findBrowser(desktop);
  await expectTitles('Account');
  await (await browser.pageAt(`${site.url}/account`)).getByText('Signed in as ada').waitFor();
});

test('the user is still signed in after a restart', async () => {
  await desktop.close({ keepsHome: true });
  desktop = await openDesktop({ home: desktop.home, env });
  browser = await openBrowser(desktop);
  const page = await browser.visit(`${site.url}/account`);
  await page.getByText('Signed in as ada').waitFor();
});

test('a browser has no tabs after a reload if the user has switched them off', async () => {
  const { call } = desktop;
  await call('appPermissionsSet', BROWSER_APP_ID, 'host.embedded_webview', false);
  expect(await call('appViewReload', BROWSER_APP_ID)).toEqual({ ok: true });
  expect(await browser.chrome.evaluate('kivostrell.browser.listTabs()')).toBeNull();
  expect(await browser.chrome.evaluate('kivostrell.browser.newTab()')).toBeNull();
});
