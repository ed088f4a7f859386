import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WEB_PROFILE_FOLDER } from '../../main/core/paths.ts';
import { type OpenOptions, openDesktop } from '../desktop-driver.ts';
import { writeOlderData } from '../older-data.ts';
import { readFiles, writeFiles } from '../sample-package.ts';

test('a returning user finds their apps and settings, and the next start migrates nothing', async () => {
  const home = mkdtempSync(join(tmpdir(), 'older-data-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const open = async (options: OpenOptions = {}) => {
    const desktop = await openDesktop({ home, ...options });
    onTestFinished(async () => void (await desktop.close({ keepsHome: true })));
    return desktop;
  };

  // A real browser profile in the former folder, with the former storage keys.
  const formerDir = join(home, 'QuarnStrell');
  writeFiles(formerDir, { 'privacy-consent.json': '{"accepted":true}' });
  const profile = join(formerDir, WEB_PROFILE_FOLDER);
  const { KIVOSTRELL_TEST_PROFILE: template } = process.env;
  if (template) cpSync(template, profile, { recursive: true, preserveTimestamps: true });
  // Without it, the pages keep the host names that their storage has had since then.
  rmSync(join(profile, 'localhost-names'), { force: true });
  const former = await open({ env: { KIVOSTRELL_USER_DATA_DIR: formerDir } });
  await former.shell.evaluate(() => {
    const ids = ['only-branch', 'app.local.quarnpad', 'from-agent'];
    const apps = ids.map((id) => ({ package: { manifest: { id, name: id } }, status: 'active' }));
    // In a blank frame it is still the browser's own.
    const frame = document.body.appendChild(document.createElement('iframe'));
    Object.assign((frame.contentWindow as Window).localStorage, {
      'quarnstrell-app-order': JSON.stringify(ids),
      'quarnstrell-installed-apps': JSON.stringify(apps),
      'qv-app:app.local.quarnpad:kv:note': '"kept"',
    });
  });
  await former.close({ keepsHome: true });
  for (const file of ['shell-storage.db', 'state-inventory.json']) rmSync(join(formerDir, file));
  writeOlderData(home);

  const first = await open();
  const names = first.shell.getByText(/^(Timer|Notepad|Sketch)$/);
  await expect.poll(() => names.allTextContents()).toEqual(['Sketch', 'Notepad', 'Timer']);
  await names.nth(1).click();
  const app = await first.page('app.local.kivopad');
  await expect.poll(() => app.title()).toBe('object');
  expect(await app.evaluate("kivostrell.storage.get('note')")).toMatchObject({ value: 'kept' });
  expect(await first.call('appSessionRead', 'app.local.kivopad')).toContain('messages');
  await first.close({ keepsHome: true });
  const appFiles = () =>
    Object.entries(readFiles(join(first.userData, 'apps'))).filter(([path]) =>
      /\/(main\/|branch\/|meta\.json)/.test(path),
    );
  const migrationLog = () => first.log('boot.log').match(/\[\w+\] \[migrations\] [\w ]+/g);
  const [files, log] = [appFiles(), migrationLog()];
  expect(log).toEqual(
    ['former brand', 'agent app store', 'flat apps'].map((name) => `[INFO] [migrations] ${name}`),
  );

  const second = await open();
  await second.shell.getByText('Notepad', { exact: true }).first().waitFor();
  await second.close({ keepsHome: true });
  expect([appFiles(), migrationLog()]).toEqual([files, log]);
});
