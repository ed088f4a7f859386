import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { findAppPage } from '../app-views.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { sampleFiles, zipOf } from '../sample-package.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { typeInto } from '../typing.ts';

const appId = 'app.local.notes';
const pageOf = (heading: string) =>
  `<!doctype html><html lang="en"><title>Notes</title><body><h1>${heading}</h1><input aria-label="Note"></body></html>`;

let model: ModelServer;
let desktop: OpenDesktop;
let shell: Page;
let app: Page;

beforeAll(async () => {
  model = await startModelServer({ turns: [] });
  desktop = await openScriptedChat(model);
  shell = desktop.shell;
});
afterAll(async () => {
  await desktop?.close();
  await model?.close();
});

const button = (name: string) => shell.getByRole('button', { name, exact: true });
const tab = (name: string) => shell.getByRole('tab', { name });
const appRow = () => shell.locator(`[data-app="${appId}"]`);
const indexOf = (copy: string) => join(desktop.userData, 'apps', appId, copy, 'index.html');
const expectHeading = (text: string) => app.getByRole('heading', { name: text }).waitFor();
const expectAccessible = async () => expect(await findAccessibilityViolations(shell)).toEqual([]);
const location = async () =>
  ((await desktop.call('appViewGetSurfaceState', appId)) as { location: { kind: string } } | null)
    ?.location.kind;

/** Which page a click in the middle of the app's slot reaches. */
async function pageOnTop(): Promise<'app' | 'shell'> {
  const hitWidth = await desktop.frame.evaluate(
    () => document.elementFromPoint(innerWidth * 0.6, innerHeight * 0.6)?.clientWidth,
  );
  return hitWidth === (await desktop.frame.evaluate(() => innerWidth)) ? 'shell' : 'app';
}

/** The app's view is narrower than the window. */
const hasAppKeyboard = () =>
  desktop.frame.evaluate(() => (document.activeElement?.clientWidth ?? innerWidth) < innerWidth);

async function confirm(action: 'Merge' | 'Discard'): Promise<void> {
  await button(action).press('Enter');
  await shell.getByRole('dialog').getByRole('button', { name: action }).press('Enter');
  await shell.getByRole('dialog').waitFor({ state: 'detached' });
}

test('an imported app keeps its state behind the settings, and the chat keeps its draft', async () => {
  const composer = shell.getByRole('textbox', { name: 'Ask for an app' });
  await composer.fill('half a thought');
  const manifest = { id: appId, name: 'Notes', capabilities: ['storage'], description: 'Jots.' };
  const buffer = zipOf(sampleFiles(manifest, { 'index.html': pageOf('First') }));
  await shell
    .locator('input[accept=".kivo"]')
    .setInputFiles({ name: 'notes.kivo', mimeType: 'application/zip', buffer });
  await shell.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  app = await findAppPage(desktop, appId);
  await shell.getByText('Opening the app').waitFor({ state: 'detached' });
  await typeInto(app.getByLabel('Note'), 'buy milk');
  await expectAccessible();

  await button('Settings').click();
  await expect.poll(location).toBe('suspended');
  expect(await hasAppKeyboard()).toBe(false);
  await appRow().click();
  await expect.poll(location).toBe('main-slot');
  await expect.poll(hasAppKeyboard).toBe(true);
  expect(await app.getByLabel('Note').inputValue()).toBe('buy milk');

  const close = async () => {
    await button('Close app').click();
    await expect.poll(() => composer.inputValue()).toBe('half a thought');
    await expect.poll(() => app.isClosed()).toBe(true);
  };
  await close();
  await appRow().click();
  app = await findAppPage(desktop, appId);
  // A new view takes it once its page has loaded.
  await expect.poll(hasAppKeyboard).toBe(true);
  await close();
  await button('Open Notes').press('Enter');
  app = await findAppPage(desktop, appId);
  await expectHeading('First');
  // The button that had the focus is hidden with the chat.
  await shell.locator('h1 button:focus', { hasText: 'Notes' }).waitFor();
});

test('the drawer lies above the running app and stores its decisions', async () => {
  await expect.poll(pageOnTop).toBe('app');
  await button('Permissions').press('Enter');
  const storage = shell.getByRole('switch', { name: 'Storage' });
  await storage.press('Space');
  await shell.getByText('Standard · Manual').waitFor();
  await expect.poll(pageOnTop).toBe('shell');
  await expectAccessible();
  // The search field lies behind the drawer.
  await shell.keyboard.press('Control+k');
  await shell.getByRole('dialog').locator(':focus').waitFor();
  await shell.keyboard.press('Escape');
  await expect.poll(pageOnTop).toBe('app');

  await button('Permissions').click();
  expect(await storage.isChecked()).toBe(false);
  await button('Reset defaults').click();
  await shell.getByText('Standard · Default on').waitFor();
  await shell.keyboard.press('Escape');

  await shell.getByRole('main').getByRole('button', { name: 'Notes' }).click();
  await shell.getByRole('dialog').getByText('Jots.').waitFor();
  await expectAccessible();
  await shell.keyboard.press('Escape');
  await button('About this app').click();
  await app.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
});

test('the branch is compared with main, merged and discarded', async () => {
  const editBranch = async (heading: string) => {
    await tab('Branch').click();
    await shell.getByRole('tab', { name: 'Branch', selected: true, disabled: false }).waitFor();
    await button('Collapse editor').click();
    writeFileSync(indexOf('branch'), pageOf(heading));
    await button('Show editor').click();
    await expectHeading(heading);
  };
  await button('Edit App').click();
  await shell.getByTitle('Publish current branch as Main').waitFor();
  await confirm('Merge');
  await shell.getByText('Main app is the merged stable preview').waitFor();
  await expect.poll(pageOnTop).toBe('shell');
  await expectAccessible();
  // The About card would lie under that notice, so the details dialog opens instead.
  await button('About this app').click();
  await shell.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  await editBranch('Second');
  await tab('Main').click();
  await expectHeading('First');
  await tab('Branch').click();
  await expectHeading('Second');
  await confirm('Merge');
  expect(readFileSync(indexOf('main'), 'utf8')).toBe(pageOf('Second'));

  await editBranch('Third');
  await button('Discard').press('Enter');
  await shell.getByRole('dialog').press('Escape');
  await shell.locator('[aria-label="Discard"]:focus').waitFor();
  await confirm('Discard');
  await shell.getByText('Branch reset from main').waitFor();
  await expectHeading('Second');
  expect(readFileSync(indexOf('branch'), 'utf8')).toBe(pageOf('Second'));
  expect(await button('Discard').isDisabled()).toBe(true);
  await button('Publish').waitFor();
  await button('Close the editor').press('Enter');
  const isFocused = (one: Element) => one === document.activeElement;
  await expect.poll(() => button('Edit App').evaluate(isFocused)).toBe(true);
  await expect.poll(pageOnTop).toBe('app');
});

test('an app whose branch copy is damaged opens from its stable copy', async () => {
  const { home } = desktop;
  await desktop.close({ keepsHome: true });
  rmSync(indexOf('branch'));
  desktop = await openScriptedChat(model, home);
  shell = desktop.shell;
  await appRow().click();
  app = await findAppPage(desktop, appId);
  await expectHeading('Second');
});

test('a corrupted app says why, and can be deleted', async () => {
  const { home } = desktop;
  await desktop.close({ keepsHome: true });
  rmSync(indexOf('main'));
  desktop = await openScriptedChat(model, home);
  shell = desktop.shell;
  await appRow().click();
  await shell.getByRole('main').getByText('Its page is missing from the disk.').waitFor();
  await button('Check again').click();
  await shell.getByText('The app is still corrupted.').waitFor();
  await expectAccessible();
  await button('Delete app').click();
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await appRow().waitFor({ state: 'detached' });
  await shell.getByRole('textbox', { name: 'Ask for an app' }).waitFor();
});
