// Polls, prompts and installs through the channels, with real packages and real sources.
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type {
  Desktop,
  DesktopWindow,
  MessageBoxOptions,
} from '@kivostrell/desktop-runtime/interface';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { CheckResult, UpdateSource } from '../../contracts/install/update-state.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import { startMarketplace } from '../../testing/marketplace-service.ts';
import {
  sampleAppId as appId,
  readFiles,
  requestFor,
  sampleFiles,
  sha256,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { shellFrame } from '../../testing/shell-caller.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeMerge } from '../app-branch/ops.ts';
import { getActiveAppMode, resolveAppDir } from '../app-home/app-paths.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { beginWritingRun } from '../engine-bridge/runs/writing-run.ts';
import { buildInstallHooks } from '../install/install-hooks.ts';
import { installService } from '../install/install-service.ts';
import { pushToShell } from '../ipc/push.ts';
import { dispatchCall } from '../ipc/registry.ts';
import { installRelease } from '../marketplace/install-release.ts';
import { marketplacePorts } from '../marketplace/ports.ts';
import { start, subscriptions } from './entry.ts';
import { maybePromptUpdateForApp } from './launch-prompt.ts';
import { checkNow, startUpdateScheduler, stopUpdateScheduler } from './scheduler.ts';
import { requestFromSource } from './source-request.ts';

vi.mock('../ipc/push.ts');
start();
connectPorts(marketplacePorts, { subscriptions });

const githubSource = { type: 'github', repo: 'ada/apps', app_path: 'notes/app.json' } as const;

let userData: string;

beforeEach(async () => {
  ({ userData } = await useInstallFolders());
  getShellStorage().write('kivostrell-locale', 'zh');
  vi.mocked(pushToShell).mockClear();
});

const call = (name: string, request?: unknown) =>
  dispatchCall(shellFrame(), `app-update:${name}`, [request]);
const poll = async () => ((await call('check-now')) as { updates: CheckResult[] }).updates;
const pageOf = (mode: 'main' | 'branch', id = appId) =>
  readFiles(resolveAppDir(id, mode))['index.html'];
const readLineageFields = () => {
  const { meta, package_meta } = JSON.parse(
    readFiles(resolveAppDir(appId))['manifest.json'] ?? '{}',
  );
  return { meta, package_meta };
};
const packageOf = (version: string, manifest = {}, files = {}) =>
  zipOf(sampleFiles({ version, ...manifest }, files));

async function importApp(manifest: { id?: string; name?: string; update_source?: UpdateSource }) {
  const request = requestFor(packageOf('1.0.0', manifest), { installMode: 'main' });
  expect(await installService.installArtifact(request)).toMatchObject({ ok: true });
}

/** Opens the app, presses this button if an update is offered, and returns the boxes shown. */
async function openApp(label: string, id = appId): Promise<MessageBoxOptions[]> {
  const boxes: MessageBoxOptions[] = [];
  const message = async (box: MessageBoxOptions) => {
    boxes.push(box);
    return { button: Math.max(0, box.buttons?.indexOf(label) ?? 0) };
  };
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  await maybePromptUpdateForApp({ isDestroyed: false } as DesktopWindow, id);
  return boxes;
}

/** Answers the native question about a downgrade with its last button. */
function allowDowngrades(): void {
  const message = async ({ buttons = [] }: MessageBoxOptions) => ({ button: buttons.length - 1 });
  setDesktop({ dialogs: { message } } as unknown as Desktop);
}

/** A private repository. A number is served as that status, and null is never answered. */
async function startGitHub() {
  const files: Record<string, string | Buffer | number | null> = {};
  const tokens: (string | undefined)[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    tokens.push(headers.authorization);
    const file = files[url.replace('/raw/ada/apps/main/notes/', '')];
    if (file === null) return;
    if (file === undefined || headers.authorization !== 'Bearer s3cret') {
      response.writeHead(404).end();
    } else if (typeof file === 'number') response.writeHead(file).end();
    // Without a length, as some proxies send it.
    else response.writeHead(200, { 'transfer-encoding': 'chunked' }).end(file);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  vi.stubEnv('KIVOSTRELL_GITHUB_RAW_URL', `${origin}/raw`);
  vi.stubEnv('KIVOSTRELL_GITHUB_TOKEN', 's3cret');

  function release(version: string, declared = {}): void {
    const bytes = packageOf(version, {}, { 'photo.jpg': randomBytes(500_000) });
    const artifact_sha256 = sha256(bytes).toUpperCase();
    const manifest = { version, quarn_file: 'notes.kivo', artifact_sha256, ...declared };
    files['app.json'] = JSON.stringify(manifest);
    files[`notes.kivo?v=${version}`] = bytes;
  }
  return { origin, files, tokens, release };
}

/** Each installs version 1.0.0, and returns a function that releases another one. */
const sources = {
  async 'a folder'() {
    const path = join(userData, 'releases');
    await importApp({ update_source: { type: 'directory', path } });
    return (version: string, changelog: string) =>
      writeFiles(path, {
        'manifest.json': JSON.stringify({ id: appId, version, quarn_file: `${version}.kivo` }),
        'changelog.md': changelog,
        [`${version}.kivo`]: packageOf(version),
      });
  },
  async 'a private GitHub repository'() {
    const { files, release } = await startGitHub();
    await importApp({ update_source: githubSource });
    return (version: string, changelog: string) => {
      release(version);
      files['changelog.md'] = changelog;
    };
  },
  async 'the marketplace'() {
    const market = await startMarketplace();
    vi.stubEnv('KIVOSTRELL_MARKETPLACE_URL', market.url);
    const token = await market.signIn('ada');
    const steps: string[] = [];
    await installRelease(await market.publish(token), ({ message }) => steps.push(message));
    expect([steps[0], steps.at(-1)]).toEqual(['正在下载应用包', '安装完成']);
    return async (version: string, changelog: string) => {
      const { release_id } = await market.publish(token, { version }, { changelog });
      return { release_id };
    };
  },
};

test.each(Object.entries(sources))('an app follows %s and keeps its edits', async (name, setUp) => {
  const release = await setUp();
  await release('1.1.0', ' Faster. ');
  const [update, ...others] = await poll();
  expect([update?.remote_version, others]).toEqual(['1.1.0', []]);
  expect(await call('install', { update })).toMatchObject({ ok: true, installed_version: '1.1.0' });
  expect([pageOf('main'), pageOf('branch')]).toEqual(['v1.1.0', 'v1.1.0']);
  const progress = vi
    .mocked(pushToShell)
    .mock.calls.flatMap(([channel, event]) => (channel === 'app-update:progress' ? [event] : []));
  const downloaded = { app_id: appId, step: 'download' };
  expect(progress).toEqual([
    ...(name === 'the marketplace' ? [{ ...downloaded, percent: 100 }] : []),
    ...(name === 'a private GitHub repository' ? [downloaded] : []),
    { app_id: appId, step: 'install' },
    { app_id: appId, step: 'ended' },
  ]);
  expect(await poll()).toEqual([]);

  writeFiles(resolveAppDir(appId), { 'index.html': 'my edit' });
  const changedSource = await release('1.2.0', 'x'.repeat(900));
  await poll();
  expect(await openApp('更新')).toMatchObject([
    {
      message: 'Sample 有新版本',
      detail: `当前版本：1.1.0\n最新版本：1.2.0\n\n更新内容：\n${'x'.repeat(800)}`,
    },
    { message: 'Sample 更新完成', detail: expect.stringMatching(/^已更新到 1.2.0\n/) },
  ]);
  expect([pageOf('main'), pageOf('branch')]).toEqual(['v1.2.0', 'my edit']);
  expect(getActiveAppMode(appId)).toBe('main');
  expect(pushToShell).toHaveBeenCalledWith('app-update:installed', {
    app_id: appId,
    version: '1.2.0',
  });
  expect(subscriptions.read(appId)).toMatchObject({
    installed_version: '1.2.0',
    update_source: changedSource ?? {},
  });
  expect(await openApp('更新')).toEqual([]);
  expect(Object.keys(readFiles(join(userData, '.kivostrell/update-staging')))).toEqual([]);
});

test('a release that came out since the check is not offered again after its install', async () => {
  const path = join(userData, 'releases');
  await importApp({ update_source: { type: 'directory', path } });
  const release = (version: string) =>
    writeFiles(path, {
      'manifest.json': JSON.stringify({ id: appId, version, quarn_file: 'notes.kivo' }),
      'notes.kivo': packageOf(version),
    });
  release('1.1.0');
  const [update] = await poll();
  release('1.2.0');
  expect(await call('install', { update })).toMatchObject({ ok: true, installed_version: '1.2.0' });
  expect(await poll()).toEqual([]);
});

test('a merge or an import that changes the release corrects which updates are new', async () => {
  const release = await sources['the marketplace']();
  await release('1.1.0', '');
  const merge = () => executeMerge(buildAppLayoutForBranchOps(appId), buildMergeOpsDeps(appId));
  const [update] = await poll();
  writeFiles(resolveAppDir(appId), { 'index.html': 'my edit' });
  const { update_source: sourceBefore } = subscriptions.read(appId) ?? {};
  await call('install', { update });
  expect(await poll()).toEqual([]);

  // The edits are based on version 1.0.0.
  await merge();
  const [older] = await poll();
  expect(older).toMatchObject({ installed_version: '1.0.0', remote_version: '1.1.0' });
  expect(subscriptions.read(appId)?.update_source).toEqual(sourceBefore);

  const hooks = { ...buildInstallHooks(), confirmReplacement: () => true };
  const newer = packageOf('2.0.0', readLineageFields());
  expect(await installService.installArtifact(requestFor(newer, { hooks }))).toMatchObject({
    app_id: appId,
  });
  expect(await poll()).toEqual([]);
  allowDowngrades();
  await call('install', { update: older });
  expect([pageOf('main'), pageOf('branch')]).toEqual(['v1.1.0', 'v2.0.0']);
  await merge();
  expect([await poll(), subscriptions.read(appId)?.installed_version]).toEqual([[], '2.0.0']);
});

test('an older copy that the user imports is not offered the release that it replaced', async () => {
  const release = await sources['the marketplace']();
  await release('1.1.0', '');
  const [update] = await poll();
  await call('install', { update });

  const hooks = { ...buildInstallHooks(), confirmReplacement: () => true };
  allowDowngrades();
  const improved = packageOf('1.0.0', readLineageFields(), {
    'index.html': 'improved by a friend',
  });
  await installService.installArtifact(requestFor(improved, { hooks, installMode: 'main' }));
  expect([await poll(), await openApp('更新'), pageOf('main')]).toEqual([
    [],
    [],
    'improved by a friend',
  ]);
  await release('1.2.0', '');
  expect(await poll()).toMatchObject([{ installed_version: '1.0.0', remote_version: '1.2.0' }]);
});

test('a withdrawn release is no longer offered, once a check or a download has found it missing', async () => {
  const market = await startMarketplace();
  vi.stubEnv('KIVOSTRELL_MARKETPLACE_URL', market.url);
  const token = await market.signIn('ada');
  await installRelease(await market.publish(token));
  const attempts = { '1.1.0': poll, '1.2.0': () => openApp('更新') };
  for (const [version, attempt] of Object.entries(attempts)) {
    const { family_id } = await market.publish(token, { version });
    await poll();
    expect(await openApp('稍后'), version).toHaveLength(1);
    await market.request('DELETE', `/api/marketplace/families/${family_id}`, token);
    await attempt();
    expect(subscriptions.read(appId)?.last_check_error, version).toMatch(/HTTP 404/);
    expect(await openApp('更新'), version).toEqual([]);
  }
});

test('an app in a relocated apps folder is subscribed too', async () => {
  vi.stubEnv('KIVOSTRELL_APPS_ROOT', join(userData, 'elsewhere'));
  onTestFinished(() => void vi.stubEnv('KIVOSTRELL_APPS_ROOT', undefined));
  (await sources['a folder']())('1.1.0', '');
  subscriptions.remove(appId);
  expect(await poll()).toMatchObject([{ app_id: appId }]);
});

test('a skip silences exactly one version, and "later" none', async () => {
  const release = await sources['a folder']();
  release('1.0.0.1', '');
  await poll();
  const both = await Promise.all([openApp('稍后'), openApp('稍后')]);
  expect(both.flat()).toMatchObject([{ detail: expect.stringContaining('无更新说明') }]);
  expect(await openApp('跳过')).toHaveLength(1);
  expect([await poll(), await openApp('更新')]).toEqual([[], []]);

  release('v1.1.0-beta.1', '');
  expect([await poll(), await openApp('稍后')].map((list) => list.length)).toEqual([1, 1]);
  for (const version of ['__proto__', '1'.repeat(65), '']) {
    expect(await call('skip', { app_id: appId, version }), version).toMatchObject({ ok: false });
  }
  expect(await call('skip', { app_id: appId, version: 'v1.1.0-beta.1' })).toEqual({ ok: true });
  expect([await openApp('更新'), pageOf('main')]).toEqual([[], 'v1.0.0']);
});

test('an update waits until the agent that changes the app is done', async () => {
  const release = await sources['a folder']();
  await release('1.1.0', '');
  await poll();
  const stop = new AbortController();
  const run = await beginWritingRun(appId, 'run', stop);
  expect([await openApp('更新'), stop.signal.aborted]).toEqual([[], false]);
  await run.settle('commit');
  expect(await openApp('稍后')).toHaveLength(1);
});

test("a source that fails is recorded, and the other apps' checks go on", async () => {
  const { files, origin } = await startGitHub();
  (await sources['a folder']())('1.1.0', '');
  const folder = (name: string, content: Record<string, string>): UpdateSource => {
    writeFiles(join(userData, name), content);
    return { type: 'directory', path: join(userData, name) };
  };
  const github = (name: string, content?: string | number): UpdateSource => {
    if (content) files[name] = content;
    return { ...githubSource, app_path: `notes/${name}` };
  };
  const variant = { family_id: 'f', variant_id: 'v', release_id: 'r' };
  const outside = '{"version":"2.0.0","quarn_file":"../releases/1.1.0.kivo"}';
  const cases: [UpdateSource, RegExp][] = [
    [github('missing'), /HTTP 404.*private.*KIVOSTRELL_GITHUB_TOKEN/],
    [github('down', 503), /^GitHub returned HTTP 503$/],
    [github('text', 'not json'), /not valid JSON/],
    [github('bare', '{}'), /missing string `version`/],
    [github('outside', outside), /invalid repository path/],
    [folder('missing', {}), /^source directory not found/],
    [folder('text', { 'manifest.json': 'not json' }), /^no valid manifest/],
    [folder('bare', { 'manifest.json': '{}' }), /has no version$/],
    [folder('outside', { 'manifest.json': outside }), /^no .kivo artifact/],
    [{ type: 'marketplace', base_url: origin, ...variant }, /^marketplace returned HTTP 404$/],
  ];
  for (const [index, [source]] of cases.entries()) {
    subscriptions.recordInstall(`broken${index}`, '1.0.0', source);
  }
  expect(await poll()).toMatchObject([{ app_id: appId }]);
  for (const [index, [, error]] of cases.entries()) {
    expect(subscriptions.read(`broken${index}`)?.last_check_error).toMatch(error);
  }
  expect(JSON.stringify(subscriptions.list())).not.toContain('s3cret');

  files.silent = null;
  const read = (response: Response) => response.text();
  const request = requestFromSource(`${origin}/raw/ada/apps/main/notes/silent`, read, {
    timeoutMs: 50,
  });
  await expect(request).rejects.toThrow('fetch timed out after 50ms');
});

test('a failed update says why and leaves every app as it was', async () => {
  const { files, origin, release, tokens } = await startGitHub();
  await importApp({ update_source: githubSource });
  await importApp({ id: 'app.local.bank' });
  const before = readFiles(join(userData, 'apps'));
  const unchecked = { artifact_sha256: undefined };
  const greedy = packageOf('1.1.0', {
    capabilities: ['host.process.spawn'],
    binaries: [{ name: 'git', source: 'system' }],
  });
  const cases: [object, string | Buffer | number | undefined, RegExp | undefined][] = [
    [{}, 404, /^download failed: HTTP 404 Not Found/],
    [{}, '', /^download failed: downloaded artifact is empty/],
    [{}, 'tampered', /^sha256 mismatch: expected [0-9A-F]{64}, got [0-9a-f]{64}/],
    [unchecked, packageOf('1.0.0'), /^the source offers 1.1.0, but its package holds 1.0.0/],
    [unchecked, 'no package', /^install pipeline rejected: E_VALIDATION/],
    // There is no shell here that could approve the new capability.
    [unchecked, greedy, undefined],
    [{ id: 'app.local.bank' }, undefined, /another installed app/],
    [{ id: 'Bank' }, undefined, /another installed app/],
  ];
  for (const [declared, served, error] of cases) {
    release('1.1.0', declared);
    if (served !== undefined) files['notes.kivo?v=1.1.0'] = served;
    await poll();
    const [, failure] = await openApp('更新');
    const stored = subscriptions.read(appId)?.last_check_error;
    if (error) {
      const detail = expect.stringMatching(error);
      expect(failure).toMatchObject({ type: 'error', message: 'Sample 更新失败', detail });
      expect(stored).toMatch(error);
    } else expect([failure, stored], 'a "no" is no error').toEqual([undefined, null]);
    expect(readFiles(join(userData, 'apps'))).toEqual(before);
    expect(readFiles(join(userData, '.kivostrell/update-staging'))).toEqual({});
  }

  const [update] = await poll();
  await call('install', { update: { ...update, download_url: `${origin}/raw-elsewhere` } });
  expect(tokens.at(-1)).toBeUndefined();
  expect(await call('install', { update: { ...update, app_id: 'app.local.bank' } })).toMatchObject({
    error: expect.stringContaining('is not subscribed'),
  });
});

describe("the source's app id", () => {
  test('takes over the subscription of a legacy id', async () => {
    (await startGitHub()).release('1.1.0', { id: appId });
    subscriptions.recordInstall('notes', '1.0.0', githubSource);
    const [update] = await poll();
    expect(await call('install', { update })).toMatchObject({ ok: true, app_id: appId });
    expect(Object.keys(subscriptions.list())).toEqual([appId]);
  });

  test('does not take an app away from the data that it has saved', async () => {
    const { release } = await startGitHub();
    await importApp({ update_source: githubSource });
    // The single-file packages of older versions have short ids.
    const manifest = { id: 'notes', version: '1.0.0', update_source: githubSource };
    await installService.installLegacy({ html: 'v1.0.0', manifest }, 'preset');
    release('1.1.0', { id: 'com.ada.notes' });
    for (const update of await poll()) {
      const { app_id } = update;
      expect(await call('install', { update })).toMatchObject({ ok: true, app_id });
      expect(pageOf('main', app_id), app_id).toBe('v1.1.0');
      expect(readFiles(resolveAppDir(app_id, 'main'))['manifest.json']).toContain(`"${app_id}"`);
    }
    expect([Object.keys(subscriptions.list()), await poll()]).toEqual([[appId, 'notes'], []]);
  });

  test('is ignored by an app that was installed beside another of that id', async () => {
    await importApp({ name: 'Diary' });
    const release = await sources['the marketplace']();
    const [id = ''] = Object.keys(subscriptions.list());
    await release('1.1.0', '');
    await poll();
    await openApp('更新', id);
    expect([pageOf('main'), pageOf('main', id)]).toEqual(['v1.0.0', 'v1.1.0']);
  });
});

test('an update that is committed stays a success when its record cannot be written', async () => {
  (await sources['a folder']())('1.1.0', '');
  const [update] = await poll();
  const { installArtifact } = installService;
  vi.spyOn(installService, 'installArtifact').mockImplementationOnce((request) => {
    const file = join(userData, '.kivostrell/app-update-state.json');
    rmSync(file);
    writeFiles(file, { 'in-the-way': '' });
    return installArtifact(request);
  });
  expect(await call('install', { update })).toMatchObject({ ok: true });
  expect(pushToShell).toHaveBeenCalledWith('app-update:installed', expect.anything());
});

test('polls run 5 s after start and then every 10 hours, one at a time', async () => {
  (await sources['a folder']())('1.1.0', '');
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const [replaced, onUpdatesAvailable] = [vi.fn(), vi.fn()];
  const nextPoll = () => new Promise((resolve) => onUpdatesAvailable.mockImplementation(resolve));
  startUpdateScheduler({ onUpdatesAvailable: replaced });
  startUpdateScheduler({ onUpdatesAvailable });
  expect(vi.getTimerCount()).toBe(2);

  for (const delayMs of [5000, 10 * 3_600_000 - 5000]) {
    const startedAt = vi.mocked(console.log).mock.calls.length;
    await vi.advanceTimersByTimeAsync(delayMs - 1);
    expect(vi.mocked(console.log).mock.calls).toHaveLength(startedAt);
    const found = nextPoll();
    vi.advanceTimersByTime(1);
    expect(await checkNow()).toEqual({ ok: true, inFlight: true });
    expect(await found).toMatchObject([{ app_id: appId }]);
  }
  stopUpdateScheduler();
  expect([vi.getTimerCount(), replaced.mock.calls]).toEqual([0, []]);
});
