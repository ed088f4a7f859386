import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppSurfaceState } from '../../contracts/ipc/app-view.ts';
import { APP_BOUNDS, findAppPage, openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { typeInto } from '../typing.ts';

const [notes, clock] = ['app.local.notes', 'app.local.clock'];
const html = '<body style="height: 4000px"><input style="position: fixed">';
let desktop: OpenDesktop;

beforeAll(async () => {
  desktop = await openDesktop();
  const looks = { name: '<b>Notes</b>', color: '#12345' };
  const capabilities = ['local_network', 'lan_socket'];
  writeApp(desktop, notes, { 'index.html': html }, { ...looks, capabilities });
  writeApp(desktop, clock, { 'index.html': html }, { name: 'Clock', color: '#f80' });
});
afterAll(() => desktop.close());

const locationOf = async (appId: string) =>
  ((await desktop.call('appViewGetSurfaceState', appId)) as AppSurfaceState).location;

/** A moved page is a new one; it has its state back once it has loaded. */
async function expectStateKept(previous: Page): Promise<Page> {
  await expect.poll(() => previous.isClosed()).toBe(true);
  const page = await findAppPage(desktop, notes);
  const state = `[location.hash, sessionStorage.step, scrollY, document.querySelector('input')?.value,
    kivostrell.getContext().manifest?.id]`;
  await expect.poll(() => page.evaluate(state)).toEqual(['#edit', '2', 700, 'draft', notes]);
  return page;
}

test('a right click in an app offers to edit its text', async () => {
  const input = (await openApp(desktop, notes)).locator('input');
  await typeInto(input, 'copied');
  await input.click({ button: 'right' });
  await desktop.frame.getByText('Select All', { exact: true }).click();
  const readSelection = 'String(getSelection())';
  await expect.poll(() => input.page().evaluate(readSelection)).toBe('copied');
  await input.fill('');
});

test('apps move into tabs and back with their state, however the tab ends', async () => {
  let page = await openApp(desktop, notes);
  await typeInto(page.locator('input'), 'draft');
  await page.evaluate("location.hash = 'edit'; sessionStorage.step = 2; scrollTo(0, 700)");
  expect(await desktop.call('appViewOpenInNewWindow', notes)).toEqual({ ok: true });
  page = await expectStateKept(page);
  expect(await desktop.call('appViewShow', notes)).toEqual({ ok: false });

  await openApp(desktop, clock);
  await desktop.call('appViewOpenInNewWindow', clock);
  const tabBar = await desktop.page('KivoStrell%20Apps');
  await expect
    .poll(() => tabBar.locator('.select').allTextContents())
    .toEqual(['<b>Notes</b>', 'Clock']);
  await desktop.shell.evaluate(
    (appId) =>
      localStorage.setItem('kivostrell-app-names-v1', JSON.stringify({ [appId]: 'Watch' })),
    clock,
  );
  await tabBar.getByText('Watch').waitFor();
  expect(await locationOf(notes)).toMatchObject({ kind: 'app-window-tab', visible: false });
  await tabBar.getByText('<b>Notes</b>').click();
  await expect.poll(() => locationOf(notes)).toMatchObject({ visible: true, bounds: { y: 64 } });
  const size = (await tabBar.evaluate('[innerWidth, innerHeight - 64]')) as number[];
  await expect.poll(() => page.evaluate('[innerWidth, innerHeight]')).toEqual(size);

  for (const [mode, color] of [
    ['light', 'rgb(245, 246, 248)'],
    ['dark', 'rgb(11, 13, 16)'],
  ]) {
    await desktop.call('appWindowSetTheme', mode);
    await expect
      .poll(() => tabBar.evaluate('getComputedStyle(document.body).backgroundColor'))
      .toBe(color);
  }

  // Closing one tab activates its neighbour, and the shell can show the app again.
  await tabBar.getByRole('button', { name: '× <b>Notes</b>' }).click();
  await expect.poll(() => locationOf(clock)).toMatchObject({ visible: true });
  await desktop.call('appViewSetMainSurfaceIntent', notes);
  expect(await desktop.call('appViewShow', notes)).toEqual({ ok: true });
  page = await expectStateKept(page);
  expect(await page.evaluate('innerWidth')).toBe(APP_BOUNDS.width);

  // The last tab takes the window with it, but not the views that were in it.
  await desktop.call('appViewOpenInNewWindow', notes);
  page = await expectStateKept(page);
  // The app's questions appear over its own window, which may hide the main one.
  await page.evaluate("void kivostrell.invoke('net.tcp.connect', { host: '127.0.0.1', port: 9 })");
  const isFrame = (one: Page) => one.url().startsWith('isolated-app:') && one !== desktop.frame;
  const frames = () => desktop.shell.context().pages().filter(isFrame);
  const countQuestions = () =>
    Promise.all(frames().map((one) => one.getByText('target: net:tcp').count()));
  await expect.poll(countQuestions).toContain(1);
  await desktop.call('appViewCloseFullscreenWindow', notes);
  await desktop.call('appViewDestroy', clock);
  await expect.poll(() => tabBar.isClosed()).toBe(true);
  expect(await locationOf(notes)).toMatchObject({ kind: 'suspended' });
  await desktop.call('appViewShow', notes);
  await expectStateKept(page);

  await desktop.call('appViewOpenInNewWindow', notes);
  await desktop.page('KivoStrell%20Apps');
  expect(await desktop.close()).toBe(0);
});
