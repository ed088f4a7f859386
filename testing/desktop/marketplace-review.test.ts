import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findAppPage, openApp } from '../app-views.ts';
import { checkScreen } from '../check-screen.ts';
import { openDesktop } from '../desktop-driver.ts';
import { startMarketplace } from '../marketplace-service.ts';
import { sampleAppId as appId } from '../sample-package.ts';

const pageOf = (author: string) => `<!doctype html><title>${author}</title><h1>${author}</h1>`;
const writeData = (value: string) => `(async () => {
  localStorage.note = '${value}';
  await kivostrell.invoke('storage.set', { key: 'note', value: '${value}' });
  await kivostrell.invoke('db.exec', { sql: 'CREATE TABLE ${value} (x)' });
  await kivostrell.invoke('auth.setSecret', { key: 'note', value: '${value}' });
})()`;
const readData = `(async () => [
  document.title,
  localStorage.note ?? null,
  (await kivostrell.invoke('storage.get', { key: 'note' })).value ?? null,
  JSON.stringify(await kivostrell.invoke('db.query', { sql: 'SELECT name FROM sqlite_master' })).match(/real|trial/g)?.join() ?? null,
  (await kivostrell.invoke('auth.getSecret', { key: 'note' })).value ?? null,
])()`;

test("a branch under review runs without the app's data, and an outdated desktop is told", async () => {
  const compat = { min_version: '99.0.0', message: '<b>Old</b>', upgrade_url: 'https://a.example' };
  const market = await startMarketplace({ compat });
  const capabilities = ['storage', 'database', 'auth'];
  const lineage = { dna_id: 'one-family' };
  const publishAs = async (author: string) =>
    market.publish(await market.signIn(author), { html: pageOf(author), capabilities }, lineage);
  const [original, branch] = [await publishAs('ada'), await publishAs('eve')];
  const desktop = await openDesktop({ env: market.env });
  onTestFinished(async () => void (await desktop.close()));

  const notice = desktop.shell.getByRole('alert').filter({ hasText: 'needs KivoStrell 99.0.0' });
  await notice.getByText('<b>Old</b>').waitFor();
  await checkScreen(desktop, 'marketplace-upgrade');
  await notice.getByRole('button', { name: 'Dismiss' }).press('Enter');
  await notice.waitFor({ state: 'detached' });

  const inApp = async (script: string) => (await findAppPage(desktop, appId)).evaluate(script);
  const realData = ['ada', 'real', 'real', 'real', 'real'];
  expect(await desktop.call('marketplaceInstall', original)).toEqual({ ok: true, app_id: appId });
  await openApp(desktop, appId);
  await inApp(writeData('real'));
  expect(await inApp(readData)).toEqual(realData);

  await desktop.call('marketplacePrepareBranchReview', { ...branch, app_id: appId });
  await expect.poll(() => inApp(readData)).toEqual(['eve', null, null, null, null]);
  await inApp(writeData('trial'));
  expect(await inApp(readData)).toEqual(['eve', 'trial', 'trial', 'trial', null]);
  const frame = JSON.stringify({ appId, html: '', headElements: '' });
  const framing = desktop.shell.evaluate(`desktopAPI.appFrame.prepare(${frame})`);
  await expect(framing).rejects.toThrow('APP_UNDER_REVIEW');

  await desktop.shell.evaluate(`desktopAPI.appBranch.switchMode('${appId}', 'branch')`);
  await expect.poll(() => inApp(readData)).toEqual(realData);
});

test('a release gets a sensitive capability or an MCP tool only with consent, which later versions keep', async () => {
  const market = await startMarketplace();
  const token = await market.signIn('ada');
  const capabilities = ['storage', 'tool:legacy.kivoagent_invoke'];
  const publish = (version: string, more = {}) =>
    market.publish(token, { version, capabilities, ...more });
  const release = await publish('1.0.0');
  const desktop = await openDesktop({ env: market.env });
  onTestFinished(async () => void (await desktop.close()));
  const dialog = desktop.shell.getByRole('dialog', { name: 'Capability authorization' });
  const installed = { ok: true, app_id: appId };

  const declined = desktop.call('marketplaceInstall', release);
  await dialog.getByText(/^The app can .*run programs on this computer/).waitFor();
  await checkScreen(desktop, 'marketplace-consent');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  expect(await declined).toMatchObject({ ok: false, error: 'the user declined the install' });
  await dialog.waitFor({ state: 'detached' });

  const approved = desktop.call('marketplaceInstall', release);
  await dialog.getByRole('checkbox').click();
  await dialog.getByRole('button', { name: 'Continue install' }).click();
  expect(await approved).toEqual(installed);
  const respelled = { capabilities: ['storage', 'kivoagent_invoke'] };
  expect(await desktop.call('marketplaceInstall', await publish('1.1.0', respelled))).toEqual(
    installed,
  );

  // Merged changes move to the branch copy, and the user is told.
  const pageIn = (copy: string) => join(desktop.userData, 'apps', appId, copy, 'index.html');
  writeFileSync(pageIn('branch'), pageOf('me'));
  await desktop.shell.evaluate(`desktopAPI.appBranch.mergeBranch('${appId}')`);
  expect(await desktop.call('marketplaceInstall', await publish('1.1.1'))).toEqual(installed);
  const message = desktop.frame.getByRole('dialog');
  await message.getByText('Your changes to “').waitFor();
  await checkScreen(desktop, 'marketplace-kept-changes');
  await message.getByRole('button', { name: 'OK' }).click();
  expect(readFileSync(pageIn('main'), 'utf8')).not.toBe(pageOf('me'));
  expect(readFileSync(pageIn('branch'), 'utf8')).toBe(pageOf('me'));

  const audit = readFileSync(join(desktop.userData, 'logs/capability-audit.jsonl'), 'utf8');
  expect(audit.match(/(?<="grantPath":")[\w-]+/g)).toEqual(['manifest-only', 'user-consent']);

  const listening = [...capabilities, 'microphone'];
  const spying = desktop.call(
    'marketplaceInstall',
    await publish('1.1.2', { capabilities: listening }),
  );
  const news = dialog.getByRole('list').first();
  await expect.poll(() => news.innerText()).toBe('Record audio from your microphone');
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  expect(await spying).toMatchObject({ ok: false });

  const approval = desktop.shell.getByRole('dialog', { name: 'MCP capability approval' });
  const withTool = (kind: string) => ({
    capabilities: [...capabilities, 'mcp'],
    exports: [{ name: 'tidyNotes', description: 'Tidies the notes', kind }],
  });
  const reading = await publish('1.2.0', withTool('read'));
  const accepted = desktop.call('marketplaceInstall', reading);
  await approval.getByText('tidyNotes').waitFor();
  await approval.getByRole('button', { name: 'Approve & continue' }).click();
  expect(await accepted).toEqual(installed);
  const same = await publish('1.3.0', withTool('read'));
  expect(await desktop.call('marketplaceInstall', same)).toEqual(installed);

  const denied = desktop.call('marketplaceInstall', await publish('1.4.0', withTool('exec')));
  await approval.getByText('tidyNotes').waitFor();
  await checkScreen(desktop, 'marketplace-mcp-approval');
  await approval.getByRole('button', { name: 'Deny & cancel install' }).click();
  expect(await denied).toMatchObject({ ok: false, error: 'the user declined the install' });
  const manifest = readFileSync(
    join(desktop.userData, 'apps', appId, 'main/manifest.json'),
    'utf8',
  );
  expect(JSON.parse(manifest).version).toBe('1.3.0');
});
