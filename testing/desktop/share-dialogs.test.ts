// The user shares an app from the shell, and a second browser visits it.
// KIVOSTRELL_SCREENSHOTS=<folder> saves each screen.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { startRelay } from '@kivostrell/share-relay/relay';
import { unzipSync } from 'fflate';
import { chromium, type Locator, type Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { reloadShell } from '../reload-shell.ts';
import { WAIT_TIMEOUT_MS } from '../timeouts.ts';

const timerId = 'app.local.focus-timer';

let desktop: OpenDesktop;
let shell: Page;

const button = (name: string | RegExp, within: Page | Locator = shell) =>
  within.getByRole('button', { name, exact: true });
const dialog = (name: string | RegExp) => shell.getByRole('dialog', { name });
const isFocused = (element: Locator) =>
  expect.poll(() => element.evaluate((one) => one === document.activeElement)).toBe(true);

async function openTimer(tunnelUrl: string): Promise<void> {
  const env = { KIVOSTRELL_PRESETS_DIR: '', KIVOSTRELL_SHARE_TUNNEL_URL: tunnelUrl };
  desktop = await openDesktop({ env });
  onTestFinished(async () => void (await desktop.close()));
  shell = desktop.shell;
  await shell.locator(`[data-app="${timerId}"]`).click();
}

async function checkScreen(name: string): Promise<void> {
  await shell.waitForFunction(() =>
    document
      .getAnimations()
      .every(
        (one) => one.effect?.getTiming().iterations === Infinity || one.playState !== 'running',
      ),
  );
  const folder = process.env.KIVOSTRELL_SCREENSHOTS;
  if (folder) await desktop.screenshot(join(folder, `share-${name}.png`));
  expect(await findAccessibilityViolations(shell), name).toEqual([]);
}

/** Answers the save dialog that `save` opens, and returns the written file. */
async function savedBy(save: Locator, name: string): Promise<Buffer> {
  const file = join(desktop.home, name);
  await desktop.answer('save-dialog', file);
  await save.click();
  await expect.poll(() => existsSync(file) && readFileSync(file).length > 0).toBe(true);
  return readFileSync(file);
}

test('the user shares with a PIN, watches a visitor, and stops the share', async () => {
  const relay = await startRelay({ secret: 'the secret of the test relay' });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  onTestFinished(async () => void (await Promise.all([browser.close(), relay.close()])));
  await openTimer(relay.tunnelUrl);
  const bar = shell.getByRole('region', { name: 'Link sharing' });

  await button('Share').press('Enter');
  await button('Enable link sharing').click({ trial: true });
  await checkScreen('off');
  await button('Set mode and PIN…').press('Enter');
  await isFocused(button('View only'));
  const press = async (...keys: string[]) => {
    for (const key of keys) await shell.keyboard.press(key);
  };
  await press('Tab', 'Tab', 'Space');
  await isFocused(button('Collaborate, with a PIN'));
  expect(await button('Start sharing').isDisabled()).toBe(true);
  await press('Tab', 'Tab', 'Space', 'Tab', 'Tab', '4', '2');
  await checkScreen('wizard');
  await shell.keyboard.press('Enter');
  await bar.getByText('Shared · Collaborate, with a PIN').waitFor();
  await isFocused(button('Stop sharing'));
  await bar.getByText(/^167:5\d left$/).waitFor();
  await button('Extend by 24 hours').click();
  await bar.getByText(/^191:5\d left$/).waitFor();

  await button('Copy link').click();
  await button('Copied').waitFor();
  const link = String(await desktop.call('clipboardRead'));
  const visitor = await browser.newPage({ locale: 'en-US' });
  visitor.setDefaultTimeout(WAIT_TIMEOUT_MS);
  visitor.on('dialog', (prompt) => prompt.accept('42'));
  await visitor.goto(link);
  await button('Start', visitor).waitFor();
  const write = "kivostrell.storage.set('=1+1', 1)";
  expect(await visitor.evaluate(write)).toMatchObject({ ok: true });
  const firstMessage = `__kivostrellShareE2EReady.then(async () => {
    const noise = await __kivostrellShareE2E.loadBackends();
    const staticKeyPair = noise.generateKeyPair();
    const key = staticKeyPair.publicKey;
    const config = { staticKeyPair, remoteStaticPublicKey: key, psk: key };
    return __kivostrellShareE2E.createClient(noise, config).writeMsg1().length;
  })`;
  expect(await visitor.evaluate(firstMessage)).toBe(48);

  await button('Links and activity').click();
  await shell.getByText('storage.set(=1+1)').waitFor();
  await checkScreen('details');
  await button('View all').click();
  await shell.getByRole('cell', { name: 'storage.set(=1+1)' }).waitFor();
  await checkScreen('activity');
  expect(String(await savedBy(button('Export CSV'), 'audit.csv'))).toContain(",'=1+1,ok,");
  await shell.keyboard.press('Escape');
  await isFocused(button('Links and activity'));

  await button(/^Replace the token/).click();
  await bar.getByText('the link still works. Connections closed: 1').waitFor();
  await visitor.reload();
  expect(await visitor.evaluate(write)).toMatchObject({ ok: true });
  await button('Stop sharing').click();
  await checkScreen('stop');
  await button('Stop sharing', shell.getByRole('alertdialog')).click();
  await bar.getByText('Sharing stopped. Connections closed: 1').waitFor();
  await checkScreen('stopped');
  expect((await visitor.reload())?.status()).toBe(404);
  await button('Hide this bar').press('Enter');
  await isFocused(button('Share'));

  // One click shares too, and the list of shared apps stops it.
  await button('Share').click();
  await button('Enable link sharing').click();
  await shell.getByRole('img', { name: 'QR code of the public link' }).waitFor();
  await shell.getByText('Not reachable on the local network').waitFor();
  await checkScreen('on');
  await button('Sharing Apps').click();
  await checkScreen('apps');
  await button('Stop', dialog('Sharing Apps')).click();
  await shell.getByText('No apps are currently being shared.').waitFor();
  await shell.keyboard.press('Escape');
  await button('Enable link sharing').waitFor();
  await button('Close', dialog(/^Share “/)).click();

  // Apps that visitors cannot use, or not fully, say so before there is a link.
  for (const [appId, limit, canBeShared] of [
    ['app.local.notes', /it may not work for them/, 1],
    ['app.local.browser', /can’t be shared by a link/, 0],
  ] as const) {
    await shell.locator(`[data-app="${appId}"]`).click();
    await button('Share').click();
    await shell.getByRole('tab', { name: 'Link' }).click();
    await shell.getByText(limit).first().waitFor();
    expect(await button('Enable link sharing').count()).toBe(canBeShared);
    await checkScreen(appId);
    await button('Close', dialog(/^Share “/)).click();
  }
  await shell.locator(`[data-app="${timerId}"]`).click();

  await shell.evaluate(
    `desktopAPI.share.registerApp('${timerId}', null, { shareMode: 'readonly', ttlMs: 600_000 })`,
  );
  const reminder = bar.getByText('This link expires within the hour.');
  await reminder.waitFor();
  await button('Extend by 24 hours').click();
  await reminder.waitFor({ state: 'detached' });
  await relay.close();
  await bar.getByText('Not connected to the share relay').waitFor();
  await checkScreen('offline');
});

test('without a relay the dialog says how to set one, and files still travel', async () => {
  await openTimer('');
  await button('Share').click();
  await checkScreen('export');
  await shell.getByRole('tab', { name: 'Link' }).click();
  await shell.getByText('KIVOSTRELL_SHARE_TUNNEL_URL').waitFor();
  await checkScreen('no-relay');
  await shell.getByRole('tab', { name: 'Export' }).click();
  const exported = await savedBy(button('Export .kivo file'), 'timer.kivo');
  expect(Object.keys(unzipSync(exported))).toContain('index.html');
  const suggested = { defaultPath: 'Focus Timer.kivo' };
  expect((await desktop.asked()).at(-1)?.options).toMatchObject(suggested);
  await dialog(/^Share “/).waitFor({ state: 'detached' });

  const page = '<title>Weather</title><p>hunter22</p>';
  const manifest = { id: 'weather', name: 'Weather', version: '1.0.0' };
  const setup = { config_fields: [{ key: 'KEY', sensitive: true, default: 'hunter22' }] };
  const legacyFiles = [page, JSON.stringify({ manifest }), JSON.stringify(setup)];
  expect(await desktop.call('appHtmlWrite', manifest.id, ...legacyFiles)).toMatchObject({
    ok: true,
  });
  await reloadShell(shell);
  await shell.locator('[data-app="weather"]').click();
  await shell.getByRole('heading', { name: 'Weather' }).waitFor();
  await button('Share').click();
  await shell.getByRole('tab', { name: 'Export' }).click();
  await shell.getByRole('checkbox', { name: 'Include the prompt history' }).click();
  await checkScreen('export-legacy');
  const legacy = String(await savedBy(button('Export .kivo file'), 'weather.kivo'));
  expect(legacy).toContain('<p>{{KEY}}</p>');
  expect(legacy).not.toContain('hunter22');
  await dialog(/^Share “/).waitFor({ state: 'detached' });

  await button('Import app').click();
  await shell.getByRole('menuitem', { name: 'Enter a receive code…' }).click();
  await isFocused(shell.getByRole('textbox', { name: 'Receive code' }));
  await shell.keyboard.type('12a34567\n');
  await shell.getByText('Could not receive the app (server not ready)').waitFor();
  expect(await shell.getByRole('textbox', { name: 'Receive code' }).inputValue()).toBe('123456');
  await checkScreen('receive');
  await desktop.answer('open-dialog', [join(desktop.home, 'timer.kivo')]);
  await button('Open a .kivo file…').click();
  await dialog(/Install|Timer/).waitFor();
});
