import { existsSync, readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readDnaRegistry } from '../../contracts/identity-db/registry.ts';
import { coexistingId } from '../../contracts/publish/install-decision.ts';
import { APP_NAMES_STORAGE_KEY } from '../../contracts/shell-storage.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import {
  sampleAppId as appId,
  readFiles,
  requestFor,
  sampleFiles,
  sha256,
  withoutFile,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { findAnswer, REACHES_FOLDERS, RUNS_PROGRAMS, storeAnswer } from '../app-access/answers.ts';
import { getAppBranchFreshnessState } from '../app-branch/freshness.ts';
import { readMeta } from '../app-branch/meta.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { closeAppIndex, loadAllAppIndex } from '../app-index/index-database.ts';
import { scanAppsIndex } from '../app-index/scanner.ts';
import { getShadowEntry, removeShadowEntry } from '../app-index/shadow-registry.ts';
import { setDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import { readRuntimeState, writeRuntimeState } from '../runtime/runtime-state-store.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { APP_MCP_SIDECAR } from './app-mcp.ts';
import { whenArchived } from './archive.ts';
import { recoverInstalls, restoreToolRegistry } from './entry.ts';
import type { InstallHooks } from './hooks.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { type InstallRequest, installService } from './install-service.ts';
import { getAppStateDir } from './lifecycle-state.ts';
import { runUpgradeHandler } from './upgrade-handler.ts';

vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof import('node:fs/promises')>();
  return { ...real, rename: vi.fn(real.rename) };
});

type Options = Partial<InstallRequest> & { files?: Record<string, string | Uint8Array> };

function install(manifest: Record<string, unknown>, { files, hooks, ...options }: Options = {}) {
  const allHooks = { ...buildInstallHooks(), confirmReplacement: () => true, ...hooks };
  const meta = { dna_id: 'sample', variant_id: 'ours' };
  const bytes = zipOf(sampleFiles({ meta, ...manifest }, files));
  return installService.installArtifact(requestFor(bytes, { ...options, hooks: allHooks }));
}

const container = (id = appId) => readFiles(getAppContainerDir(id));
const pages = () => [container()['main/index.html'], container()['branch/index.html']];
const edit = (page = 'edited') => writeFiles(resolveAppDir(appId), { 'index.html': page });
const intervals = () =>
  getRuntimeJobScheduler()
    .list()
    .map(({ intervalMs }) => intervalMs);
const cancelled = { error: { code: 'E_CONFLICT_USER_CANCEL' } };
const listNotes = { name: 'list_notes', kind: 'read', mcp_instruction: 'Lists the notes.' };
const every = (intervalSec: number) => ({ type: 'schedule', intervalSec });
const handlers = (lifecycle: object, ...triggers: object[]) => ({
  'handlers.json': JSON.stringify({ format_version: 2, tools: [], lifecycle, wake: { triggers } }),
});

/** Fails after the standard hook has registered everything. */
const failsLast: InstallHooks = {
  async onInstalled(...args) {
    await buildInstallHooks().onInstalled?.(...args);
    throw new Error('boom');
  },
};

function failRename(code: string, when: (source: string) => boolean): void {
  const real = vi.mocked(rename).getMockImplementation() as typeof rename;
  vi.mocked(rename).mockImplementation((from, to) =>
    when(String(from)) ? Promise.reject(Object.assign(new Error(code), { code })) : real(from, to),
  );
  onTestFinished(() => void vi.mocked(rename).mockImplementation(real));
}

test('a new package lands in the branch copy and is registered under its install id', async () => {
  const { stagingRoot } = await useInstallFolders();
  failRename('EXDEV', (source) => /\.install-[^/\\]+$/.test(source));
  const id = 'app.local.notes';
  const result = await install({ exports: [listNotes] }, { targetAppId: ' notes ' });
  expect(result).toMatchObject({ state: 'installed', app_id: id, registry_rev: 1 });

  const branch = resolveAppDir(id);
  expect(readdirSync(getAppContainerDir(id))).toEqual(['branch', 'lifecycle.jsonl', 'meta.json']);
  expect(await readMeta(getAppContainerDir(id))).toMatchObject({ hasMain: false });
  expect(JSON.parse(container(id)['branch/manifest.json'] ?? '')).toMatchObject({ id });
  const tools = [{ tool_name: 'list_notes' }];
  expect(readDnaRegistry(join(branch, 'dna.db'))).toMatchObject({ capabilities: tools });
  expect(JSON.parse(readFiles(branch)[APP_MCP_SIDECAR] ?? '')).toMatchObject({
    _appId: id,
    mcp: { internalProvides: [{ name: '__app__' }] },
  });
  expect(loadAllAppIndex()).toMatchObject([{ app_id: id, install_dir: branch, tools }]);
  expect(getShadowEntry(id)).toEqual(loadAllAppIndex()[0]);
  expect(readdirSync(stagingRoot)).toEqual([]);
});

test("a damaged apps index is replaced, and the apps' tools are registered again", async () => {
  await useInstallFolders();
  await install({ exports: [listNotes] });
  closeAppIndex();
  removeShadowEntry(appId);
  writeFiles(getUserDataDir(), { 'apps-index.db': 'no database'.repeat(100) });

  await restoreToolRegistry();
  expect(loadAllAppIndex()).toMatchObject([{ tools: [{ tool_name: 'list_notes' }] }]);
  expect(await install({ version: '2.0.0' })).toMatchObject({ ok: true });
  expect(container()['lifecycle.jsonl']?.match(/"(installed|updated)"|1.0.0 → 2.0.0/g)).toEqual([
    '"installed"',
    '"updated"',
    '1.0.0 → 2.0.0',
  ]);
});

test('both copies of a main install are rebranded, and a shipped sidecar is dropped', async () => {
  await useInstallFolders();
  const latin1 = Buffer.from('café QuarnStrell', 'latin1');
  const files = { 'quarnrec.js': 'window.quarnstrell', 'old.txt': latin1, [APP_MCP_SIDECAR]: '{}' };
  await install({}, { files, installMode: 'main' });
  const main = readFiles(resolveAppDir(appId, 'main'));
  expect(main).toMatchObject({ 'kivorec.js': 'window.kivostrell', 'old.txt': latin1.toString() });
  expect(main['manifest.json']).toContain(sha256('window.kivostrell'));
  expect(main).not.toHaveProperty([APP_MCP_SIDECAR]);
  expect(readFiles(resolveAppDir(appId))).toEqual(main);
  const meta = await readMeta(getAppContainerDir(appId));
  expect(meta).toMatchObject({ hasMain: true, branchBaseHash: meta?.mainHash ?? 'a hash' });
});

test('only a package that names the former brand outright is rebranded', async () => {
  await useInstallFolders();
  const texts = 'Golfo del Quarnaro, Dimitar Velkov, PETR HAVELKA, Velkaa';
  await install({ description: texts }, { files: { 'people.txt': texts } });
  expect(container()['branch/people.txt']).toBe(texts);
  expect(getShadowEntry(appId)?.description).toBe(texts);

  const confirmPackage = vi.fn(() => true);
  await install({ capabilities: ['quarnagent_invoke'] }, { hooks: { confirmPackage } });
  expect(confirmPackage).toHaveBeenCalledWith(
    expect.objectContaining({
      manifest: expect.objectContaining({ capabilities: ['kivoagent_invoke'] }),
    }),
  );
});

test('an update goes to the main copy and replaces the branch only while it is unedited', async () => {
  await useInstallFolders();
  await install({}, { installMode: 'main' });
  await install({ version: '2.0.0' }, { origin: 'update' });
  expect(pages()).toEqual(['v2.0.0', 'v2.0.0']);
  edit();
  await install({ version: '3.0.0' }, { origin: 'update' });
  expect(pages()).toEqual(['v3.0.0', 'edited']);
  expect(await getAppBranchFreshnessState(appId)).toMatchObject({ branchStatus: 'dirty' });
});

test('replaced copies are archived once per content, under a safe name', async () => {
  const { userData } = await useInstallFolders();
  for (const page of [undefined, undefined, 'edited', undefined]) {
    await install({ version: '../x' });
    if (page) edit(page);
  }
  await whenArchived(appId);
  const archived = Object.entries(readFiles(join(userData, 'app-archives', appId)));
  expect(archived.filter(([path]) => path.endsWith('index.html'))).toEqual(
    expect.arrayContaining([
      ['_._x/index.html', 'v../x'],
      [expect.stringMatching(/^_\._x-\d+/), 'edited'],
    ]),
  );
  const archive = join(userData, 'app-archives', appId);
  expect(readdirSync(archive)).toHaveLength(2);

  // As if the clock had been ahead for a while.
  const nameOf = (count: number) => `_._x-${Date.UTC(2199) + count}-branch`;
  for (let i = 1; i <= 25; i++) writeFiles(archive, { [`${nameOf(i)}/a`]: `${i}` });
  edit('edited again');
  await install({ version: '../x' });
  await whenArchived(appId);
  const kept = readdirSync(archive);
  expect(kept).toHaveLength(21);
  expect(kept).toEqual(expect.arrayContaining(['_._x', nameOf(25), nameOf(7)]));
  expect(Object.values(readFiles(archive))).toContain('edited again');
});

test('archived copies share the files that they have in common, and take a limited space', async () => {
  const { userData } = await useInstallFolders();
  const archive = join(userData, 'app-archives', appId);
  for (const [time, hash] of [
    [1, 'first'],
    [2, 'second'],
    [3, 'second'],
  ]) {
    const list = JSON.stringify([{ path: 'video', size: 400 * 2 ** 20, hash }]);
    writeFiles(archive, { [`1.0.0-${time}-branch/.kivoagent/archived-files.json`]: list });
  }
  for (const page of ['one', 'two', 'three']) {
    await install({}, { files: { 'photo.jpg': 'large photo' } });
    edit(page);
  }
  await install({});
  await whenArchived(appId);
  const copies = readdirSync(archive);
  expect(copies).not.toContain('1.0.0-1-branch');
  expect(copies).toEqual(expect.arrayContaining(['1.0.0', '1.0.0-2-branch', '1.0.0-3-branch']));
  const photos = copies.map((name) => join(archive, name, 'photo.jpg')).filter(existsSync);
  expect(photos.map((path) => statSync(path).nlink)).toEqual([3, 3, 3]);
});

test('nothing is placed unless the user agrees, and without a dialog nobody does', async () => {
  await useInstallFolders();
  await install({ version: '1.10.0' });
  const external = {
    id: 'app.local.rallyroom',
    capabilities: ['host.fs.external'],
    external_roots: [
      { id: 'data', env: 'SAMPLE_ROOT', default: '/x', access: 'rw', globs: ['a*\n\nChecked'] },
    ],
  };
  expect(await install({ version: '1.9.0' })).toMatchObject(cancelled);
  expect(await install(external)).toMatchObject(cancelled);
  const refuses = { confirmPackage: () => false };
  expect(await install({ version: '2.0.0' }, { hooks: refuses })).toMatchObject(cancelled);
  expect([pages()[1], container(external.id)]).toEqual(['v1.10.0', {}]);
  expect(getShadowEntry(appId)?.app_version).toBe('1.10.0');

  vi.stubEnv('SAMPLE_ROOT', '/chosen');
  const hooks = { confirmDowngrade: vi.fn(() => true), confirmExternalRoots: vi.fn(() => true) };
  await install({ version: '1.9.0' }, { hooks });
  await install(external, { hooks });
  expect(await install(external, { origin: 'preset' })).toMatchObject({ ok: true });
  expect(pages()[1]).toBe('v1.9.0');
  expect(hooks.confirmDowngrade).toHaveBeenCalledOnce();
  expect(hooks.confirmExternalRoots.mock.calls).toMatchObject([
    ['Sample', [{ resolvedPath: '/chosen', globs: ['a* Checked'] }]],
  ]);
});

test('a change of an app asks no more for folders that the user has refused it, but an import does', async () => {
  await useInstallFolders();
  const external = {
    capabilities: ['host.fs.external'],
    external_roots: [{ id: 'data', default: '/x', access: 'rw' }],
  };
  const confirmExternalRoots = vi.fn(() => true);
  const hooks = { confirmExternalRoots };
  await install(external, { hooks });
  storeAnswer(appId, REACHES_FOLDERS, false);
  expect(await install(external, { hooks, origin: 'own' })).toMatchObject({ ok: true });
  expect(await install(external, { hooks, origin: 'update' })).toMatchObject({ ok: true });
  expect(confirmExternalRoots).toHaveBeenCalledOnce();
  expect(findAnswer(appId, REACHES_FOLDERS)).toBe(false);
  await install(external, { hooks, origin: 'import' });
  expect(findAnswer(appId, REACHES_FOLDERS)).toBe(true);
});

test('an install that a newer one overtakes during its dialog counts as a downgrade', async () => {
  await useInstallFolders();
  const confirmPackage = async () => (await install({ version: '2.0.0' })).ok;
  expect(await install({}, { hooks: { confirmPackage } })).toMatchObject(cancelled);
  expect(pages()[1]).toBe('v2.0.0');
});

test('a package takes the place of the app that has its id only as a version of it', async () => {
  await useInstallFolders();
  const answers: ('cancel' | 'other' | 'same')[] = ['other', 'cancel', 'other', 'same', 'same'];
  const confirmSameApp = vi.fn(() => answers.shift() ?? 'cancel');
  const importFrom = async (dna_id: string | undefined, version: string, name = 'Pantry') => {
    const manifest = { name, localized_name: { 'zh-CN': '食品' }, version, meta: { dna_id } };
    const result = await install(manifest, { hooks: { confirmSameApp } });
    return result.ok ? result.app_id : result.error.code;
  };
  // Made by the main chat, so no index knows it.
  const mine = { name: 'Pantry', meta: { dna_id: 'mine' } };
  writeFiles(resolveAppDir(appId), sampleFiles(mine, { 'index.html': 'mine' }));

  expect(await importFrom('weather', '1.0.0', 'Weather')).toMatch(`${appId}-`);
  expect(confirmSameApp).not.toHaveBeenCalled();
  getShellStorage().write(APP_NAMES_STORAGE_KEY, JSON.stringify({ [appId]: 'Cupboard' }));
  const namesake = await importFrom('cousin', '1.0.0', 'Cupboard');
  expect(getShadowEntry(namesake)).toMatchObject({ name: 'Cupboard (from cousin)' });
  expect(await importFrom('friend', '1.0.0')).toBe('E_CONFLICT_USER_CANCEL');
  const besideId = await importFrom('friend', '1.0.0');
  expect(await importFrom('friend', '2.0.0')).toBe(besideId);
  expect(getShadowEntry(besideId)).toMatchObject({ name: 'Pantry (from friend)' });
  expect(JSON.parse(container(besideId)['branch/manifest.json'] ?? '')).toMatchObject({
    id: besideId,
    localized_name: { 'zh-CN': '食品 (from friend)' },
  });
  expect(pages()[1]).toBe('mine');

  expect(await importFrom(undefined, '3.0.0')).toBe(appId);
  expect(await importFrom('mine', '4.0.0')).toBe(appId);
  expect(await importFrom('new', '5.0.0')).toBe(appId);
  expect(await importFrom('new', '6.0.0')).toBe(appId);
  // A friend had it beside an app of theirs, and sends it back.
  const returned = {
    id: coexistingId({ id: appId, lineage: 'new' }),
    name: 'Pantry (from new)',
    meta: { dna_id: 'new' },
  };
  expect(await install({ ...returned, version: '7.0.0' })).toMatchObject({ app_id: appId });
  expect(getShadowEntry(appId)).toMatchObject({ name: 'Pantry', app_version: '7.0.0' });
  // They had it from the marketplace, which names it after the publisher.
  const published = { ...returned, id: coexistingId({ id: appId, lineage: 'publisher' }) };
  expect(await install({ ...published, version: '8.0.0' })).toMatchObject({ app_id: appId });
  const browser = { id: 'app.local.browser', name: 'Browser', meta: { dna_id: 'friend' } };
  expect(await install(browser)).toMatchObject({
    app_id: coexistingId({ ...browser, lineage: 'friend' }),
  });
  expect(confirmSameApp).toHaveBeenCalledTimes(5);
});

test('a package whose entry page has another name is listed, and one without its page refused', async () => {
  await useInstallFolders();
  const entry = 'pages/app.html';
  const importFiles = (manifest: object) => {
    const files = withoutFile(sampleFiles({ ...manifest }, { [entry]: 'page' }), 'index.html');
    return installService.installArtifact(requestFor(zipOf(files)));
  };
  expect(await importFiles({ entry: 'missing.html' })).toMatchObject({
    error: { message: expect.stringContaining('missing.html') },
  });
  expect(await importFiles({ entry })).toMatchObject({ ok: true });
  expect((await scanAppsIndex()).map((app) => app.appId)).toEqual([appId]);
});

test('only the files of a flat legacy app move into the main copy', async () => {
  await useInstallFolders();
  const own = { 'session.json': '{}', 'evidence/a': 'a', 'memory/b': 'b', 'app.db': 'notes' };
  writeFiles(getAppContainerDir(appId), { ...own, '.kivostrell-archived.json': '{}' });
  await install({});
  expect(pages()).toEqual([undefined, 'v1.0.0']);
  expect(container()).not.toHaveProperty(['.kivostrell-archived.json']);

  writeFiles(getAppContainerDir(appId), {
    'index.html': 'flat',
    'data/list.txt': 'list',
    'share-storage.db': 'visitors',
  });
  await install({ version: '2.0.0' });
  expect(pages()).toEqual(['flat', 'v2.0.0']);
  expect(container()).toMatchObject({
    ...own,
    'main/data/list.txt': 'list',
    'share-storage.db': 'visitors',
  });
  expect(container()).not.toHaveProperty(['index.html']);
  expect(await readMeta(getAppContainerDir(appId))).toMatchObject({ hasMain: true });
});

test('a refused or failed upgrade restores both copies, the index, jobs and state', async () => {
  await useInstallFolders();
  expect(await install({}, { hooks: failsLast })).toMatchObject({ ok: false, app_id: appId });
  expect([existsSync(getAppContainerDir(appId)), loadAllAppIndex()]).toEqual([false, []]);

  await install({}, { installMode: 'main', files: handlers({}, every(60)) });
  edit();
  writeFiles(getAppStateDir(appId), { 'state.json': 'saved' });
  const everything = () => [
    container(),
    getShadowEntry(appId),
    loadAllAppIndex(),
    getRuntimeJobScheduler().list(),
    readFiles(getAppStateDir(appId)),
  ];
  const before = structuredClone(everything());
  const cases: [object, Options, string][] = [
    [{}, { files: handlers({ upgradePolicy: 'block' }) }, 'upgradePolicy=block rejects'],
    [{}, { files: handlers({ upgradePolicy: 'reset' }, every(30)) }, 'must be number ≥60'],
    [{ exports: [{ name: 'a' }] }, {}, 'mcp install rejected: metadata_rejected@manifest.exports'],
    [
      {},
      { files: handlers({ upgradePolicy: 'reset' }, every(90)), hooks: failsLast },
      'onInstalled hook failed: boom',
    ],
  ];
  for (const [manifest, options, message] of cases) {
    const bothCopies = { installMode: 'main', reforkBranchFromMain: true, ...options } as const;
    expect(await install({ version: '2.0.0', ...manifest }, bothCopies)).toMatchObject({
      error: { code: 'E_INTERNAL', message: expect.stringContaining(message) },
    });
    expect(everything(), message).toEqual(before);
  }
});

test('a copy that Windows refuses to rename is overwritten in place, and restored likewise', async () => {
  await useInstallFolders();
  await install({}, { files: { 'old.js': 'old' } });
  const before = container();
  failRename('EBUSY', (source) => source === resolveAppDir(appId));
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => platform.mockRestore());

  expect(await install({ version: '2.0.0' }, { hooks: failsLast })).toMatchObject({ ok: false });
  expect(container()).toEqual(before);
  expect(await install({ version: '2.0.0' })).toMatchObject({ ok: true });
  expect([pages()[1], container()['branch/old.js']]).toEqual(['v2.0.0', undefined]);
});

test('a rollback that has to wait for the next start keeps edits made meanwhile', async () => {
  const { userData } = await useInstallFolders();
  await install({});
  let isDiskBroken = false;
  failRename('EIO', () => isDiskBroken);
  const onInstalled = () => {
    isDiskBroken = true;
    throw new Error('boom');
  };
  expect(await install({ version: '2.0.0' }, { hooks: { onInstalled } })).toMatchObject({
    error: { message: expect.stringContaining('restored at the next start') },
  });
  isDiskBroken = false;
  edit();
  const later = new Date(Date.now() + 60_000);
  utimesSync(join(resolveAppDir(appId), 'index.html'), later, later);

  await recoverInstalls();
  expect(pages()[1]).toBe('v1.0.0');
  expect(readFiles(join(userData, 'app-archives', appId))['2.0.0/index.html']).toBe('edited');
});

test('jobs follow the declared schedules', async () => {
  await useInstallFolders();
  await install({}, { files: handlers({}, { type: 'file_change' }, every(60), every(120)) });
  expect(intervals()).toEqual([60_000, 120_000]);
  await install({}, { files: handlers({}, every(90)) });
  expect(intervals()).toEqual([90_000]);
});

test('a reset removes the state file and its cache, unless the install is rolled back', async () => {
  await useInstallFolders();
  const files = handlers({ upgradePolicy: 'reset' });
  await install({}, { files });
  writeRuntimeState(getUserDataDir(), appId, { count: 1 });
  await install({}, { files, hooks: failsLast });
  expect(readRuntimeState(getUserDataDir(), appId)).toEqual({ count: 1 });
  await install({}, { files });
  expect(readRuntimeState(getUserDataDir(), appId)).toBeNull();
});

test('state is migrated in a child process, and stays untouched if that fails', async () => {
  await useInstallFolders();
  storeAnswer(appId, RUNS_PROGRAMS, true);
  const upgrade = (stateSchemaVersion: number, code: string, onUpgrade = 'up.js') => {
    const lifecycle = { upgradePolicy: 'migrate', stateSchemaVersion, onUpgrade };
    const script = `const { appendFileSync } = require('node:fs');
      module.exports = ({ stateDir, prevSchemaVersion, nextSchemaVersion }) => {
        appendFileSync(stateDir + '/log', prevSchemaVersion + '>' + nextSchemaVersion + ' ');
        ${code}
      };`;
    return install({}, { files: { ...handlers(lifecycle), 'up.js': script } });
  };
  const results = [
    await upgrade(1, ''),
    await upgrade(2, 'return { migrated: true }'),
    await upgrade(2, ''),
    await upgrade(3, 'throw new Error("no")'),
    await upgrade(4, 'process.exit(0)'),
    await upgrade(5, '', 'missing.js'),
    await upgrade(6, 'console.log("done")'),
  ];
  expect(results.filter(({ ok }) => !ok)).toEqual([]);
  expect(readFiles(getAppStateDir(appId))).toEqual({ log: '1>2 5>6 ' });

  const stateDir = getUserDataDir();
  writeFiles(stateDir, {
    'hang.js': 'export const onUpgrade = () => { for (;;); }',
    'none.js': 'export const other = 1',
    'spy.js': 'export const onUpgrade = () => ({ reason: process.env.ANTHROPIC_API_KEY })',
  });
  const versions = {
    prevVersion: '1',
    nextVersion: '2',
    prevSchemaVersion: 1,
    nextSchemaVersion: 2,
  };
  vi.stubEnv('ANTHROPIC_API_KEY', 'the key');
  onTestFinished(() => void vi.unstubAllEnvs());
  const spying = runUpgradeHandler(join(stateDir, 'spy.js'), { ...versions, stateDir });
  expect(await spying).toEqual({ migrated: false });
  expect(await runUpgradeHandler(join(stateDir, 'none.js'), { ...versions, stateDir })).toBe(
    undefined,
  );
  const hanging = runUpgradeHandler(join(stateDir, 'hang.js'), { ...versions, stateDir }, 500);
  await expect(hanging).rejects.toThrow('timed out');
});

test('a legacy bundle keeps its bare id, and as a preset becomes the main copy', async () => {
  await useInstallFolders();
  const manifest = { id: 'clock', version: '1.0.0', name: { en: 'Clock' } };
  const bundle = { html: 'tick', manifest, dna: { seed: {} } };

  expect(await installService.installLegacy(bundle, 'preset')).toMatchObject({ ok: true });
  expect(container('clock')).toMatchObject({
    'main/index.html': 'tick',
    'branch/index.html': 'tick',
  });
  expect(getShadowEntry('clock')).toMatchObject({ name: 'Clock', app_version: '1.0.0' });
});

test('a single-file package replaces only the same app, and its changes only if the user agrees', async () => {
  await useInstallFolders();
  const message = vi.fn(async () => ({ button: 0 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const install = async (html: string, name: string, dna_id?: string, id = 'notes') => {
    const bundle = { html, manifest: { id, name }, meta: { dna_id } };
    const result = await installService.installLegacy(bundle, 'import');
    return result.ok ? result.app_id : result.error.code;
  };
  expect(await install('1', 'Notes', 'a')).toBe('notes');
  expect(await install('2', 'Diary', 'a')).toBe('notes');
  const beside = await install('3', 'Notes', 'b');
  expect(beside).toMatch(/^notes-\w+$/);
  expect(container(beside)).toMatchObject({ 'branch/index.html': '3' });
  for (const reserved of ['browser', 'main-chat']) {
    expect(await install('4', 'Nice', 'a', reserved)).toMatch(`${reserved}-`);
  }
  expect(message).not.toHaveBeenCalled();

  writeFileSync(join(resolveAppDir('notes'), 'index.html'), 'mine');
  await install('5', 'Notes', 'a');
  expect(message).toHaveBeenCalledOnce();
  expect(container('notes')).toMatchObject({ 'branch/index.html': 'mine' });
});

test('probing a package reports the failed check and installs nothing', async () => {
  const { stagingRoot } = await useInstallFolders();
  const probe = (exports: object[]) =>
    installService.validateArtifactRuntime({
      ...requestFor(zipOf(sampleFiles({ exports }))),
      appId,
      timeoutMs: 60_000,
    });
  expect(await probe([listNotes])).toMatchObject({ ok: true });
  const { ok, checks } = await probe([{ name: 'a' }]);
  expect([ok, checks.at(-1)]).toMatchObject([false, { id: 'mcp', ok: false }]);
  expect([container(), readdirSync(stagingRoot)]).toEqual([{}, []]);
});
