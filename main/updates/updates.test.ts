// The controller against a real release folder. macOS is played by fake tools.
import { createHash, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop, MessageBoxOptions } from '@kivostrell/desktop-runtime/interface';
import { UpdateClient } from '@kivostrell/desktop-runtime/updates/client';
import { formatFeed, type UpdateInfo } from '@kivostrell/desktop-runtime/updates/feed';
import { publicKeyOf, signFeed } from '@kivostrell/desktop-runtime/updates/signature';
import { VersionedInstaller } from '@kivostrell/desktop-runtime/updates/versioned-installer';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type FakeTool, fakeProcess, fakeTools } from '../../testing/fake-tools.ts';
import {
  createTinyInstallation,
  type ReleaseSite,
  releaseTinyVersion,
  startReleaseSite,
} from '../../testing/release-site.ts';
import { writeFiles } from '../../testing/sample-package.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import { start as startEngineBridge } from '../engine-bridge/entry.ts';
import { pushToShell } from '../ipc/push.ts';
import { UpdateController } from './controller.ts';
import { getShipItCacheFolder, getUpdaterCacheFolder } from './installation.ts';
import { maybeCleanShipItCache, unloadLegacyLaunchAgent } from './mac/clean-up.ts';
import { maybeRecoverPendingShipItInstallOnStartup } from './mac/recovery.ts';
import { updatePorts } from './ports.ts';
import { createUpdateClient } from './update-client.ts';

vi.mock('../core/app-version.ts', () => ({ getAppVersion: () => '2.1.2' }));
vi.mock('../core/packaged.ts', () => ({ isPackaged: () => true }));
vi.mock('../ipc/push.ts');
vi.mock('../shell-window/application-menu.ts');

let home: string;
let site: ReleaseSite;
let boxes: MessageBoxOptions[];
/** What has happened to the running program, in order. */
let steps: string[];

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'updates-'));
  site = await startReleaseSite(join(home, 'releases'));
  for (const name of ['HOME', 'KIVOSTRELL_USER_DATA_DIR', 'XDG_CACHE_HOME', 'XDG_DOWNLOAD_DIR']) {
    vi.stubEnv(name, name === 'XDG_DOWNLOAD_DIR' ? join(home, 'Downloads') : home);
  }
  vi.stubEnv('KIVOSTRELL_UPDATE_URL', site.url);
  [boxes, steps] = [[], []];
  const record = (step: string) => async () => void steps.push(step);
  setDesktop({
    // The last button declines.
    dialogs: { message: async (box: MessageBoxOptions) => boxes.push(box) && { button: 1 } },
    openPath: record('open'),
    shutDown: record('browser'),
    quit: record('quit'),
  } as unknown as Desktop);
  connectPorts(updatePorts, { awaitFullShutdown: record('services') });
  vi.spyOn(process, 'kill').mockImplementation((pid) => Boolean(steps.push(`kill ${pid}`)) as true);
  vi.spyOn(process, 'exit').mockImplementation(record('exit') as never);
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.mocked(pushToShell).mockClear();
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  await site.close();
  rmSync(home, { recursive: true, force: true });
});

const pushed = () => vi.mocked(pushToShell).mock.calls.map(([channel]) => channel);

/** Checks, and waits for the download to end. */
async function download(controller: UpdateController): Promise<void> {
  expect(await controller.checkManually()).toMatchObject({ ok: true, hasUpdate: true });
  await vi.waitUntil(() => controller.state.progress === null);
}

test("the feed is requested through the system's proxy", async () => {
  const resolveProxy = vi.fn(async () => 'PROXY 127.0.0.1:1');
  setDesktop({ defaultSession: { resolveProxy } } as unknown as Desktop);
  for (const name of Object.keys(process.env)) if (/_proxy$/i.test(name)) vi.stubEnv(name, '');
  vi.stubEnv('KIVOSTRELL_UPDATE_URL', 'https://updates.invalid');
  startEngineBridge();
  await expect(createUpdateClient().check('latest')).rejects.toThrow();
  expect(resolveProxy).toHaveBeenCalledWith('https://updates.invalid/latest-linux.yml');
});

test('with a built-in key, only a feed that it has signed is trusted', async () => {
  const { privateKey } = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  });
  vi.stubEnv('KIVOSTRELL_UPDATE_KEY', publicKeyOf(privateKey));
  const feed = { version: '3.0.0', files: [{ url: 'a.tar.gz', sha512: 'abc' }] };
  const signed = signFeed(feed, privateKey);
  const check = (served: UpdateInfo) => {
    writeFiles(site.folder, { 'latest-linux.yml': formatFeed(served) });
    return createUpdateClient().check('latest');
  };
  expect(await check(signed)).toMatchObject(feed);
  const changed = { ...signed, files: [{ url: 'a.tar.gz', sha512: 'evil' }] };
  for (const forged of [feed, changed, { ...signed, version: '4.0.0' }]) {
    await expect(check(forged)).rejects.toThrow('UNSIGNED_FEED');
  }
});

describe('with versions side by side', () => {
  function install() {
    const { installation, program } = createTinyInstallation(home, '2.1.2');
    const installer = new VersionedInstaller(program, { args: ['--flag'], env: {} });
    const client = new UpdateClient({ ...createUpdateClient().options, installer });
    const current = () => readFileSync(join(installation, 'current'), 'utf8').trim();
    return { controller: new UpdateController(client), current, versions: join(program, '..') };
  }

  test.each(['2.1.2', '2.1.1', '2.1.2-beta.1', 'banana'])(
    '%s is not an upgrade',
    async (version) => {
      const cache = getUpdaterCacheFolder();
      writeFiles(cache, { 'pending/old': '', 'update.zip': '' });
      writeFiles(site.folder, { 'latest-linux.yml': `version: ${version}` });
      const { controller } = install();
      expect(await controller.checkManually()).toMatchObject({ ok: true, hasUpdate: false });
      await expect.poll(() => readdirSync(cache)).toEqual(['update.zip']);
      expect(pushed()).toEqual([]);
      await controller.clearPending('manual-clear-bad-update-cache');
      expect(readdirSync(cache)).toEqual([]);
    },
  );

  test('a slow check blocks a second one, times out, and still downloads once', async () => {
    await releaseTinyVersion(site.folder, '2.1.10');
    const answer = Promise.withResolvers<void>();
    const feed = readFileSync(join(site.folder, 'latest-linux.yml'));
    site.overrides.set('latest-linux.yml', () => answer.promise.then(() => new Response(feed)));
    const { controller } = install();
    for (let round = 0; round < 2; round++) {
      vi.useFakeTimers({ toFake: ['setTimeout'] });
      const slow = controller.checkManually();
      vi.advanceTimersByTime(30_000).useRealTimers();
      expect(await controller.checkManually()).toEqual({
        ok: false,
        error: 'another check is still running',
      });
      expect(await slow).toEqual({ ok: false, error: 'no response within 30 s' });
    }
    answer.resolve();
    await expect.poll(() => controller.pendingVersion).toBe('2.1.10');
    expect(site.requests.filter((name) => name.endsWith('.tar.gz'))).toHaveLength(1);
  });

  test('a failed download, or one that cannot run here, keeps the version that was ready', async () => {
    const { controller, current } = install();
    await releaseTinyVersion(site.folder, '3.0.0');
    await download(controller);
    rmSync(await releaseTinyVersion(site.folder, '4.0.0'));
    await download(controller);
    expect(pushed().slice(-2)).toEqual(['update-available', 'update-download-error']);
    await releaseTinyVersion(site.folder, '5.0.0', false);
    await download(controller);
    expect(pushed().slice(-2)).toEqual(['update-progress', 'update-download-error']);
    const detail = 'Check for updates again later, in the settings.';
    expect(boxes).toContainEqual(expect.objectContaining({ detail }));
    controller.installOnQuit();
    expect(current()).toBe('3.0.0');
  });

  test('the user reads what to do about a failure, not the error', async () => {
    const { controller } = install();
    await releaseTinyVersion(site.folder, '3.0.0');
    const noSpace = Object.assign(new Error('ENOSPC: no space left'), { code: 'ENOSPC' });
    vi.spyOn(VersionedInstaller.prototype, 'stage').mockRejectedValue(noSpace);
    await download(controller);
    const detail = 'The disk is full. Free some space and try again.';
    expect(boxes).toContainEqual(expect.objectContaining({ detail }));
    expect(pushToShell).toHaveBeenLastCalledWith('update-download-error', detail);

    await site.close();
    const error = 'There is no connection to the update server. Check your network.';
    expect(await controller.checkManually()).toEqual({ ok: false, error });
  });

  test('the install ends services, browser and descendants in order, and only once', async () => {
    const children: Record<string, string> = { [process.pid]: '11\n12\n', 11: '21\n', 12: '21\n' };
    const { detached } = fakeTools({ pgrep: (_flag, pid = '') => children[pid] });
    const { controller, current, versions } = install();
    await controller.quitAndInstall();
    expect(steps).toEqual([]);

    await releaseTinyVersion(site.folder, '3.0.0');
    await download(controller);
    await Promise.all([controller.quitAndInstall(), controller.quitAndInstall()]);
    expect(steps).toEqual(['services', 'browser', 'kill 21', 'kill 12', 'kill 11', 'exit']);
    expect(current()).toBe('3.0.0');
    expect(detached.mock.calls).toEqual([[join(versions, '3.0.0', 'start'), ['--flag'], {}]]);
  });

  test('if the hand-off fails, the old version starts again', async () => {
    const { detached } = fakeTools({});
    const { controller, versions } = install();
    await releaseTinyVersion(site.folder, '3.0.0');
    await download(controller);
    rmSync(join(versions, '3.0.0'), { recursive: true });
    await controller.quitAndInstall();
    expect(detached.mock.calls.map(([program]) => program)).toEqual([
      join(versions, '2.1.2/start'),
    ]);
  });
});

describe('on macOS', () => {
  const bundle = '/Applications/KivoStrell.app';
  const image = 'a disk image';
  const imageName = 'KivoStrell-3.0.0-arm64.dmg';
  const sha512 = (text: string) => createHash('sha512').update(text).digest('base64');

  function playMac({ team = 'OURS', bundleId = 'ours', feed = {}, tools = {} } = {}) {
    fakeProcess({
      platform: 'darwin',
      arch: 'arm64',
      execPath: `${bundle}/Contents/Resources/bin/node`,
    });
    const contents = { 'KivoStrell-3.0.0-arm64-mac.zip': 'an archive', [imageName]: image };
    const files = Object.entries(contents).map(([url, text]) => ({ url, sha512: sha512(text) }));
    const entry = JSON.stringify({ version: '3.0.0', files, ...feed });
    writeFiles(site.folder, { ...contents, 'latest-mac.yml': entry });
    const PlistBuddy: FakeTool = (_flag, command = '', plist = '') => {
      const key = command.replace('Print :', '');
      if (key === 'CFBundleShortVersionString') return '3.0.0';
      if (key === 'CFBundleIdentifier') return plist.startsWith(bundle) ? 'ours' : bundleId;
      return new RegExp(`${key}</key><string>(.*?)<`).exec(readFileSync(plist, 'utf8'))?.[1];
    };
    const faked = fakeTools({
      PlistBuddy,
      ditto: (...args) => writeFiles(args[3] ?? '', { 'KivoStrell.app/Contents/Info.plist': '' }),
      codesign: (...args) => `TeamIdentifier=${args.at(-1) === bundle ? 'OURS' : team}`,
      ...tools,
    });
    return { controller: new UpdateController(createUpdateClient()), ...faked };
  }

  async function migrate(): Promise<UpdateController> {
    const { controller } = playMac({ team: 'THEIRS' });
    await download(controller);
    return controller;
  }

  test.each([
    [{ team: 'THEIRS' }, 'team-id-changed', true],
    [{ team: 'THEIRS', feed: { targetTeamId: 'OURS' } }, 'team-id-changed', true],
    [{ team: 'not set' }, 'signature-unverified', true],
    [{ bundleId: 'renamed' }, 'bundle-id-changed', true],
    [{ feed: { metadata: { targetTeamId: 'THEIRS' } } }, 'team-id-changed', false],
  ])('%j is installed by hand', async (release, reason, isDownloaded) => {
    const { controller, detached } = playMac(release);
    await download(controller);
    expect(controller.state).toMatchObject({
      pendingVersion: null,
      manualMigration: { version: '3.0.0', reason, dmgUrl: site.url + imageName },
    });
    expect(site.requests.some((name) => name.endsWith('.zip'))).toBe(isDownloaded);
    controller.installOnQuit();
    await controller.quitAndInstall();
    const warnings = boxes.filter(({ type }) => type === 'warning');
    expect(warnings.map(({ message }) => message)).toEqual(
      Array(2).fill('v3.0.0 has to be installed by hand'),
    );
    expect([steps, detached.mock.calls]).toEqual([[], []]);
  });

  test('the installer is fetched once, and again after the user has deleted it', async () => {
    const { migration } = await migrate();
    const fetches = () => site.requests.filter((name) => name === imageName).length;
    await expect(migration.openInstaller()).rejects.toThrow('has not been downloaded');
    const [state] = await Promise.all([
      migration.downloadInstaller(),
      migration.downloadInstaller(),
    ]);
    const filePath = join(home, 'Downloads', imageName);
    expect(state?.download).toEqual({ state: 'opened', progress: 100, filePath });
    await migration.downloadInstaller();
    expect([fetches(), steps]).toEqual([1, ['open', 'open']]);
    rmSync(filePath);
    await migration.downloadInstaller();
    expect([fetches(), readFileSync(filePath, 'utf8')]).toEqual([2, image]);
  });

  test("a bad installer is never opened, and the user's own file stays", async () => {
    const { migration } = await migrate();
    writeFiles(join(home, 'Downloads'), { [imageName]: 'mine' });
    const typed = (type: string, body: string) => () =>
      new Response(body, { headers: { 'content-type': type } });
    const cases: [() => Response, string][] = [
      [typed('application/x-apple-diskimage; x=1', 'tampered'), 'sha512 checksum mismatch'],
      [typed('text/html', image), 'unexpected content type text/html'],
      [typed('binary/octet-stream', ''), 'invalid content length 0'],
      [() => Response.redirect(new URL('../elsewhere.dmg', site.url)), 'not a permitted address'],
    ];
    for (const [answer, error] of cases) {
      site.overrides.set(imageName, answer);
      const state = await migration.downloadInstaller();
      expect(state?.download.state).toBe('error');
      expect(console.warn).toHaveBeenLastCalledWith(
        expect.any(String),
        expect.stringContaining(error),
      );
    }
    expect(steps).toEqual([]);
    expect(readdirSync(join(home, 'Downloads'))).toEqual([imageName]);
    expect(readFileSync(join(home, 'Downloads', imageName), 'utf8')).toBe('mine');
  });

  test('a verified update kills stale processes and hands over; a failed swap is retried once', async () => {
    const rows = [
      `${process.pid} 1 ${bundle}/Contents/Resources/bin/node`,
      `  31 1 ${bundle}/Contents/Frameworks/handler --flag`,
      `32 1 /usr/bin/node ${home}/sdk-iframe/server.js`,
      `33 1 echo ${bundle}/Contents/MacOS/KivoStrell`,
      `34 1 ${bundle}/Contents/whose-id-is-reused`,
      ` 0 1 ${bundle}/Contents/bad-pid`,
    ];
    const ps: FakeTool = (flag, pid) => {
      if (flag === '-axo') return rows.join('\n');
      return pid === '34'
        ? '34 1 /bin/other'
        : rows.find((row) => row.trim().startsWith(`${pid} `));
    };
    const { controller, detached } = playMac({ tools: { ps } });
    await download(controller);
    await controller.quitAndInstall();
    expect(steps).toEqual(['services', 'browser', 'kill 31', 'kill 32', 'exit']);
    const cache = getShipItCacheFolder();
    const shipIt = `${bundle}/Contents/Frameworks/Squirrel.framework/Resources/ShipIt`;
    const handOver = ['me.kivostrell.desktop.ShipIt', join(cache, 'ShipItState.plist')];
    const fallback = join(cache, 'kivostrell-shipit-fallback');
    expect(detached.mock.calls.map(([program, args]) => [program, ...args])).toEqual([
      [
        '/bin/sh',
        `${fallback}.sh`,
        `${process.pid}`,
        shipIt,
        ...handOver,
        bundle,
        '3.0.0',
        `${fallback}.log`,
      ],
      [shipIt, ...handOver],
    ]);

    expect(await maybeRecoverPendingShipItInstallOnStartup()).toBe(true);
    expect(await maybeRecoverPendingShipItInstallOnStartup()).toBe(false);
    expect(steps.filter((step) => step === 'quit')).toHaveLength(1);
  });

  test('a quit while the ready version is unpacked again installs no partial copy', async () => {
    let whileUnpacking = () => {};
    const ditto: FakeTool = (...args) => {
      writeFiles(args[3] ?? '', { 'KivoStrell.app/Contents/Info.plist': '' });
      whileUnpacking();
    };
    const { controller, detached } = playMac({ tools: { ditto } });
    await download(controller);
    whileUnpacking = () => controller.installOnQuit();
    await download(controller);
    expect([detached.mock.calls, controller.pendingVersion]).toEqual([[], '3.0.0']);
  });

  test('a copy outside /Applications does not update itself', async () => {
    const { controller } = playMac();
    fakeProcess({ execPath: '/Volumes/Image/KivoStrell.app/Contents/Resources/bin/node' });
    await controller.checkAtStart();
    expect(await controller.checkManually()).toEqual({
      ok: false,
      error: expect.stringContaining('runs from /Volumes/Image/KivoStrell.app'),
    });
    expect(site.requests).toEqual([]);
  });

  test.each([
    [{ 'ShipItState.plist': '<key>bundleFormat</key>', shipit_stderr: 'swap\nfailed' }, true],
    [{ 'update.1/A.app/Contents/Info.plist': '' }, true],
    [{ 'ShipItState.json': '{}' }, false],
    [{ 'ShipIt_stderr.log': 'the Swap has FAILED' }, false],
    [{ 'update.1/A.app/Contents/half': '' }, false],
  ])("ShipIt's cache with %j stays: %s", async (files, stays) => {
    playMac();
    writeFiles(getShipItCacheFolder(), files);
    await maybeCleanShipItCache();
    expect(existsSync(getShipItCacheFolder())).toBe(stays);
  });

  test('the former launch agent is unloaded before it is removed', async () => {
    const plist = 'Library/LaunchAgents/me.kivostrell.desktop.updater.plist';
    playMac({
      tools: { launchctl: (_verb: string, file: string) => steps.push(`${existsSync(file)}`) },
    });
    writeFiles(home, { [plist]: '', '.kivostrell/runtime/updater-trigger': '' });
    writeFileSync(join(home, '.kivostrell/runtime/other'), '');
    await unloadLegacyLaunchAgent();
    expect([steps, existsSync(join(home, plist))]).toEqual([['true'], false]);
    expect(readdirSync(join(home, '.kivostrell/runtime'))).toEqual(['other']);
  });
});
