import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findAppPage } from '../app-views.ts';
import { checkScreen } from '../check-screen.ts';
import { startModelServer } from '../model-server.ts';
import { sampleAppId as appId, sampleFiles, writeFiles, zipOf } from '../sample-package.ts';
import { openScriptedChat } from '../scripted-chat.ts';
import { typeInto } from '../typing.ts';

const pageOf = (title: string) => `<!doctype html><title>${title}</title><h1>${title}</h1>
  <input id="draft" aria-label="Draft"><input id="size" aria-label="Size" value="${title}">
  <p>${title.endsWith('1.0.0') ? '' : '<input name="phone" aria-label="Phone">'}<input name="city" aria-label="City"></p>`;
const writeData = `(async () => {
  localStorage.note = 'local';
  await kivostrell.invoke('storage.set', { key: 'note', value: 'stored' });
  await kivostrell.invoke('db.exec', { sql: 'CREATE TABLE notes (x)' });
})()`;
const readData = `(async () => [
  document.title,
  localStorage.note,
  (await kivostrell.invoke('storage.get', { key: 'note' })).value,
  JSON.stringify(await kivostrell.invoke('db.query', { sql: 'SELECT name FROM sqlite_master' })).includes('notes'),
])()`;

test('opening an app offers its update, which keeps its data and unmerged edits', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'app-releases-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const release = (version: string, ...added: string[]) => {
    const update_source = { type: 'directory', path: folder };
    const manifest = { version, update_source, capabilities: ['storage', 'database', ...added] };
    const files = sampleFiles(manifest, { 'index.html': pageOf(`Version ${version}`) });
    writeFiles(folder, { ...files, 'app.kivo': zipOf(files), 'changelog.md': '- Faster search' });
  };
  release('1.0.0');
  const model = await startModelServer({ turns: [] });
  onTestFinished(model.close);
  const desktop = await openScriptedChat(model, undefined, { KIVOSTRELL_PRESETS_DIR: folder });
  onTestFinished(async () => void (await desktop.close()));

  const { shell, frame } = desktop;
  // Without a listener, Playwright would dismiss every dialog.
  shell.context().on('dialog', () => {});
  const box = frame.getByRole('dialog');
  const inApp = async (script: string) => (await findAppPage(desktop, appId)).evaluate(script);
  const expectData = (title: string) =>
    expect.poll(() => inApp(readData)).toEqual([title, 'local', 'stored', true]);
  const reopenApp = async () => {
    await shell.getByRole('button', { name: 'Settings', exact: true }).click();
    await shell.locator(`[data-app="${appId}"]`).click();
  };
  const reloadBranch = async () => {
    for (const mode of ['main', 'branch']) {
      await shell.evaluate(`desktopAPI.appBranch.switchMode('${appId}', '${mode}')`);
    }
  };
  const findUpdate = (remote_version: string) =>
    expect
      .poll(() => desktop.call('appUpdateCheckNow'))
      .toMatchObject({ updates: [{ remote_version }] });
  const dismiss = async (text: string, button: string) => {
    const asked = box.filter({ has: frame.getByText(text, { exact: true }) });
    await asked.getByRole('button', { name: button, exact: true }).click();
    await asked.waitFor({ state: 'detached' });
  };

  // No poll has seen this version yet, and the last one was long ago.
  await expect.poll(() => desktop.output()).toContain('no updates (trigger=startup)');
  const records = join(desktop.userData, '.kivostrell/app-update-state.json');
  const checkedAt = /"last_checked_at": "[^"]*"/;
  writeFileSync(
    records,
    readFileSync(records, 'utf8').replace(checkedAt, '"last_checked_at": null'),
  );
  release('1.1.0');
  await reopenApp();
  await dismiss('Sample has an update', 'Later');
  await inApp(writeData);
  await findUpdate('1.1.0');
  // Neither the poll nor a reload interrupts the user.
  await inApp('window.isOldPage = true');
  await reloadBranch();
  await expect.poll(() => inApp('window.isOldPage ?? false')).toBe(false);
  await expectData('Version 1.0.0');
  expect(await box.count()).toBe(0);

  await reopenApp();
  await box.getByText('- Faster search').waitFor();
  await checkScreen(desktop, 'app-update-offer');
  await dismiss('Sample has an update', 'Later');
  const page = await findAppPage(desktop, appId);
  for (const field of ['#draft', '[name=city]'])
    await typeInto(page.locator(field), 'not saved yet');
  await reopenApp();
  // The page shows one of its own meanwhile, and cannot answer.
  await inApp("setTimeout(() => alert('Time is up'))");
  await box.getByRole('button', { name: 'Update', exact: true }).click();
  await dismiss('Sample was updated', 'OK');
  await expectData('Version 1.1.0');
  // Typed text comes back, but the new version's own values win.
  await expect
    .poll(() => inApp('[draft.value, size.value]'))
    .toEqual(['not saved yet', 'Version 1.1.0']);
  expect(await inApp("document.querySelector('[name=phone]').value")).toBe('');

  const branchPage = join(desktop.userData, 'apps', appId, 'branch/index.html');
  writeFileSync(branchPage, pageOf('My edit'));
  await reloadBranch();
  await expectData('My edit');
  release('1.2.0');
  await findUpdate('1.2.0');
  await reopenApp();
  await dismiss('Sample has an update', 'Update');
  await dismiss('Sample was updated', 'OK');
  await expectData('Version 1.2.0');
  await checkScreen(desktop, 'app-update-done');
  await reopenApp();
  await expectData('Version 1.2.0');
  expect(readFileSync(branchPage, 'utf8')).toBe(pageOf('My edit'));

  const details = shell.getByRole('dialog');
  const press = (name: string) => details.getByRole('button', { name, exact: true }).click();
  await shell.getByRole('heading', { name: 'Sample' }).getByRole('button').click();
  release('1.3.0');
  await press('Check for updates');
  await details.getByText('Version 1.3.0 is available.').waitFor();
  await checkScreen(desktop, 'app-update-details');
  await press('Skip this version');
  await details.getByText('Version 1.3.0 is skipped.').waitFor();
  release('1.4.0', 'host.memory.read');
  await press('Check for updates');
  await press('Update');
  // The question appears above the details.
  const consent = shell.getByRole('dialog', { name: 'Capability authorization' });
  await consent.getByRole('checkbox').click();
  await consent.getByRole('button', { name: 'Continue install' }).click();
  await details.getByText('Updated to version 1.4.0.').waitFor();
  await expectData('Version 1.4.0');
  rmSync(folder, { recursive: true });
  await press('Check for updates');
  await details.getByText('source directory not found').waitFor();
});
