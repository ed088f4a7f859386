import { existsSync, rmSync } from 'node:fs';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, test, vi } from 'vitest';
import { writeFiles } from '../../testing/sample-package.ts';
import { callAsShell as invoke } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import {
  getActiveAppMode,
  getAppContainerDir,
  getAppsRoot,
  resolveAppDir,
  setActiveAppMode,
} from '../app-home/app-paths.ts';
import { beginAppWork, stopAppWork } from '../app-home/app-work.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { scanOneApp } from '../app-index/scan-app.ts';
import { getShadowEntry } from '../app-index/shadow-registry.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import { recoverInterruptedRuns } from '../engine-bridge/runs/interrupted-work.ts';
import { beginWritingRun } from '../engine-bridge/runs/writing-run.ts';
import { getFileBroker } from '../file-broker/services.ts';
import { restoreToolRegistry } from '../install/entry.ts';
import { refreshAppTools } from '../install/refresh-tools.ts';
import { readJsonlTail } from '../logs/log-reader.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { registerAppFileIPC } from './app-files.ts';
import { registerAppBranchIPC } from './branch-requests.ts';
import { handleCliInstall } from './install-handler.ts';
import { appLifecyclePorts } from './ports.ts';
import { recoverSealedBranchOnlySdkCreates } from './sealed-creates.ts';
import { selectStableCopies } from './start-up.ts';

const pushToShell = vi.hoisted(() => vi.fn());
vi.mock('../ipc/push.ts', () => ({ pushToShell }));

const seeds: unknown[] = [];
registerAppBranchIPC();
registerAppFileIPC();
connectPorts(appLifecyclePorts, { takeDomainSeed: (appId, seed) => seeds.push([appId, seed]) });

const loaded: string[] = [];
const page = (id: number, url: string) => ({
  id,
  url,
  isDestroyed: false,
  load: async (address: string) => loaded.push(address),
});
let appNumber = 0;
let appId = '';

beforeEach(async () => {
  await useTemporaryUserData();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  appId = `app.local.notes-${++appNumber}`;
  loaded.length = 0;
  const views = [page(2, `kivostrell://apps/${appId}/x.html`), page(3, 'kivostrell://apps/other/')];
  setDesktop({
    typing: { lastAt: Number.NEGATIVE_INFINITY },
    windows: [{ page: page(1, 'kivostrell://shell/'), views: views.map((page) => ({ page })) }],
  } as unknown as Desktop);
});

const pages = async () => [
  await readFile(join(resolveAppDir(appId, 'main'), 'index.html'), 'utf8'),
  await readFile(join(resolveAppDir(appId), 'index.html'), 'utf8'),
];

test('a single-file package takes the place of an app in the newer format, with its rights and tools', async () => {
  const folder = resolveAppDir(appId);
  await mkdir(folder, { recursive: true });
  const former = { schema_version: 2, id: appId, name: 'Former', version: '2.0.0' };
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(former));
  await writeFile(join(folder, 'index.html'), 'former');
  const rights = { manifest: { capabilities: ['host.process.spawn'] } };
  await writeFile(join(folder, 'kivo.json'), JSON.stringify(rights));
  const handlers = { tools: [{ tool_name: 'search', description: 'Searches the notes' }] };
  await writeFile(join(folder, 'handlers.json'), JSON.stringify(handlers));
  await refreshAppTools(appId);
  expect(getShadowEntry(appId)?.tools).toHaveLength(1);

  const manifest = { id: appId, name: 'New', version: '1.0.0', capabilities: ['ui'] };
  const prompt = { seed: { goal: 'Notes' }, current: { goal: 'Notes' } };
  const dna = JSON.stringify({ dna_id: 'a', prompt });
  await invoke('app-html:write', appId, 'new', JSON.stringify({ manifest }), undefined, dna);
  expect(scanOneApp(appId)?.package).toMatchObject({ manifest, prompt });
  expect(getShadowEntry(appId)?.tools).toEqual([]);
});

test('a single-file package stays when the run before it is taken back', async () => {
  await invoke('app-html:write', appId, 'A');
  const run = await beginWritingRun(appId, 'run-1', new AbortController());
  await writeFile(join(resolveAppDir(appId), 'index.html'), 'broken');
  await run.settle('commit-undoably');
  await invoke('app-html:write', appId, 'imported', '{}');
  await recoverInterruptedRuns();
  expect(await readFile(join(resolveAppDir(appId), 'index.html'), 'utf8')).toBe('imported');
});

test('an app is written, merged, edited, and its edits discarded', async () => {
  expect(await invoke('app:get-mode', appId)).toMatchObject({
    hasMain: false,
    branchStatus: 'unknown',
  });
  expect(await invoke('app-html:write', appId, 'A', '{"id":"a"}')).toEqual({ ok: true });
  const states: unknown[] = [await invoke('app:get-mode', appId)];
  expect(await invoke('app:discard-branch', appId)).toEqual({
    ok: false,
    reason: 'cannot discard branch: main/ does not exist (nothing to fork from)',
  });

  const merged = await invoke('app:merge-branch', appId);
  expect(merged).toEqual({ ok: true, evidenceRef: expect.any(String), reloadedWebContents: 1 });
  expect(loaded).toEqual([`kivostrell://apps/${appId}/index.html`]);
  expect(await pages()).toEqual(['A', 'A']);
  states.push(await invoke('app:get-mode', appId));

  await invoke('app-html:write', appId, 'B');
  const archive = join(getAppsRoot(), '../app-archives', appId);
  const replacedPages = (await readdir(archive)).map((name) =>
    readFile(join(archive, name, 'index.html'), 'utf8'),
  );
  expect(await Promise.all(replacedPages)).toEqual(['A']);
  states.push(await invoke('app:get-mode', appId));
  expect(await invoke('app:switch-mode', appId, 'branch')).toEqual({
    ok: true,
    clearedIncomingPreview: false,
  });
  expect(await invoke('app:switch-mode', appId, 'branch')).toEqual({ ok: true, noop: true });
  states.push(await invoke('app:get-mode', appId));
  expect(await invoke('app-html:read', appId)).toBe('B');

  expect(await invoke('app:discard-branch', appId)).toMatchObject({ ok: true });
  expect(await pages()).toEqual(['A', 'A']);
  expect(await invoke('app-html:read', appId)).toBe('A');
  expect(states).toEqual([
    { mode: 'branch', hasMain: false, hasBranchChanges: true, branchStatus: 'branch-only' },
    { mode: 'main', hasMain: true, hasBranchChanges: false, branchStatus: 'clean' },
    { mode: 'main', hasMain: true, hasBranchChanges: true, branchStatus: 'dirty' },
    { mode: 'branch', hasMain: true, hasBranchChanges: true, branchStatus: 'dirty' },
  ]);

  // Each outcome leaves one record in three places.
  const events = await readJsonlTail(appId, 'lifecycle');
  expect(events.map(({ type }) => type)).toEqual([
    'discard_failed',
    'merge_completed',
    'discard_completed',
  ]);
  const { evidenceRef } = merged as { evidenceRef: string };
  expect(JSON.parse(await readFile(evidenceRef, 'utf8'))).toEqual(events[1]);
  expect(await readdir(join(getAppContainerDir(appId), 'evidence'))).toHaveLength(3);
});

test('while a change waits, only its editor gets its tools and schedule, also after a restart', async () => {
  const trigger = { type: 'schedule', intervalSec: 60 };
  const triggersOf = { main: [trigger], branch: [trigger, trigger] };
  for (const copy of ['main', 'branch'] as const) {
    const handlers = {
      format_version: 2,
      tools: [{ tool_name: copy, description: 'Searches' }],
      wake: { triggers: triggersOf[copy] },
    };
    writeFiles(resolveAppDir(appId, copy), {
      'index.html': copy,
      'kivo.json': JSON.stringify({ manifest: { id: appId, name: 'A', version: '1.0.0' } }),
      'handlers.json': JSON.stringify(handlers),
    });
  }
  const registered = () => [
    getShadowEntry(appId)?.tools.map(({ tool_name }) => tool_name),
    getRuntimeJobScheduler().list(appId).length,
  ];
  const [stable, change] = [
    [['main'], 1],
    [['branch'], 2],
  ];
  // As the install leaves them.
  await refreshAppTools(appId);
  expect(registered()).toEqual(change);
  setActiveAppMode(appId, 'main');
  handleCliInstall(appId, 'update', { installMode: 'branch', runId: 'edit-run-1' });
  await vi.waitFor(() => expect(registered()).toEqual(stable));

  await invoke('app:switch-mode', appId, 'branch');
  expect(registered()).toEqual(change);
  // The program ends while the editor is open.
  await selectStableCopies();
  await restoreToolRegistry();
  expect(registered()).toEqual(stable);
  expect(resolveServedFolder(appId)).toBe(resolveAppDir(appId, 'main'));
  await invoke('app:merge-branch', appId);
  expect(registered()).toEqual(change);
});

test('a merge warns of replaced changes only if the branch copy was not made from them', async () => {
  const manifest = { schema_version: 2, id: appId, name: 'A', version: '1.0.0' };
  const exports = [{ name: 'list', kind: 'read', mcp_instruction: 'Lists all.' }];
  const files = { 'manifest.json': JSON.stringify({ ...manifest, exports }), 'index.html': 'A' };
  writeFiles(resolveAppDir(appId), files);
  const isWarned = async () => {
    writeFiles(resolveAppDir(appId), { 'index.html': 'edited' });
    return 'mergeReplacesWork' in ((await invoke('app:get-mode', appId)) as object);
  };
  await invoke('app:merge-branch', appId);
  expect(await isWarned()).toBe(false);
  // The hash of an earlier version of the desktop, which also counted files that it writes itself.
  const path = join(getAppContainerDir(appId), 'meta.json');
  const meta = JSON.parse(await readFile(path, 'utf8'));
  await writeFile(path, JSON.stringify({ ...meta, branchBaseHash: 'with generated files' }));
  expect(await isWarned()).toBe(false);
  writeFiles(resolveAppDir(appId, 'main'), { 'index.html': 'other changes' });
  expect(await isWarned()).toBe(true);
});

test.each<[string, damage: (folder: string) => void]>([
  ['an empty page', (folder) => writeFiles(folder, { 'start.html': '' })],
  ['no page', (folder) => rmSync(join(folder, 'start.html'))],
  ['half a manifest', (folder) => writeFiles(folder, { 'manifest.json': '{"schema_ver' })],
])('a copy with %s never replaces the other one, which repairs it', async (_, damage) => {
  const manifest = { schema_version: 2, id: appId, name: 'A', version: '1.0.0' };
  writeFiles(resolveAppDir(appId), {
    'manifest.json': JSON.stringify({ ...manifest, entry: 'start.html' }),
    'start.html': 'A',
    'index.html': 'A',
  });
  await invoke('app:merge-branch', appId);
  writeFiles(resolveAppDir(appId), { 'index.html': 'edited' });
  for (const [damaged, keep, repair] of [
    ['main', 'app:discard-branch', 'app:merge-branch'],
    ['branch', 'app:merge-branch', 'app:discard-branch'],
  ] as const) {
    damage(resolveAppDir(appId, damaged));
    const reason = expect.stringContaining('damaged');
    expect(await invoke(keep, appId)).toMatchObject({ ok: false, reason });
    await invoke(repair, appId);
    expect(await invoke(keep, appId)).toMatchObject({ ok: true });
    expect(await pages()).toEqual(['edited', 'edited']);
  }
});

test('an incomplete write of the agent is never merged', async () => {
  await invoke('app-html:write', appId, 'A');
  const nonce = '1-2-3';
  const journal = { appRev: 1, nonce, replaced: ['index.html'], made: ['new.js'], madeFolders: [] };
  await writeFile(join(resolveAppDir(appId), `.pre-v2patch-${nonce}-index.html`), 'A');
  await writeFile(join(resolveAppDir(appId), 'index.html'), 'half');
  await writeFile(join(resolveAppDir(appId), 'new.js'), 'half');
  await writeFile(join(resolveAppDir(appId), '.pre-v2patch-journal.json'), JSON.stringify(journal));
  expect(await invoke('app:merge-branch', appId)).toMatchObject({ ok: true });
  expect(await readdir(resolveAppDir(appId, 'main'))).toEqual(['index.html']);
  expect(await pages()).toEqual(['A', 'A']);
});

test('invalid requests are rejected with a reason', async () => {
  for (const id of ['', '..']) expect(await invoke('app:get-mode', id)).toBeNull();
  for (const channel of ['app:switch-mode', 'app:merge-branch', 'app:discard-branch']) {
    expect(await invoke(channel, 7)).toEqual({ ok: false, reason: 'invalid appId' });
  }
  expect(await invoke('app:switch-mode', appId, 'trash')).toEqual({
    ok: false,
    reason: 'invalid mode',
  });
  expect(await invoke('app-html:delete', '..')).toMatchObject({ ok: false });
  expect(await invoke('app-html:write', appId, 'A', '{')).toMatchObject({ ok: false });
  expect(await invoke('app-html:read', appId)).toBeNull();
});

test("a manifest from the shell preserves sibling fields and the agent's capabilities", async () => {
  const path = join(resolveAppDir(appId), 'kivo.json');
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, '{"manifest":{"name":"Old","capabilities":["a","b"]},"lifecycle":{"x":1}}');
  const domain_seed = { inline: 'facts', reingest_on_update: true };
  await invoke(
    'app-manifest:write',
    appId,
    JSON.stringify({ name: 'New', domain_seed, capabilities: ['c'] }),
  );
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
    manifest: { name: 'New', domain_seed, capabilities: ['a', 'b', 'c'] },
    lifecycle: { x: 1 },
  });
  expect(seeds).toEqual([[appId, domain_seed]]);
});

test('work on an app is stopped before its copies move, and may take the lock to finish', async () => {
  await invoke('app-html:write', appId, 'A');
  const work = () => {
    const write = (text: string) =>
      withContainerLock(appId, () => writeFile(join(resolveAppDir(appId), 'index.html'), text));
    const end = beginAppWork(appId.toUpperCase(), () => void write('undone').then(end));
    return write('half');
  };
  await work();
  expect(await invoke('app:merge-branch', appId)).toMatchObject({ ok: true });
  expect(await pages()).toEqual(['undone', 'undone']);
  await work();
  await invoke('app-html:write', appId, 'imported', '{}');
  await stopAppWork(appId, 'merge');
  expect(await pages()).toEqual(['undone', 'imported']);
  await work();
  expect(await invoke('app-html:delete', appId)).toEqual({ ok: true });
  expect(existsSync(getAppContainerDir(appId))).toBe(false);
});

test('an app is deleted completely, even if its view fails to close', async () => {
  await invoke('app-html:write', appId, 'A');
  await invoke('app-session:write', appId, '{"a":1}');
  expect(await invoke('app-session:read', appId)).toBe('{"a":1}');
  const run = vi.fn(() => Promise.reject(new Error('busy')));
  const disconnect = connectPorts(appLifecyclePorts, { beforeDelete: [{ name: 'app view', run }] });
  expect(await invoke('app-html:delete', appId)).toEqual({ ok: true });
  disconnect();
  expect(run).toHaveBeenCalledWith(appId);
  expect(existsSync(getAppContainerDir(appId))).toBe(false);
  expect(await readdir(join(getAppContainerDir(appId), '../../deleted-apps'))).toEqual([]);
  expect(await invoke('app-session:read', appId)).toBeNull();
});

test('an app whose run has passed all gates gets its stable copy at the next start', async () => {
  const runs: [string, object][] = [
    [`${appId}-sealed`, { state: 'Sealed', runId: 'create-run-1' }],
    [`${appId}-running`, { state: 'Running', runId: 'create-run-2' }],
    [`${appId}-edit`, { state: 'Sealed', runId: 'edit-run-3' }],
  ];
  for (const [id, state] of runs) {
    await getFileBroker().writeAppFile({
      appId: id,
      relativePath: 'index.html',
      content: id,
      expectedAppRev: 0,
    });
    const folder = join(homedir(), '.kivostrell', 'events', id);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'run-state.json'), JSON.stringify(state));
  }
  await recoverSealedBranchOnlySdkCreates();
  expect(runs.map(([id]) => existsSync(resolveAppDir(id, 'main')))).toEqual([true, false, false]);
  expect(getActiveAppMode(`${appId}-sealed`)).toBe('main');
  expect(pushToShell.mock.calls).toEqual([
    [
      'cli-app-installed',
      {
        appId: `${appId}-sealed`,
        op: 'create',
        action: 'none',
        runId: 'create-run-1',
        installMode: 'main',
        activeMode: 'main',
      },
    ],
  ]);
});
