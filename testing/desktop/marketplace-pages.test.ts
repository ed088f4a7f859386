// Two users meet through the native marketplace pages: one in the dark theme, one in the light.
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { findAppPage } from '../app-views.ts';
import { counterPage } from '../authoring-script.ts';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { launchMarketplace, type TestMarketplace } from '../marketplace-service.ts';
import { reloadShell } from '../reload-shell.ts';
import { sampleFiles, zipOf } from '../sample-package.ts';
import { typeInto } from '../typing.ts';

type User = Awaited<ReturnType<typeof userOf>>;

const appId = 'app.local.counter';

let market: TestMarketplace;
let ada: User;
let ben: User;

async function userOf(desktop: OpenDesktop, theme: 'dark' | 'light') {
  const { shell } = desktop;
  await shell.evaluate((mode) => {
    localStorage.setItem('kivo-theme-mode', mode);
    localStorage.setItem('kivostrell-web-marketplace', '0');
    localStorage.setItem('kivostrell-marketplace-disclaimer-accepted', '1');
  }, theme);
  await reloadShell(shell);
  const main = shell.getByRole('main');
  const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true });
  return {
    desktop,
    shell,
    button,
    dialogButton: (name: string) =>
      shell.getByRole('dialog').getByRole('button', { name, exact: true }),
    field: (name: string) => main.getByRole('textbox', { name, exact: true }),
    tab: (name: string | RegExp) => main.getByRole('tab', { name }),
    sees: (text: string | RegExp) =>
      shell.getByText(text).filter({ visible: true }).first().waitFor(),
    check: (name: string) => checkScreen(desktop, `${theme}-market-${name}`),
    async goTo(page: 'Discover' | 'Publish' | 'Settings') {
      await shell.getByRole('button', { name: 'KivoHub' }).first().click();
      await button(page).first().click();
    },
    async openEditor() {
      await shell.locator(`[data-app="${appId}"]`).click();
      await button('Edit App').click();
      await main.getByRole('tab', { name: 'Branch', selected: true, disabled: false }).waitFor();
    },
    /** The app's view may be replaced meanwhile. */
    seesApp: (heading: string) =>
      expect
        .poll(async () => (await findAppPage(desktop, appId)).locator('h1').allTextContents())
        .toEqual([heading]),
    branchPage: join(desktop.userData, 'apps', appId, 'branch', 'index.html'),
  };
}

beforeAll(async () => {
  market = await launchMarketplace({ captcha: true });
  [ada, ben] = await Promise.all([
    openDesktop().then((desktop) => userOf(desktop, 'dark')),
    openDesktop({ env: market.env }).then((desktop) => userOf(desktop, 'light')),
  ]);
});
afterEach(async ({ task }) => {
  const folder = task.result?.state === 'fail' && process.env.KIVOSTRELL_SCREENSHOTS;
  if (!folder) return;
  await ada.desktop.screenshot(join(folder, 'dark-failed.png'));
  await ben.desktop.screenshot(join(folder, 'light-failed.png'));
});
afterAll(() => Promise.all([ada?.desktop.close(), ben?.desktop.close(), market?.stop()]));

test('one user names the service, signs in, and publishes an app and its update', async () => {
  await setService(ada);
  await importApp(ada);
  await signInByEmail(ada);
  await publishAndUpdate(ada);
});

test('a hostile name, description, icon or preview cannot reach the shell', () =>
  openHostileApp(ben));

test('a user who declines an install sees no error', async () => {
  const { shell, button, dialogButton } = ben;
  await ben.goTo('Discover');
  await button(/^Hostile/).press('Space');
  await button('Install').first().click();
  await dialogButton('Cancel').click();
  await shell.getByRole('progressbar').first().waitFor({ state: 'detached' });
  await button('Install').first().waitFor();
  expect(await shell.getByText('declined').count()).toBe(0);
  await button('Back').first().click();
});

test('an install that fails when the user has left its page is reported on the next one', async () => {
  const { button, sees } = ben;
  await ben.goTo('Discover');
  await button(/^Hostile/).press('Space');
  await button('Install').first().waitFor();
  // The download is tried again for some seconds.
  const packages = join(market.folder, 'artifacts');
  renameSync(packages, `${packages}-away`);
  await button('Install').first().click();
  await button('Back').first().click();
  await sees(/^Install failed: Hostile .*HTTP 404/);
  await ben.check('install-failed');
  renameSync(`${packages}-away`, packages);
  await ben.goTo('Discover');
  await ben.shell.getByText('Install failed').waitFor({ state: 'detached' });
});

test('another user installs the app, edits it and publishes a branch', async () => {
  await installAndRun(ben);
  await signInByPhone(ben);
  await editAndPublish(ben);
});

test('the first user reviews that branch, and both find it in the family', async () => {
  await review(ada);
  await Promise.all([ada, ben].map(visitFamily));
});

test('an expired session and a stopped service each say what to do', async () => {
  await delistAfterExpiry(ada);
  await market.stop();
  await ben.goTo('Discover');
  await ben.sees('The marketplace service did not answer');
  await ben.check('unreachable');
});

async function setService(user: User) {
  await user.goTo('Discover');
  await user.sees('No marketplace service is set');
  await user.check('no-service');
  const connect = async (address: string) => {
    await user.field('Service address').fill(address);
    await user.field('Service address').press('Enter');
  };
  await connect('example.test');
  await user.sees('Enter an address that starts with');
  await connect('http://127.0.0.1:2');
  await user.sees('The marketplace service did not answer');
  await connect(`${market.url}/market/`);
  await user.sees('No apps yet');
}

async function importApp({ shell, dialogButton, seesApp }: User) {
  const manifest = {
    id: appId,
    name: 'Counter',
    description: 'Counts anything, one click at a time.',
    capabilities: ['storage'],
    color: '#C2410C',
    icon_svg: '<path d="M12 5v14M5 12h14" stroke="currentColor" stroke-width="3"/>',
  };
  const buffer = zipOf(sampleFiles(manifest, { 'index.html': counterPage() }));
  const file = { name: 'counter.kivo', mimeType: 'application/zip', buffer };
  await shell.locator('input[accept=".kivo"]').first().setInputFiles(file);
  await dialogButton('Install').click();
  await seesApp('Counter');
}

async function signInByEmail(user: User) {
  const { button, field, sees } = user;
  await user.openEditor();
  await button('Merge').click();
  await user.dialogButton('Merge').click();
  await button('Publish').click();
  await sees('Sign in to KivoHub first.');
  await user.shell.getByRole('dialog').getByRole('textbox', { name: 'Email' }).waitFor();
  await user.check('publish-signed-out');
  await user.shell.keyboard.press('Escape');
  await market.signIn('taken');
  await user.goTo('Publish');
  await sees('Sign in required');
  await field('Changelog').waitFor();
  await sees('DNA family o…');
  await user.check('unpublished');
  await button('Go to Settings').click();
  await field('Email').fill('ada@example.test');
  await field('Email').press('Enter');
  await button(/^Resend in \d+s$/).waitFor();
  await field('Code').fill(market.lastCode('ada@example.test'));
  await field('Set User ID').fill('taken');
  await sees('Already taken');
  await button('Confirm Binding').click();
  await user.shell.getByRole('status').getByText('Cannot be changed after').waitFor();
  await user.check('sign-in');
  await field('Set User ID').fill('ada');
  await sees('✓ Available');
  await field('Set User ID').press('Enter');
  await sees('Bound successfully');

  await field('Display Name').fill('Ada');
  await field('Username').fill('taken');
  await button('Save').click();
  await sees('This username is already taken');
  await field('Username').fill('ada');
  await button('Save').click();
  await sees('Saved');
  await user.check('account');

  await button('Change Email').click();
  await sees('Rebinding — current: ada@example.test');
  await button('Cancel').click();
}

async function publishAndUpdate(user: User) {
  const { button, field, sees } = user;
  await user.goTo('Publish');
  await expect.poll(() => field('Changelog').inputValue()).toContain('Counter v1.0.0');
  await user.shell.getByRole('listitem').getByRole('button', { name: 'Publish' }).dblclick();
  await sees('New app family created');
  await button('Update').click();
  expect(await field('New version').inputValue()).toBe('1.0.1');
  await field('Changelog').fill('Counts faster.');
  await user.check('published');
  await button('Update & Publish').click();
  // The update joins the family, although the shell's copy of the app has no lineage.
  await sees('New version published v1.0.1');
  await user.shell.locator(`[data-app="${appId}"]`).click();
  await user.shell.locator('main h1').getByRole('button').click();
  await user.shell.getByRole('dialog').getByText('v1.0.1').waitFor();
  await user.shell.keyboard.press('Escape');
}

async function openHostileApp(user: User) {
  const attack = 'top.desktopAPI&&(top.wasAttacked=true)';
  const markup = `<img src=x onerror="${attack}">`;
  const html = `<p></p><script>
    const tryTo = (read) => { try { return typeof read() } catch { return 'blocked' } };
    document.querySelector('p').textContent =
      [() => desktopAPI, () => kivoBridge, () => top.desktopAPI, () => document.cookie].map(tryTo);
  </script>`;
  await market.publish(
    await market.signIn('mallory'),
    {
      id: 'app.local.hostile',
      name: 'Hostile',
      version: '1.0.0',
      html,
      capabilities: ['tool:legacy.kivoagent_invoke'],
    },
    {
      title: `Hostile ${markup}`,
      description: `<script>${attack}</script>${markup}`,
      icon_color: `red" onload="${attack}`,
      icon_svg: `<circle cx="12" cy="12" r="6" onmouseover="${attack}"/><image href="x" onerror="${attack}"/>
        <foreignObject><iframe srcdoc="&lt;script&gt;${attack}&lt;/script&gt;"></iframe></foreignObject>`,
    },
  );
  const { shell, button } = user;
  const activeElements = shell
    .getByRole('main')
    .locator('.market-page :is(script, img, image, iframe, foreignObject, [onmouseover])');
  await user.goTo('Discover');
  await button(/^Hostile <img/)
    .locator('circle')
    .hover();
  expect(await activeElements.count()).toBe(0);
  await user.check('list');
  await button(/^Hostile/).press('Space');
  await user.sees('Version History');
  expect(await activeElements.count()).toBe(0);
  await button('Preview').click();
  await shell
    .getByTitle('App preview')
    .contentFrame()
    .getByText('blocked,blocked,blocked,blocked')
    .waitFor();
  expect(await shell.evaluate('window.wasAttacked')).toBeUndefined();
  await button('Back').first().click();
}

async function installAndRun(user: User) {
  const { shell, button, sees } = user;
  await shell.getByRole('main').getByRole('searchbox').fill('ada count');
  await button(/^Hostile/).waitFor({ state: 'detached' });
  await button(/^Counter.*v1\.0\.1 · Ada$/).click();
  await button('Install').first().click();
  await shell.getByRole('progressbar').first().waitFor();
  await sees(`Installed: ${appId}`);
  await button('Open').click();
  await user.seesApp('Counter');
  const app = await findAppPage(user.desktop, appId);
  await app.getByRole('button').first().click();
  await app.getByText('1', { exact: true }).waitFor();

  // Somebody else's app cannot be published unchanged.
  await user.goTo('Publish');
  await sees('Not publishable');
  await user.check('unpublished');
}

async function signInByPhone(user: User) {
  const { button, field, sees } = user;
  const phone = '13800138000';
  await user.goTo('Settings');
  await user.tab('Phone').click();
  await typeInto(field('Phone'), phone);
  await field('Verification image').fill('wrong');
  await button('Send Code').click();
  await sees('Captcha incorrect, please retry');
  await expect.poll(() => field('Verification image').inputValue()).toBe('');
  const isSent = () => button(/^Resend in/).isVisible();
  await vi.waitFor(async () => {
    // On a busy machine, the reply to the last attempt may have come late.
    if (await isSent()) return;
    await field('Verification image').fill(market.lastCode('captcha'));
    await field('Verification image').press('Enter');
    await expect.poll(isSent, { timeout: 3000 }).toBe(true);
  });
  await field('Code').fill(market.lastCode(phone));
  await field('Code').press('Enter');
  await sees('New account — please set a username');
  await user.check('sign-in');
  await field('Username').fill('ben');
  await button('Sign in').click();
  await sees('Signed in by phone');
  await user.check('account');

  await typeInto(field('Email'), 'ben@example.test');
  await button('Send Code').click();
  await button(/^Resend in/).waitFor();
  await field('Code').fill(market.lastCode('ben@example.test'));
  await field('Code').press('Enter');
  await sees('Email linked successfully');
}

async function editAndPublish(user: User) {
  const { shell, button, dialogButton, sees } = user;
  writeFileSync(user.branchPage, counterPage().replace('<h1>Counter', '<h1>Tally'));
  await user.openEditor();
  await user.seesApp('Tally');
  await button('Merge').click();
  await dialogButton('Merge').click();

  await button('Publish').click();
  await shell.getByRole('img', { name: 'Preview image' }).waitFor();
  const gif = { name: 'a.gif', mimeType: 'image/gif', buffer: Buffer.from('GIF89a') };
  await shell.getByRole('dialog').locator('input[type=file]').setInputFiles(gif);
  await sees('Choose a PNG, JPG, or WebP image.');
  await user.check('publish-dialog');
  await dialogButton('Publish').dblclick();
  await sees('Published to KivoHub');
  await shell.getByTitle('No changes since last publish').waitFor();

  await user.goTo('Publish');
  await user.tab(/^Published/).click();
  await button('Update').waitFor();
  await user.check('published');
}

async function review(user: User) {
  const { shell, button, dialogButton, tab, seesApp } = user;
  const choose = async (name: RegExp) => {
    await shell.getByTitle('Select an unmerged family branch').click();
    await shell.getByRole('menuitemradio', { name }).click();
  };
  const startReview = async () => {
    await choose(/^ben unmerged v1\./);
    await expect.poll(() => button('AI Merge').isEnabled()).toBe(true);
    await seesApp('Tally');
  };
  await user.openEditor();
  await startReview();
  await user.check('review');
  await choose(/^Current branch/);
  await seesApp('Counter');

  // Leaving the editor ends the review too.
  await startReview();
  await user.goTo('Discover');
  await shell.locator(`[data-app="${appId}"]`).click();
  await seesApp('Counter');

  await user.openEditor();
  await startReview();
  await button('Ignore').click();
  await dialogButton('Ignore').click();
  await seesApp('Counter');
  await shell.getByTitle('Select an unmerged family branch').waitFor({ state: 'detached' });
  expect(await tab('Branch').getAttribute('aria-selected')).toBe('true');
  expect(readFileSync(user.branchPage, 'utf8')).toBe(counterPage());
}

async function visitFamily(user: User) {
  const { button, tab } = user;
  await user.goTo('Discover');
  await button(/^Counter.*2 branches$/).waitFor();
  await user.check('list');
  await button(/^Counter/).click();
  // A double click on Publish made one release each time.
  await button(/Ada.*Counts faster\. 2 versions/).waitFor();
  await button(/^ben.* 1 versions/).waitFor();
  await user.check('family-list');
  await tab('Star Map').click();
  await button(/^ben/).press('Enter');
  await user.sees('Version History · ben');
  await user.check('family-star');
  await tab('Grid').click();
  await user.check('family-grid');
}

async function delistAfterExpiry(user: User) {
  const { shell, button, field, sees } = user;
  await user.goTo('Publish');
  await user.tab(/^Published/).click();
  await button('Delist').waitFor();
  market.expireTokens();
  const delist = async () => {
    await button('Delist').click();
    await shell.getByRole('alertdialog').getByRole('button', { name: 'Delist' }).click();
  };
  await delist();
  await sees('Please go to Settings and sign in again.');

  writeFileSync(user.branchPage, counterPage('count.textContent = --clicks;'));
  await user.openEditor();
  await button('Merge').click();
  await user.dialogButton('Merge').click();
  await button('Publish').click();
  await user.dialogButton('Publish').click();
  await sees('Publish failed: Sign in to KivoHub first');
  // A sign-in would do here too.
  await shell.getByRole('dialog').getByRole('textbox', { name: 'Email' }).waitFor();
  await user.check('publish-dialog');
  await shell.keyboard.press('Escape');
  await shell.getByRole('dialog').getByRole('textbox').waitFor({ state: 'detached' });
  await shell.keyboard.press('Escape');

  await user.goTo('Publish');
  await sees('Session expired');
  await button('Go to Settings').click();
  await button('Sign in again').click();
  await field('Email').fill('ada@example.test');
  await button('Send Code').click();
  await button(/^Resend in/).waitFor();
  await field('Code').fill(market.lastCode('ada@example.test'));
  // It is filled in: the service would call it taken.
  await expect.poll(() => field('Set User ID').inputValue()).toBe('ada');
  await button('Confirm Binding').click();
  await sees('Bound successfully');

  await user.goTo('Publish');
  await user.tab(/^Published/).click();
  await delist();
  await sees('No published apps yet');
  // The family goes on from its last release.
  await user.goTo('Discover');
  await user.goTo('Publish');
  await user.tab(/^Unpublished/).click();
  const version = await shell.getByRole('tabpanel').getByLabel('Version').inputValue();
  await shell.getByRole('tabpanel').getByRole('button', { name: 'Publish', exact: true }).click();
  await sees(`New version published v${version}`);
}
