import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAccessibilityViolations } from '../accessibility.ts';
import { findAppPage } from '../app-views.ts';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { dataOf, runKivoapp } from '../kivoapp.ts';
import { readFiles, sampleAppId, sampleFiles, withoutFile, zipOf } from '../sample-package.ts';
import { typeInto } from '../typing.ts';

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop?.close());

const button = (name: string) => desktop.shell.getByRole('button', { name, exact: true });
const containerOf = (appId: string) => join(desktop.userData, 'apps', appId);
const shownPageOf = (appId: string) => async () =>
  (await findAppPage(desktop, appId)).locator('body').innerText({ timeout: 1_000 });
const shownPage = shownPageOf(sampleAppId);

async function pickFile(buffer: Buffer): Promise<void> {
  const file = { name: 'app.kivo', mimeType: 'application/zip', buffer };
  await desktop.shell.locator('input[accept=".kivo"]').setInputFiles(file);
}

/** On the main chat. */
async function dropFile(buffer: Buffer): Promise<void> {
  await button('KivoAgent Chat').click();
  await desktop.shell.locator('[data-composer-input]').evaluate((field, base64) => {
    const dataTransfer = new DataTransfer();
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
    dataTransfer.items.add(new File([bytes], 'app.kivo'));
    const options = { bubbles: true, cancelable: true, dataTransfer };
    field.dispatchEvent(new DragEvent('drop', options));
  }, buffer.toString('base64'));
}

async function install(bytes: Buffer): Promise<void> {
  await pickFile(bytes);
  await button('Install').click();
}

async function chooseFromMenu(item: string): Promise<void> {
  await desktop.shell.locator(`[data-app="${sampleAppId}"]`).click({ button: 'right' });
  await desktop.shell.getByRole('menuitem', { name: item }).click();
}

test('an app is imported, upgraded, downgraded, exported and deleted, and keeps its data', async () => {
  const { shell, frame } = desktop;
  const version = (number: string) => zipOf(sampleFiles({ version: number }));
  const sql = (statement: string) => desktop.call('sqliteExec', sampleAppId, statement);
  await install(version('1.0.0'));
  await expect.poll(shownPage).toBe('v1.0.0');
  await sql('CREATE TABLE notes AS SELECT 1 AS kept');

  await install(version('2.0.0'));
  await expect.poll(shownPage).toBe('v2.0.0');

  await pickFile(version('1.5.0'));
  await shell.getByText('This is older than the installed version 2.0.0.').waitFor();
  await button('Install').click();
  await frame.getByRole('button', { name: 'Downgrade' }).click();
  await expect.poll(shownPage).toBe('v1.5.0');

  const exported = join(desktop.home, 'exported.kivo');
  const unzip = (...options: string[]) => execFileSync('unzip', options, { stdio: 'pipe' });
  await desktop.answer('save-dialog', exported);
  await chooseFromMenu('Export');
  await expect.poll(() => unzip('-t', exported).toString()).toContain('No errors detected');
  expect(unzip('-p', exported, 'index.html').toString()).toBe('v1.5.0');
  await shell.getByText(`The file is at ${exported}.`).waitFor();
  await shell.getByRole('alertdialog').press('Escape');

  await chooseFromMenu('Delete');
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => readFiles(join(desktop.userData, 'apps'))).toEqual({});
  expect(await desktop.call('appsIndexList')).toEqual([]);

  await shell.locator('input[accept=".kivo"]').setInputFiles(exported);
  await button('Install').click();
  await expect.poll(shownPage).toBe('v1.5.0');
  expect(await desktop.call('sqliteQuery', sampleAppId, 'SELECT * FROM notes')).toMatchObject({
    rows: [{ kept: 1 }],
  });
});

test('an app that is open out of sight shows what an import of the same version changed', async () => {
  const id = 'app.local.scripted';
  const importApp = (text: string) => {
    const files = {
      'index.html': '<body><script src="app.js"></script></body>',
      'app.js': `document.body.append('${text}')`,
    };
    return install(zipOf(sampleFiles({ id, name: 'Scripted' }, files)));
  };
  const text = async () => (await findAppPage(desktop, id)).locator('body').innerText();
  await importApp('before');
  await expect.poll(text).toBe('before');
  await install(zipOf(sampleFiles({ id: 'app.local.other', name: 'Other' })));
  await desktop.shell.locator('[data-view-slot="app.local.other"]').waitFor();
  await importApp('after');
  await expect.poll(text).toBe('after');
});

test('an import and a delivery load the open app once, and take away nothing that the user has typed', async () => {
  const id = 'app.local.writing';
  const pageOf = (version: string) => `<title>${version}</title><input id="city">
    <script>localStorage.loads = Number(localStorage.loads ?? 0) + 1</script>
    <p style="height: 3000px"></p><textarea aria-label="Note"></textarea>`;
  const packageOf = (version: string) =>
    zipOf(sampleFiles({ id, name: 'Writing', version }, { 'write.html': pageOf(version) }));
  const inApp = async <T>(script: string) =>
    (await findAppPage(desktop, id)).evaluate<T>(script).catch(() => undefined);
  const readPage = () =>
    inApp(`(() => {
      const { activeElement, title } = document;
      const { value, selectionStart } = activeElement;
      return [title, city.value, value, selectionStart, location.hash, scrollY > 1000, localStorage.loads];
    })()`);
  await install(packageOf('1.0.0'));
  await expect.poll(() => inApp('document.body.innerText')).toBe('v1.0.0');
  await inApp("location.href = 'write.html#draft'");
  await expect.poll(() => inApp('document.title')).toBe('1.0.0');
  const page = await findAppPage(desktop, id);
  await typeInto(page.locator('#city'), 'Paris');
  await typeInto(page.getByLabel('Note'), 'Dear all');
  await page.getByLabel('Note').evaluate((field: HTMLTextAreaElement) => {
    field.setSelectionRange(4, 4);
    localStorage.loads = 0;
  });

  const expectKept = (version: string) =>
    expect.poll(readPage).toEqual([version, 'Paris', 'Dear all', 4, '#draft', true, '1']);
  await install(packageOf('2.0.0'));
  await expectKept('2.0.0');
  await desktop.shell.getByText('Writing').first().waitFor();
  await inApp('localStorage.loads = 0');

  const dir = join(desktop.home, 'writing');
  dataOf(
    await runKivoapp(desktop.home, ['edit', 'prepare', '--app-id', id, '--dir', dir, '--json']),
  );
  writeFileSync(join(dir, 'write.html'), pageOf('3.0.0'));
  dataOf(await runKivoapp(desktop.home, ['deliver', '--dir', dir, '--json']));
  await expectKept('3.0.0');
});

test('an import asks before it takes the place of another app or of changes', async () => {
  const { shell, frame } = desktop;
  const id = 'app.local.shared';
  const packageBy = (dna_id: string, version = '1.0.0') =>
    zipOf(sampleFiles({ id, name: 'My Diary', version, meta: { dna_id } }));
  const answer = (name: string) => frame.getByRole('button', { name, exact: true }).click();
  const row = (name: string) => shell.locator('[data-app]').filter({ hasText: name });
  await dropFile(packageBy('me'));
  await button('Install').click();
  await row('My Diary').waitFor();

  await pickFile(packageBy('friend'));
  await shell.getByText('Your app “My Diary” has the same id.').waitFor();
  await checkScreen(desktop, 'import-preview');
  await button('Install').click();
  await frame.getByText('Is this the same app?').waitFor();
  await checkScreen(desktop, 'import-same-id');
  await answer('Install side by side');
  await row('My Diary (from friend)').waitFor();
  expect(await row('My Diary').count()).toBe(2);

  const page = join(containerOf(id), 'branch/index.html');
  writeFileSync(page, 'my own page');
  const replace = () => install(packageBy('me', '2.0.0'));
  await replace();
  await frame.getByText('Replace your changes?').waitFor();
  await checkScreen(desktop, 'import-replacement');
  await answer('Cancel');
  await frame.getByText('Replace your changes?').waitFor({ state: 'detached' });
  expect(readFileSync(page, 'utf8')).toBe('my own page');
  await replace();
  await answer('Replace');
  await expect.poll(() => readFileSync(page, 'utf8')).toBe('v2.0.0');

  writeFileSync(page, 'merged by me');
  expect(await shell.evaluate(`desktopAPI.appBranch.mergeBranch('${id}')`)).toMatchObject({
    ok: true,
  });
  const stable = join(containerOf(id), 'main/index.html');
  for (const [version, choice, kept] of [
    ['3.0.0', 'Keep my version', 'merged by me'],
    ['4.0.0', 'Merge', 'v4.0.0'],
  ] as const) {
    await install(packageBy('me', version));
    await frame.getByText('It takes the place of your own version in Main').waitFor();
    expect(readFileSync(stable, 'utf8')).toBe('merged by me');
    await answer(choice);
    await expect.poll(shownPageOf(id)).toBe(kept);
    await button('KivoAgent Chat').click();
    const note = shell.getByText('You have kept your version of the app.');
    await expect.poll(() => note.count()).toBe(choice === 'Merge' ? 0 : 1);
    expect(await button('Merge').count()).toBe(0);
  }
});

test('an app whose page is not called index.html is shown, and can be deleted', async () => {
  const [id, entry] = ['app.local.elsewhere', 'pages/start.html'];
  const page = '<h1>Elsewhere</h1><script>initState({})</script>';
  const files = sampleFiles({ id, name: 'Elsewhere', entry }, { [entry]: page });
  await install(zipOf(withoutFile(files, 'index.html')));
  const row = desktop.shell.locator(`[data-app="${id}"]`);
  // What the test before has opened may come to the front only now, and this app then stays behind it.
  await row.click();
  const heading = async () => (await findAppPage(desktop, id)).locator('h1').innerText();
  await expect.poll(heading).toBe('Elsewhere');
  await row.click({ button: 'right' });
  await desktop.shell.getByRole('menuitem', { name: 'Delete' }).click();
  await desktop.shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => existsSync(containerOf(id))).toBe(false);
});

test('an app whose library could not be downloaded says so, until another try has loaded it', async () => {
  const id = 'app.local.charts';
  const code = `window.Kit = 'ready'; ${'/'.repeat(100)}`;
  const library = {
    id: 'kit',
    version: '1.0.0',
    global: 'Kit',
    cdn: 'https://unpkg.com/kit@1.0.0/kit.js',
    integrity: `sha384-${createHash('sha384').update(code).digest('base64')}`,
  };
  const manifest = { id, name: 'Charts', shared_libs: [library] };
  const page = '<h1></h1><script>document.querySelector("h1").textContent = window.Kit</script>';
  await install(zipOf(sampleFiles(manifest, { 'index.html': page })));
  const notice = desktop.shell.getByRole('alert').filter({ hasText: 'kit@1.0.0' });
  await notice.waitFor();
  await checkScreen(desktop, 'missing-library');
  const folder = join(desktop.home, '.kivostrell', 'custom-libs');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'kit-1.0.0.js'), code);
  await button('Try again').click();
  await notice.waitFor({ state: 'detached' });
  expect(await (await findAppPage(desktop, id)).locator('h1').innerText()).toBe('ready');
});

test('nothing is placed until the user has approved everything that the package asks for', async () => {
  const { shell } = desktop;
  const appId = 'app.local.demanding';
  const tools = [{ name: 'erase', kind: 'write', description: 'Erases a note.' }];
  const bytes = zipOf(
    sampleFiles({
      id: appId,
      name: 'Demanding',
      description: 'Asks for a lot.',
      capabilities: ['ui', 'mcp', 'kivoagent_invoke', 'host.memory.read', 'teleport'],
      exports: [{ name: 'list', kind: 'read', mcp_instruction: 'Lists the notes.' }],
      mcp: { publicProvides: [{ name: 'notes', expose_to: 'public', expose: { tools } }] },
    }),
  );
  const question = shell.getByRole('dialog', { name: 'Demanding v1.0.0' });
  await pickFile(bytes);
  await question.getByText('Erases a note.').waitFor();
  // The page behind the backdrop is dimmed on purpose, so contrast is left out.
  const violations = await findAccessibilityViolations(shell);
  expect(violations.filter((line) => !line.startsWith('color-contrast'))).toEqual([]);
  await checkScreen(desktop, 'install-question');
  await question.press('Escape');
  await question.waitFor({ state: 'detached' });
  expect(existsSync(containerOf(appId))).toBe(false);

  await pickFile(bytes);
  await question.getByRole('checkbox', { name: 'kivoagent_invoke' }).click();
  expect(await button('Install').isDisabled()).toBe(true);
  await question.getByRole('checkbox', { name: 'host.memory.read' }).press('Space');
  await button('Install').click();
  const grants = () =>
    [...desktop.log('capability-audit.jsonl').matchAll(/"grantPath":"(.+?)"/g)].map(
      ([, path]) => path,
    );
  await expect
    .poll(grants)
    .toEqual([
      'manifest-only',
      'manifest-only',
      'user-consent',
      'user-consent',
      'manifest-only-unknown',
    ]);
});

test('a file that cannot be installed says why, and a legacy bundle installs', async () => {
  const { shell } = desktop;
  await pickFile(Buffer.from('not a package'));
  const refusal = shell.getByRole('alertdialog');
  await refusal.getByText('This file is not a valid app package.').waitFor();
  await refusal.press('Escape');

  await install(zipOf({ ...sampleFiles({ id: 'app.local.forged' }), 'index.html': 'forged' }));
  await refusal.getByText('sha256 mismatch').waitFor();
  await refusal.press('Escape');
  expect(existsSync(containerOf('app.local.forged'))).toBe(false);

  const id = 'app.local.legacy';
  const html = '<!doctype html><html><head></head><body><p>Old</p></body></html>';
  const installBundle = (name: string) =>
    install(Buffer.from(JSON.stringify({ manifest: { id, name, version: '1.0.0' }, html })));
  const pageIn = (folder: string) => readFiles(containerOf(folder))['branch/index.html'];
  await installBundle('Legacy');
  await expect.poll(() => pageIn(id)).toBe(html);

  // Its data wait for its reinstall, so another app can't have the id.
  await shell.locator(`[data-app="${id}"]`).click({ button: 'right' });
  await shell.getByRole('menuitem', { name: 'Delete' }).click();
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => existsSync(containerOf(id))).toBe(false);
  await installBundle('Stranger');
  await shell.locator('[data-app]').filter({ hasText: 'Stranger' }).waitFor();
  expect(existsSync(containerOf(id))).toBe(false);
  await installBundle('Legacy');
  await expect.poll(() => pageIn(id)).toBe(html);
});
