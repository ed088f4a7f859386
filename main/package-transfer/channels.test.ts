import { cpSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { unzipSync } from 'fflate';
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { AppMode } from '../../contracts/ipc/branch.ts';
import type { PackagePeek } from '../../contracts/ipc/package-transfer.ts';
import {
  readFiles,
  sampleAppId,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { markDeletedAppTombstone } from '../app-index/tombstones.ts';
import { setDesktop } from '../core/desktop.ts';
import { start } from './entry.ts';

beforeAll(start);
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  await useTemporaryUserData();
});

test.for<[Buffer, string]>([
  [Buffer.from('{}'), 'input is not a v2 .kivo (no PK header)'],
  [zipOf({ 'index.html': '' }), 'input is not a v2 .kivo package'],
  [zipOf(sampleFiles({ schema_version: '2' })), 'input is not a v2 .kivo package'],
])('bytes that are not a v2 package are refused (%#)', async ([bytes, error]) => {
  expect(await callAsShell('kivo:import:sniff', bytes)).toEqual({ kind: 'v1' });
  for (const channel of ['kivo:import:v2:peek-capabilities', 'kivo:import:v2:install']) {
    expect(await callAsShell(channel, bytes)).toEqual({ ok: false, code: 'E_VALIDATION', error });
  }
});

test('the peek resolves an unvalidated manifest, and finds public providers in either list', async () => {
  const manifest = {
    name: 7,
    capabilities: ['ui', 3, 'constructor', 'host.process.spawn'],
    // The older name of the list, which the app bridge honours in any manifest.
    v2_permissions: ['host.memory.read'],
    exports: [null, { name: 'add', kind: 'write', mcp_instruction: 'Adds.' }],
    mcp: { internalProvides: [{ name: 'hidden', expose_to: 'public', expose: 1 }] },
  };
  const peek = await callAsShell('kivo:import:v2:peek-capabilities', zipOf(sampleFiles(manifest)));
  expect(peek).not.toHaveProperty('manifest.name');
  expect(peek).toMatchObject({
    requiresConsent: true,
    capabilities: [
      { id: 'ui', knownByEngine: true },
      { id: 'constructor', tier: 'unknown', knownByEngine: false },
      { id: 'host.process.spawn', preventBatchGrant: true },
      { id: 'host.memory.read', preventBatchGrant: true },
    ],
    mcp: {
      internalProvides: [{ expose: { tools: [{ name: 'add', kind: 'write' }] } }],
      publicProvides: [{ name: 'hidden' }],
    },
  });
});

test('a server or a migration script needs the same consent as running programs, declared or not', async () => {
  const ask = async (extra: Record<string, string>, capabilities: string[] = []) => {
    const bytes = zipOf(sampleFiles({ capabilities }, extra));
    const peek = await callAsShell('kivo:import:v2:peek-capabilities', bytes);
    const { requiresConsent, capabilities: asked } = peek as PackagePeek;
    return [requiresConsent, ...asked.map(({ id }) => id)];
  };
  expect(await ask({ 'code/server.js': '' }, ['ui'])).toEqual([false, 'ui']);
  expect(await ask({ 'Server.js': '' }, ['ui'])).toEqual([true, 'ui', 'host.process.spawn']);
  const lifecycle = { upgradePolicy: 'migrate', onUpgrade: 'migrate.js' };
  const migrations: Record<string, string>[] = [
    { 'handlers.json': JSON.stringify({ lifecycle }) },
    { 'kivo.json': JSON.stringify({ handlers: { lifecycle } }) },
  ];
  for (const files of migrations) expect(await ask(files)).toEqual([true, 'host.process.spawn']);
  const declared = ['host:process.spawn'];
  expect(await ask({ 'entry.mjs': '' }, declared)).toEqual([true, ...declared]);
  // The install replaces the names of the former brand, which gives these packages more rights.
  expect(await ask({}, ['quarnagent_invoke'])).toEqual([true, 'kivoagent_invoke']);
  const formerName = { 'velk.json': JSON.stringify({ handlers: { lifecycle } }) };
  expect(await ask(formerName)).toEqual([true, 'host.process.spawn']);
  const oneFile = { html: '', manifest: { id: 'old', capabilities: ['quarnagent_invoke'] } };
  const bytes = Buffer.from(JSON.stringify(oneFile));
  const peek = await callAsShell('kivo:import:v2:peek-capabilities', bytes);
  expect(peek).toMatchObject({ requiresConsent: true, manifest: { id: 'old' } });
});

test('the peek tells of a deleted app whose data the package gets', async () => {
  const meta = { dna_id: 'diary' };
  const bytes = zipOf(sampleFiles({ meta }));
  const heirOf = async (lineage: string) => {
    markDeletedAppTombstone(sampleAppId, { lineage });
    return callAsShell('kivo:import:v2:peek-capabilities', bytes);
  };
  expect(await heirOf('diary')).toMatchObject({ inheritsData: true });
  expect(await heirOf('other')).not.toHaveProperty('inheritsData');
});

test('an import becomes the stable version only as the question about it was asked', async () => {
  const pageOf = (mode: AppMode) => readFiles(resolveAppDir(sampleAppId, mode))['index.html'];
  const install = (page: string) => {
    const files = sampleFiles({ meta: { dna_id: 'diary' } }, { 'index.html': page });
    return callAsShell('kivo:import:v2:install', zipOf(files));
  };
  const edit = (mode: AppMode, page: string) =>
    writeFiles(resolveAppDir(sampleAppId, mode), { 'index.html': page });
  const message = vi.fn(async () => ({ button: 1 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  await install('v1');
  cpSync(resolveAppDir(sampleAppId), resolveAppDir(sampleAppId, 'main'), { recursive: true });
  edit('main', 'mine');

  message.mockImplementationOnce(async () => {
    edit('branch', 'an edit that is still being tested');
    return { button: 1 };
  });
  expect(await install('v2')).toMatchObject({ ok: true, isWaiting: true });
  expect(pageOf('main')).toBe('mine');
  expect(await install('v3')).toMatchObject({ ok: true, isWaiting: false });
  expect(pageOf('main')).toBe('v3');
});

test('unpacking gives the app the assigned id, and never overwrites a container', async () => {
  const unpack = () => callAsShell('kivo:import:v2:unpack', zipOf(sampleFiles()), 'my copy');
  expect(await unpack()).toMatchObject({ appId: 'my_copy', manifest: { id: 'my_copy' } });
  const files = readFiles(getAppContainerDir('my_copy'));
  expect(JSON.parse(files['manifest.json'] ?? '')).toMatchObject({
    id: 'my_copy',
    meta: { dna_id: expect.any(String) },
  });
  await expect(unpack()).rejects.toThrow('already has 2 entries — refusing to overwrite');
});

test('the export packs the main copy in its v2 form, or says why it cannot', async () => {
  const exportApp = () => callAsShell('kivo:export:v2', 'app') as Promise<Buffer>;
  await expect(exportApp()).rejects.toThrow('app has no manifest.json');
  const main = resolveAppDir('app', 'main');
  writeFiles(resolveAppDir('app'), sampleFiles({ version: '2.0.0' }));
  writeFiles(main, { 'index.html': 'stable', 'manifest.json': '{' });
  await expect(exportApp()).rejects.toThrow('manifest.json malformed');
  writeFiles(main, { 'manifest.json': '{"format_version":1}' });
  await expect(exportApp()).rejects.toThrow('not V2-compatible');

  writeFiles(main, {
    'manifest.v2.json': sampleFiles()['manifest.json'] ?? '',
    'style.css': 'body { background: url(uploads/1-photo.png) }',
    'session.json': '["Read uploads/2-payslip.pdf"]',
    'uploads/1-photo.png': 'built into the page',
    'uploads/1-photo.png.upload.json': '{}',
    'uploads/2-payslip.pdf': 'only shown to the agent',
    'uploads/2-payslip.pdf.upload.json': '{}',
    'uploads/data.csv': "the app's own",
  });
  expect(await callAsShell('kivo:export:v2:describe', 'app')).toEqual({
    version: '1.0.0',
    unmergedVersion: '2.0.0',
  });
  const packed = unzipSync(await exportApp());
  const textOf = (path: string) => new TextDecoder().decode(packed[path]);
  expect(textOf('index.html')).toBe('stable');
  expect(Object.keys(packed).filter((path) => path.startsWith('uploads/'))).toEqual([
    'uploads/1-photo.png',
    'uploads/data.csv',
  ]);
  expect(JSON.parse(textOf('manifest.json'))).toMatchObject({ schema_version: 2 });
});

test('an exported package has the name that the user gave, in every language', async () => {
  const names = { name: 'Timer', localized_name: { 'zh-CN': '计时' } };
  writeFiles(resolveAppDir('timer', 'main'), sampleFiles(names));
  const cases: [given: unknown, name: string, translations?: object][] = [
    [undefined, 'Timer', { 'zh-CN': '计时' }],
    ['Tea', 'Tea'],
    [{ en: 'Timer', 'zh-CN': '泡茶' }, '泡茶'],
    [{ 'zh-CN': '泡茶', en: 'Tea' }, 'Tea', { 'zh-CN': '泡茶' }],
    [{ en: 'Timer', 'zh-CN': '计时' }, 'Timer', { 'zh-CN': '计时' }],
  ];
  for (const [given, name, translations] of cases) {
    const packed = unzipSync((await callAsShell('kivo:export:v2', 'timer', given)) as Buffer);
    const manifest = JSON.parse(new TextDecoder().decode(packed['manifest.json']));
    expect([manifest.name, manifest.localized_name]).toEqual([name, translations]);
  }
});

test('reading a tree stays inside the source folders, and says when it left files out', async () => {
  const folder = resolveAppDir('app');
  const read = (prefix: string) => callAsShell('kivo:read-tree', 'app', prefix) as Promise<object>;
  writeFiles(folder, { 'code/a/b.js': 'b', 'code/.hidden/c.js': '', 'logs/secret': '' });
  expect(await read('code')).toEqual({ 'code/a/b.js': 'b' });
  for (const prefix of ['', 'logs', 'code/../logs', '/code', 'pages']) {
    expect(await read(prefix), prefix).toEqual({});
  }
  const many = Array.from({ length: 499 }, (_, index) => [`${index}.js`, '']);
  writeFiles(join(folder, 'code'), Object.fromEntries(many));
  expect(Object.keys(await read('code'))).toHaveLength(500);
  writeFiles(folder, { 'code/more.js': '' });
  expect(await read('code')).toHaveProperty(['__meta__:truncated'], '1');
});
