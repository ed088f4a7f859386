// A second, ordinary browser visits what the desktop shares through the real relay.
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { type RunningRelay, startRelay } from '@kivostrell/share-relay/relay';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ShareRegistration, ShareRegistrationOptions } from '../../contracts/ipc/share.ts';
import { validateApp } from '../../contracts/review/check-app.ts';
import { followUpdates } from '../../main/share/page/page-updates.ts';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { WAIT_TIMEOUT_MS } from '../timeouts.ts';

const timerId = 'app.local.focus-timer';
const familyList = fileURLToPath(new URL('../sample-apps/family-list/', import.meta.url));
const secret = 'the secret of the test relay';

let relay: RunningRelay;
let desktop: OpenDesktop;
let browser: Browser;

beforeAll(async () => {
  relay = await startRelay({ secret });
  const env = { KIVOSTRELL_PRESETS_DIR: '', KIVOSTRELL_SHARE_TUNNEL_URL: relay.tunnelUrl };
  desktop = await openDesktop({ env });
  browser = await chromium.launch({ executablePath: findBrowser() });
  await desktop.shell.locator(`[data-app="${timerId}"]`).waitFor();
});
afterAll(() => Promise.all([browser?.close(), desktop?.close(), relay?.close()]));

const callShare = <Reply>(member: string, ...args: unknown[]) =>
  desktop.shell.evaluate<Reply>(`desktopAPI.share.${member}(...${JSON.stringify(args)})`);
const share = (appId: string, options: ShareRegistrationOptions = {}) =>
  callShare<ShareRegistration>('registerApp', appId, null, options);

async function newVisitor(): Promise<Page> {
  const page = await browser.newPage({ locale: 'en-US' });
  page.setDefaultTimeout(WAIT_TIMEOUT_MS);
  return page;
}

async function setMinutes(page: Page, minutes: string): Promise<void> {
  await page.getByRole('button', { name: 'Start' }).waitFor();
  await page.locator('#minutes').fill(minutes);
  await page.locator('#minutes').press('Enter');
}

test('a visitor uses the timer, finds their data again, and is cut off by Stop', async () => {
  const { link, shortcode } = await share(timerId);
  const page = await newVisitor();
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  await page.goto(link.wan);
  await setMinutes(page, '7');
  await expect
    .poll(() => callShare('getRecentAudit', shortcode, 1))
    .toMatchObject([{ method: 'storage.set', key: 'timer', status: 'ok' }]);
  // The notice covers nothing of the app.
  const edges =
    "[document.getElementById('__kivostrell-share-banner').getBoundingClientRect().bottom, document.body.getBoundingClientRect().top]";
  const [barEnd = 0, appStart = 0] = await page.evaluate<number[]>(edges);
  expect(barEnd).toBeGreaterThan(0);
  expect(appStart).toBeGreaterThanOrEqual(barEnd);
  await page.getByRole('button', { name: 'Dismiss' }).click();
  await page.reload();
  await page.getByText('07:00').waitFor();
  expect(await page.getByText('Report this share').count()).toBe(0);

  const other = await newVisitor();
  await other.goto(String(link.lan));
  await other.getByRole('button', { name: 'Start' }).waitFor();
  expect(await other.getByRole('timer').textContent()).toBe('25:00');
  await other.close();

  // The open page finds its way back by itself.
  const reconnecting = page.waitForEvent('websocket');
  await relay.close();
  await reconnecting;
  relay = await startRelay({ secret, port: relay.port });
  const readMinutes = "kivostrell.storage.get('timer').then(({ value }) => value?.minutes.focus)";
  await expect.poll(() => page.evaluate(readMinutes)).toBe(7);

  const cutOff = page.waitForEvent('websocket');
  expect(await callShare('revokeApp', timerId)).toEqual({ ok: true, closedConnections: 1 });
  await cutOff;
  await page.getByRole('alert').getByText('its sharing has ended').waitFor();
  expect((await page.reload())?.status()).toBe(404);
  expect(errors).toEqual([]);
});

test('a read-only share asks for its PIN and refuses writes', async () => {
  await desktop.shell.evaluate(
    'void desktopAPI.share.onExpiryReminder((one) => (window.due = one))',
  );
  const options = { shareMode: 'readonly', pin: '4821', ttlMs: 600_000 } as const;
  const { link, shortcode } = await share(timerId, options);
  await expect.poll(() => desktop.shell.evaluate('window.due?.shortcode')).toBe(shortcode);

  const page = await newVisitor();
  const answers = ['0000', undefined, '4821'];
  const asked: string[] = [];
  page.on('dialog', (dialog) => dialog.accept(answers[asked.push(dialog.message()) - 1]));
  await page.goto(link.wan);
  await setMinutes(page, '9');
  await page.getByText('session is readonly').waitFor();
  expect(asked).toEqual([
    'Enter visitor PIN:',
    'PIN incorrect, please retry.',
    'Enter visitor PIN:',
  ]);
});

test('visitors have the app state in common, and deleting the app ends its share', async () => {
  const appId = 'app.local.counter';
  const script = 'const ready = initState({ count: 0 }); const tag = "</body>";';
  const files = {
    'index.html': `<head></head><body><script>${script}</script><iframe src="part.html"></iframe></body>`,
    'part.html': '<head></head>',
  };
  writeApp(desktop, appId, files, { sharing: { share_mode: 'collab' } });
  await desktop.call('appPermissionsSet', appId, 'network', false);
  const { link } = await share(appId);
  const [one, other] = [await newVisitor(), await newVisitor()];
  let socketCount = 0;
  one.on('websocket', () => socketCount++);
  await one.goto(link.wan);
  await one.evaluate('ready.then(() => mutateState({ count: 3 }))');
  // A frame of the app has the same storage, without a connection that would replace the page's.
  const write = "kivostrell.storage.set('key', 1)";
  expect(await one.frames()[1]?.evaluate(write)).toMatchObject({ ok: true });
  expect(socketCount).toBe(1);
  await other.goto(link.wan);
  expect(await other.evaluate('ready')).toEqual({ count: 3 });
  // Each adds to the list that they loaded, in which the other's entry is missing.
  const add = (entry: string) =>
    `mutateState({ notes: [...(state.notes ?? []), '${entry}'], count: state.count + 1 })`;
  await one.evaluate(add('milk'));
  const both = { count: 5, notes: ['tea', 'milk'] };
  expect(await other.evaluate(add('tea'))).toEqual(both);
  expect(await one.evaluate('loadData()')).toEqual(both);
  await one.evaluate('mutateState({ notes: [] })');
  expect(await one.evaluate('state')).toEqual({ count: 5, notes: ['tea'] });
  // What the agent adds to the app at the desktop, they would never see.
  const { apps } = await desktop.shell.evaluate<{ apps: { aboutLink?: string }[] }>(
    'desktopAPI.appData.listApps()',
  );
  expect(apps.filter(({ aboutLink }) => aboutLink)).toEqual([
    expect.objectContaining({ appId, aboutLink: expect.stringContaining(link.wan) }),
  ]);
  const refusals = `Promise.all([
    kivostrell.fs.appRead('a').then((reply) => reply.__error),
    KivoAgent.create().catch((error) => error.code),
  ])`;
  expect(await other.evaluate(refusals)).toEqual(Array(2).fill('SHARE_MODE_NOT_SUPPORTED'));

  // The user has switched the app's network off.
  const site = createServer((_request, response) => void response.end());
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const outside = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const leave = (page: Page) =>
    page.evaluate(`location.assign('${outside}'),
      fetch('${outside}', { mode: 'no-cors' }).then(() => 'sent', () => 'refused')`);
  expect(await leave(other)).toBe('refused');
  expect(await other.evaluate('state.count')).toBe(5);
  site.close();

  expect(await desktop.call('appHtmlDelete', appId)).toMatchObject({ ok: true });
  expect((await other.reload())?.status()).toBe(404);
  expect(await callShare('listRegistrations')).not.toContainEqual(
    expect.objectContaining({ appId }),
  );
  expect(existsSync(join(desktop.userData, 'apps', appId))).toBe(false);
});

function writeFamilyList(appId: string): Record<string, string> {
  const names = readdirSync(familyList, { recursive: true }).map(String).filter(extname);
  const files = Object.fromEntries(
    names.map((name) => [name, readFileSync(join(familyList, name), 'utf8')]),
  );
  writeApp(desktop, appId, files);
  return files;
}

const addThing = async (page: Page, name: string) => {
  await page.getByRole('textbox', { name: 'What do we need?' }).fill(name);
  await page.keyboard.press('Enter');
};

test('after a merge, open pages reload themselves, but for one with half-typed text', async () => {
  const appId = 'app.local.merged-list';
  const merge = () => desktop.shell.evaluate(`desktopAPI.appBranch.mergeBranch('${appId}')`);
  const files = writeFamilyList(appId);
  expect(await merge()).toMatchObject({ ok: true });
  const { link } = await share(appId, { pin: '4821' });
  const [ann, bob] = [await newVisitor(), await newVisitor()];
  let pinCount = 0;
  for (const page of [ann, bob]) {
    page.on('dialog', (dialog) => ++pinCount && dialog.accept('4821'));
    await page.goto(link.wan);
  }
  await addThing(ann, 'Milk');
  await bob.getByText('1 thing to buy').waitFor();
  await bob.getByRole('textbox').fill('half a w');

  const edited = files['index.html']?.replace('>Add<', '>Put on the list<');
  await desktop.call('appHtmlWrite', appId, edited);
  expect(await merge()).toMatchObject({ ok: true });
  await ann.getByRole('button', { name: 'Put on the list' }).waitFor();
  await ann.getByText('1 thing to buy').waitFor();
  expect(pinCount).toBe(2);
  await addThing(ann, 'Bread');
  await bob.getByRole('alert').getByText('This app has been updated').waitFor();
  expect(await bob.getByRole('textbox').inputValue()).toBe('half a w');
});

test('a page of the old copy keeps the answers that a visitor has ticked, however long they think', async () => {
  const page = await newVisitor();
  await page.clock.install();
  const body = `<input type="radio"><script>
    updates = (${followUpdates})({ appCopy: 1 });
    updates.follow(2, () => true, () => null);
  </script>`;
  const requests: string[] = [];
  await page.route('**', (route) => {
    requests.push(route.request().method());
    return route.fulfill({ contentType: 'text/html', body });
  });
  await page.goto('http://quiz.test/');
  await page.getByRole('radio').check();
  await page.clock.runFor(600_000);
  await page.evaluate("fetch('/', { method: 'POST' })");
  expect(requests, 'it looks whether it can reload').toEqual(['GET', 'POST']);
  await page.evaluate("updates.noteSave('')");
  await page.clock.runFor(10_000);
  await expect.poll(() => requests.slice(2)).toEqual(['HEAD', 'GET']);
});

test("a family's list, written as the guide says, works for two visitors and the owner at once", async () => {
  const appId = 'app.local.family-list';
  expect(validateApp(familyList)).toEqual([]);
  const files = writeFamilyList(appId);
  const { link } = await share(appId);
  const [ann, bob, owner] = [await newVisitor(), await newVisitor(), await newVisitor()];
  for (const page of [ann, bob, owner]) await page.goto(link.wan);
  // Both at once, and each sees the other's without doing anything.
  await Promise.all([addThing(ann, 'Milk'), addThing(bob, 'Bread')]);
  for (const page of [ann, bob, owner]) await page.getByText('2 things to buy').waitFor();
  await bob.getByRole('textbox').fill('half a w');
  await owner.getByRole('checkbox', { name: 'Milk' }).check();
  for (const page of [ann, bob]) await page.getByText('1 thing to buy').waitFor();
  expect(await bob.getByRole('textbox').inputValue()).toBe('half a w');
  await ann.getByRole('button', { name: 'Delete Bread' }).click();
  await owner.getByText('All done').waitFor();
  await bob.reload();
  await bob.getByText('All done').waitFor();
  expect(await bob.getByRole('checkbox').count()).toBe(1);

  // On the desktop the same app keeps a list of its own.
  const page = await openApp(desktop, appId);
  await page.getByText('Nothing to buy').waitFor();
  await addThing(page, 'Candles');
  await expect
    .poll(() => page.evaluate("kivostrell.storage.get('__appState')"))
    .toMatchObject({ value: { items: [{ name: 'Candles' }] } });
  const journeys = JSON.parse(files['journeys.json'] ?? '');
  const played = await desktop.call('appProbeRun', appId, { action: 'journeys', journeys });
  const passed = {
    goal: journeys[0].goal,
    durationMs: expect.any(Number),
    errors: [],
    used: expect.any(Array),
  };
  expect((played as { results: object[] }).results).toEqual([passed]);
});
