// The real package, unpacked far from the checkout and started without Node, through two updates.
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { feedName } from '@kivostrell/desktop-runtime/updates/feed';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { buildInstallation, packInstallation } from '../../scripts/package/archive.ts';
import { findAppPage } from '../app-views.ts';
import { counterPage, writePage } from '../authoring-script.ts';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { type ReleaseSite, releaseTinyVersion, startReleaseSite } from '../release-site.ts';
import { reloadShell } from '../reload-shell.ts';
import { routeTo, say } from '../scripted-chat.ts';

describe.runIf(process.platform === 'linux')('the Linux package', () => {
  const stableFeed = feedName('latest', 'linux');
  let folder: string;
  let installation: string;
  let site: ReleaseSite;
  let model: ModelServer;
  let desktop: OpenDesktop;
  let appId: string;
  let agentTurns: ModelTurn[] = [];
  let relaunchedPid: number | undefined;

  async function release(version: string): Promise<string> {
    const settings = { KIVOSTRELL_UPDATE_URL: site.url };
    return packInstallation(
      await buildInstallation(site.folder, { version, settings }),
      version,
      1,
    );
  }

  async function open(): Promise<void> {
    const env = {
      PATH: join(folder, 'bin'),
      XDG_CACHE_HOME: '',
      ...routeTo(model),
    };
    const launcher = join(folder, 'bin', 'kivostrell');
    desktop = await openDesktop({ home: join(folder, 'home'), launcher, env });
  }

  const button = (name: string) => desktop.shell.getByRole('button', { name, exact: true });
  const untilText = (text: string) => desktop.shell.getByText(text).first().waitFor();
  const installed = () => ({
    current: readFileSync(join(installation, 'current'), 'utf8').trim(),
    versions: readdirSync(join(installation, 'versions')),
  });

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'package-'));
    site = await startReleaseSite(join(folder, 'releases'));
    model = await startModelServer({
      slices: 'events',
      turns: ({ body }) => (body.tools?.length && agentTurns.shift()) || { text: 'Noted.' },
    });
    const programs = join(folder, 'My Programs');
    for (const path of [programs, join(folder, 'bin')]) mkdirSync(path);
    execFileSync('tar', ['-xzf', await release('1.0.0'), '-C', programs]);
    installation = join(programs, 'KivoStrell');
    // A PATH with the system's tools, but none of a developer's.
    for (const name of readdirSync('/usr/bin')) {
      if (/^(node|np[mx]|git)/.test(name)) continue;
      symlinkSync(join('/usr/bin', name), join(folder, 'bin', name));
    }
    symlinkSync(join(installation, 'kivostrell'), join(folder, 'bin', 'kivostrell'));
    await open();
  });

  afterAll(async () => {
    if (relaunchedPid && isRunning(relaunchedPid)) process.kill(relaunchedPid);
    await desktop?.close();
    await Promise.all([model?.close(), site?.close()]);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  test('chats, creates an app and runs its helper programs', async () => {
    const { shell } = desktop;
    await say(shell, 'Remember the milk');
    await shell.getByRole('log').getByText('Noted.').waitFor();

    agentTurns = writePage(counterPage());
    await button('Create App').click();
    await shell.getByRole('textbox', { name: 'Describe your app' }).fill('做一个计数器');
    await shell.keyboard.press('Enter');
    const builder = shell.locator('iframe[title="App builder chat"]:visible').contentFrame();
    await builder.getByRole('button', { name: /Create it/ }).click();
    await shell.getByRole('tab', { name: 'Branch', selected: true }).waitFor();
    appId = (await shell.locator('[data-app][aria-current]').getAttribute('data-app')) ?? '';
    const app = await findAppPage(desktop, appId);
    await app.getByRole('button', { name: 'Add one' }).waitFor();

    // SQL runs in a program of its own.
    const rows = await desktop.call('sqliteQuery', appId, 'SELECT 42 AS answer');
    expect(JSON.stringify(rows)).toContain('"answer":42');
    // Native libraries are outside the bundle.
    const program = join(installation, 'versions', '1.0.0');
    const load = "for (const name of ['serialport', 'node-datachannel']) await import(name)";
    execFileSync(join(program, 'bin', 'node'), ['--input-type=module', '-e', load], {
      cwd: program,
    });
    const licenses = readFileSync(join(program, 'LICENSES.txt'), 'utf8');
    for (const text of ['react 19', 'SIL OPEN FONT LICENSE']) expect(licenses).toContain(text);
  });

  test('a download with a wrong digest installs nothing, and says so', async () => {
    await vi.waitUntil(() => site.requests.includes(stableFeed));
    await button('Settings').click();
    await button('Check for Updates').click();
    await untilText('Up to date (v1.0.0)');

    await release('1.1.0');
    const feed = readFileSync(join(site.folder, stableFeed), 'utf8');
    site.overrides.set(stableFeed, () => new Response(feed.replace(/sha512: .*/, 'sha512: AAAA')));
    await button('Check for Updates').click();
    await desktop.frame.getByRole('button', { name: 'OK' }).click();
    await untilText('Check for updates again later');
    await checkScreen(desktop, 'update-failed');
    await desktop.call('installUpdate');
    expect(await desktop.call('getPendingUpdate')).toBeNull();
    expect(installed()).toEqual({ current: '1.0.0', versions: ['1.0.0'] });
  });

  test('an update restarts as the new version, with apps, chats and keys', async () => {
    site.overrides.clear();
    await button('Check for Updates').click();
    await desktop.frame.getByRole('button', { name: 'Later' }).click();
    await button('Update').waitFor();
    await checkScreen(desktop, 'update-ready');
    await desktop.call('safeEncryptStore', 'kivoagent', 'test-key', 'sk-kept');
    const readPid = (file: string) =>
      JSON.parse(readFileSync(join(desktop.userData, file), 'utf8')).pid as number;
    const oldPids = [readPid('cli-bridge.json'), readPid('sdk-iframe-port.json')];
    // Too recent for the browser to have written it out by itself.
    await desktop.shell.evaluate("localStorage.setItem('last-moment', 'kept')");

    await button('Restart to install v1.1.0').click();
    relaunchedPid = await vi.waitFor(() => {
      expect(oldPids).not.toContain(readPid('cli-bridge.json'));
      return readPid('cli-bridge.json');
    });
    expect(readlinkSync(`/proc/${relaunchedPid}/exe`)).toContain('/versions/1.1.0/');
    expect(desktop.output()).toContain('[shutdown] sdkIframe done');
    expect(await desktop.close({ keepsHome: true })).toBe(0);
    expect(oldPids.filter(isRunning)).toEqual([]);
    process.kill(relaunchedPid);
    await vi.waitUntil(() => !isRunning(relaunchedPid));
    relaunchedPid = undefined;

    await open();
    expect(await desktop.call('getAppVersion')).toBe('1.1.0');
    expect(await desktop.shell.evaluate("localStorage.getItem('last-moment')")).toBe('kept');
    expect(await desktop.call('safeDecryptLoad', 'kivoagent', 'test-key')).toEqual({
      ok: true,
      value: 'sk-kept',
    });
    await untilText('Remember the milk');
    await desktop.shell.locator(`[data-app="${appId}"]`).click();
    await (await findAppPage(desktop, appId)).getByRole('button', { name: 'Add one' }).waitFor();
  });

  test('a beta version that was put off is installed at quit', async () => {
    const stable = readFileSync(join(site.folder, stableFeed));
    await releaseTinyVersion(site.folder, '1.2.0-beta.1');
    writeFileSync(join(site.folder, stableFeed), stable);
    await desktop.answer('message-box', { button: 1 });
    await desktop.shell.evaluate("localStorage['kivo-theme-mode'] = 'light'");
    await reloadShell(desktop.shell);
    await button('Settings').click();
    await desktop.shell.getByRole('switch', { name: 'Beta versions' }).press('Space');
    await desktop.shell.getByRole('switch', { name: 'Beta versions', checked: true }).waitFor();
    await desktop.call('checkForUpdate');
    await button('Restart to install v1.2.0-beta.1').waitFor();
    await checkScreen(desktop, 'update-beta');
    expect(installed().current).toBe('1.1.0');
    expect(await desktop.close({ keepsHome: true })).toBe(0);
    expect(installed().current).toBe('1.2.0-beta.1');
  });
});

/** In a container nothing may reap an orphan, and a zombie has no executable. */
function isRunning(pid: number | undefined): boolean {
  try {
    return Boolean(readlinkSync(`/proc/${pid}/exe`));
  } catch {
    return false;
  }
}
