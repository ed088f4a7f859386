import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { findAppPage, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { reloadShell } from '../reload-shell.ts';

const hostileIcon = `<svg viewBox="0 0 24 24" onload="window.wasAttacked = 1">
  <linearGradient id="shine"><stop offset="0" /></linearGradient>
  <circle cx="12" cy="12" r="9" fill="url(#shine)" onclick="window.wasAttacked = 1" class="fixed" style="position:fixed" />
  <use href="https://a.example/b.svg#c" /><image href="x" onerror="window.wasAttacked = 1" />
  <style>nav { display: none }</style><script>window.wasAttacked = 1</script>
  <foreignObject><iframe srcdoc="<script>top.wasAttacked = 1</script>"></iframe></foreignObject>
</svg>`;

let desktop: OpenDesktop;
let shell: Page;

beforeAll(async () => {
  const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
  const disk = { userData: join(home, 'user-data') };
  for (const name of ['Alpha', 'Bravo', 'Charlie', 'Delta', 'Echo', 'Browser']) {
    const files = { 'index.html': `<h1>${name}</h1>`, 'icons/icon.svg': hostileIcon };
    writeApp(disk, `app.local.${name.toLowerCase()}`, files, {
      name,
      icon: { svg: 'icons/icon.svg' },
    });
  }
  desktop = await openDesktop({ home, asksForConsent: true });
  shell = desktop.shell;
});
afterAll(() => desktop?.close());

const button = (name: string) => shell.getByRole('button', { name, exact: true });
const row = (name: string) => shell.locator('[data-app]', { hasText: name });
const section = (name: string) => shell.getByRole('group', { name, exact: true });
const appFile = (name: string, path = '') =>
  join(desktop.userData, 'apps', `app.local.${name}`, path);
const expectFocusOn = (text: string) =>
  shell
    .locator(':focus:not([role="menu"])', { hasText: text })
    .or(shell.locator(`[aria-label="${text}"]:focus`))
    .waitFor();

/** One line per section: its title and its apps. */
const listing = () =>
  shell.locator('[data-app-list] [role="group"]').evaluateAll((sections) =>
    sections.map((one) => {
      const names = [...one.querySelectorAll('[data-app] .truncate')].map(
        (name) => name.textContent,
      );
      return `${one.ariaLabel}: ${names.join(' ')}`.trim();
    }),
  );

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await shell.keyboard.press(key);
}

async function enterName(field: string, name: string): Promise<void> {
  await expectFocusOn(field);
  await shell.keyboard.type(name);
  await press('Enter');
}

test('the first start waits for consent, and the settings show the policy again', async () => {
  const question = shell.getByRole('alertdialog');
  await button('User Agreement').press('Enter');
  await question.getByText('V. Changes').waitFor();
  expect(await button('Agree and continue').count()).toBe(0);
  await press('Escape', 'Escape');
  await shell.mouse.click(5, 5);
  expect(await findAccessibilityViolations(shell)).toEqual([]);
  expect(await desktop.call('privacyGetConsent')).toEqual({ accepted: false });
  await button('Agree and continue').press('Enter');
  await expect.poll(() => desktop.call('privacyGetConsent')).toMatchObject({ accepted: true });

  await button('Settings').click();
  await shell.getByRole('button', { name: 'Privacy policy' }).click();
  await shell.getByRole('dialog').getByText('VIII. Contact').waitFor();
  await shell.getByRole('dialog').getByRole('button', { name: 'Close' }).last().click();
});

test('sidebar and settings are accessible in both themes and languages', async () => {
  await row('Echo').waitFor();
  for (const choice of ['Light', '中文', '深色', 'English']) {
    await button(choice).press('Enter');
    await shell.getByRole('button', { name: choice, exact: true, pressed: true }).waitFor();
    // Colours are measured once their transitions have ended.
    await shell.evaluate(() =>
      Promise.allSettled(document.getAnimations().map((one) => one.finished)),
    );
    expect(await findAccessibilityViolations(shell), choice).toEqual([]);
  }
});

test('an icon keeps its drawing and loses everything that could run or load', async () => {
  const glyphs = await shell
    .locator('[data-app] svg svg')
    .evaluateAll((all) => all.map((one) => one.innerHTML.replace(/>\s+</g, '><').trim()));
  const id = /id="([^"]+)"/.exec(glyphs[0] ?? '')?.[1];
  expect(glyphs[0]).toBe(
    `<linearGradient id="${id}"><stop offset="0"></stop></linearGradient><circle cx="12" cy="12" r="9" fill="url(#${id})"></circle><use></use>`,
  );
  expect(new Set(glyphs).size).toBe(6);
  expect(await shell.evaluate('window.wasAttacked')).toBeUndefined();
});

test('the keyboard alone groups, reorders, renames and searches', async () => {
  await button('New group').press('Enter');
  await enterName('Group name', 'Wrok');
  await section('Wrok').getByText('Drag apps here').waitFor();
  await expectFocusOn('New group');
  await button('Group menu').press('Enter');
  await expectFocusOn('Rename');
  await press('Enter');
  await enterName('Group name', 'Work');
  await expectFocusOn('Group menu');

  await press('Tab', 'ArrowDown', 'Alt+ArrowDown');
  await expectFocusOn('Alpha');
  await press('F2');
  await enterName('App name', 'Anchor');
  await expectFocusOn('Anchor');
  await press('ArrowDown', 'Tab', 'Enter');
  await expectFocusOn('Open in new window');
  await shell.getByRole('menuitem', { name: 'Move to' }).press('ArrowRight');
  await expectFocusOn('Work');
  await press('Enter');
  await shell.locator('[data-app="app.local.charlie"]:focus').waitFor();
  expect(await listing()).toEqual([
    'Built-in: Browser',
    'Work: Charlie',
    'My Apps: Bravo Anchor Delta Echo',
  ]);

  await press('Control+k');
  await shell.keyboard.type('ANCH');
  await expect.poll(listing).toEqual(['My Apps: Anchor']);
  await press('Enter');
  await expect.poll(() => row('Anchor').getAttribute('aria-current')).toBe('page');
});

test('dragging reorders and groups, except a built-in app', async () => {
  await row('Echo').dragTo(row('Bravo'));
  await row('Browser').dragTo(button('Work'));
  await row('Anchor').dragTo(row('Charlie'));
  await expect
    .poll(listing)
    .toEqual(['Built-in: Browser', 'Work: Charlie Anchor', 'My Apps: Echo Bravo Delta']);
});

test('a restart keeps groups, order and names, and shows damaged apps, which can be deleted', async () => {
  await desktop.close({ keepsHome: true });
  rmSync(appFile('echo', 'branch/index.html'));
  writeFileSync(appFile('bravo', 'branch/manifest.json'), '{"name": ');
  rmSync(appFile('delta'), { recursive: true });
  desktop = await openDesktop({ home: desktop.home });
  shell = desktop.shell;
  await row('Echo').getByText('Corrupted').waitFor();
  expect(await listing()).toEqual([
    'Built-in: Browser',
    'Work: Charlie Anchor',
    'My Apps: Echo Bravo',
  ]);
  expect(await row('Echo').getAttribute('title')).toContain('page is missing');
  expect(await row('Bravo').getAttribute('title')).toContain('manifest cannot be read');
  expect(await findAccessibilityViolations(shell)).toEqual([]);

  await row('Echo').click();
  await row('Echo').press('Delete');
  await shell
    .getByRole('alertdialog', { name: 'Delete “Echo”?' })
    .getByRole('button', { name: 'Delete' })
    .press('Enter');
  await expect.poll(() => existsSync(appFile('echo'))).toBe(false);
  await shell.locator('[data-app="app.local.bravo"]:focus').waitFor();
  await shell.getByRole('textbox', { name: 'Ask for an app' }).waitFor();

  await button('Group menu').click();
  await shell.getByRole('menuitem', { name: 'Delete group' }).click();
  await expect.poll(listing).toEqual(['Built-in: Browser', 'My Apps: Bravo Charlie Anchor']);
});

test('a single-file package is imported with its setup, opens, and runs again after it was closed', async () => {
  const setup = { app_mode: 'ready', config_fields: [{ key: 'CITY', default: 'Oslo' }] };
  const pick = async (html: string) => {
    const bundle = { manifest: { id: 'app.local.weather', name: 'Weather' }, html, setup };
    const file = {
      name: 'weather.kivo',
      mimeType: '',
      buffer: Buffer.from(JSON.stringify(bundle)),
    };
    await shell.locator('input[accept=".kivo"]').setInputFiles(file);
    await shell.getByRole('button', { name: 'Install', exact: true }).click();
  };
  await pick('<h1>{{CITY}}</h1><script>eval("1")</script>');
  await shell.getByText('cannot be installed').waitFor();
  await press('Escape');
  expect(existsSync(appFile('weather'))).toBe(false);

  await pick('<h1>{{CITY}}</h1>');
  await (await findAppPage(desktop, 'app.local.weather')).getByText('Oslo').waitFor();
  const readSetup = () => JSON.parse(readFileSync(appFile('weather', 'branch/setup.json'), 'utf8'));
  await expect.poll(readSetup).toEqual(setup);
  const running = row('Weather').getByRole('img', { name: 'Running' });
  for (let round = 0; round < 2; round++) {
    await row('Weather').click();
    const page = await findAppPage(desktop, 'app.local.weather');
    await page.getByText('Oslo').waitFor();
    await running.waitFor();
    await row('Weather').click({ button: 'right' });
    await shell.getByRole('menuitem', { name: /new window.*Restarts the app/ }).waitFor();
    await shell.getByRole('menuitem', { name: 'Close app' }).click();
    await running.waitFor({ state: 'detached' });
    await expect.poll(() => page.isClosed()).toBe(true);
  }

  // The user sees the stable copy, and a package goes into the other one.
  cpSync(appFile('weather', 'branch'), appFile('weather', 'main'), { recursive: true });
  await row('Weather').click();
  await (await findAppPage(desktop, 'app.local.weather')).getByText('Oslo').waitFor();
  await pick('<h1>Rain in {{CITY}}</h1>');
  await desktop.frame.getByRole('button', { name: 'Replace “Weather”' }).click();
  const updated = await findAppPage(desktop, 'app.local.weather');
  await updated.getByText('Rain in Oslo').waitFor();
});

test('an app that is not running yet opens in a window of its own', async () => {
  await row('Charlie').click({ button: 'right' });
  await shell.getByRole('menuitem', { name: 'Open in new window' }).click();
  await expect
    .poll(() => desktop.call('appViewGetSurfaceState', 'app.local.charlie'))
    .toMatchObject({ location: { kind: 'app-window-tab' } });
  const headings = async () => {
    const page = await findAppPage(desktop, 'app.local.charlie');
    // The move replaces the page.
    return page
      .getByRole('heading')
      .allInnerTexts()
      .catch(() => []);
  };
  await expect.poll(headings).toEqual(['Charlie']);
  // It stays open when the shell page loads again.
  await reloadShell(shell);
  await row('Charlie').getByRole('img', { name: 'Running' }).waitFor();
  expect(desktop.output()).not.toContain('Failed to load');
});
