import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { readJsonRecord } from '../../contracts/package/app-dir-reader.ts';
import { placeInHead } from '../../contracts/page-runtime/place-in-head.ts';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { writeFiles } from '../../testing/sample-package.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, setActiveAppMode } from '../app-home/app-paths.ts';
import { connectPorts } from '../core/ports.ts';
import { ARCHIVED_APP_MARKER } from './archive-marker.ts';
import { backfillManifest } from './backfill.ts';
import { start } from './entry.ts';
import { appIndexPorts } from './ports.ts';
import { scanAppsIndex } from './scanner.ts';

beforeAll(start);
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  await useTemporaryUserData();
});

function writeApp(appId: string, files: Record<string, string | object>): void {
  const texts = Object.entries(files).map(([path, content]) => [
    path,
    typeof content === 'string' ? content : JSON.stringify(content),
  ]);
  writeFiles(getAppContainerDir(appId), Object.fromEntries(texts));
}

const v2 = (fields: object = {}) => ({ schema_version: 2, name: 'App', ...fields });
const listIds = async () => (await scanAppsIndex()).map(({ appId }) => appId);
const translated = { format_version: 1, translated_from_schema_version: 2, app_id: 'old' };

test.for<[string, Record<string, string | object>, object | undefined]>([
  ['a draft without its page', { 'branch/kivo.json': { id: 'app' }, 'kivo.json': {} }, undefined],
  ['a page without a manifest', { 'index.html': '', 'manifest.json': '{broken' }, undefined],
  ['an entry outside the copy', { 'manifest.json': v2({ entry: '../../..' }) }, undefined],
  [
    'a v2 manifest beside a stale kivo.json',
    {
      'branch/index.html': '',
      'branch/manifest.json': v2({ version: '0.1.11' }),
      'branch/kivo.json': { manifest: { version: '0.1.0' }, meta: { dna_id: 'd' } },
      'branch/setup.json': '{broken',
    },
    { manifest: { id: 'app', version: '0.1.11' }, meta: { dna_id: 'd' } },
  ],
  [
    'a branch copy that lacks its page',
    {
      'branch/manifest.json': v2({ name: 'Branch' }),
      'main/manifest.json': v2({ name: 'Main' }),
      'main/index.html': '',
    },
    { manifest: { name: 'Main' } },
  ],
  [
    'a bare kivo.json at the container root',
    {
      'kivo.json': { appId: 'x' },
      'index.html': '<title> Old </title><style>:root{--app-accent:#d94a3a}',
      'session.json': { original_intent: 'Plan' },
    },
    { manifest: { id: 'x', name: 'Old', color: '#D94A3A' }, prompt: { seed: { goal: 'Plan' } } },
  ],
  [
    'a translated manifest with its backup',
    {
      'index.html': '',
      'manifest.json': { ...translated, icon_svg: '<g/>', color: '#111111' },
      'manifest.v2.json': v2({ id: 'new', color: '#222222' }),
      'dna.json': { prompt: { seed: { goal: 'a' }, current: { goal: 'b' } } },
    },
    {
      manifest: { id: 'new', icon_svg: '<g/>', color: '#222222' },
      prompt: { current: { goal: 'b' } },
    },
  ],
  [
    'a translated manifest without its backup',
    { 'index.html': '', 'manifest.json': { ...translated, v2_permissions: ['ui'] } },
    { manifest: { schema_version: 2, id: 'old', version: '0.0.0', capabilities: ['ui'] } },
  ],
  [
    'an icon file and several accent variables',
    {
      'manifest.json': v2({ icon: { svg: 'icons/icon.svg' } }),
      'icons/icon.svg': '<path/>',
      'index.html': '--kivo-accent:#30D158;--pt-on-accent:#ffffff;--pt-accent: #b63f30',
    },
    { manifest: { icon_svg: '<path/>', color: '#B63F30' } },
  ],
])('the scan reads %s', async ([, files, expected]) => {
  writeApp('app', files);
  const packages = (await scanAppsIndex()).map((app) => app.package);
  expect(packages).toMatchObject(expected ? [expected] : []);
});

test('the branch copy stands in for a stable one whose manifest or page is damaged', async () => {
  const branch = { 'branch/index.html': '<p>', 'branch/manifest.json': v2({ name: 'Branch' }) };
  const damaged = { 'main/index.html': '<p>', 'main/manifest.json': '{"schema_ver' };
  writeApp('halved', { ...branch, ...damaged });
  writeApp('emptied', { ...branch, 'main/index.html': '', 'main/manifest.json': v2() });
  for (const appId of ['halved', 'emptied']) setActiveAppMode(appId, 'main');
  const names = (await scanAppsIndex()).map((app) => app.package.manifest.name);
  expect(names).toEqual(['Branch', 'Branch']);
});

test('a page of unclosed tags is listed and opened in linear time', () => {
  const page = '<title<html '.repeat(50_000);
  writeApp('app', { 'index.html': page });
  const folder = getAppContainerDir('app');
  const list = () => backfillManifest({}, folder, join(folder, 'index.html'));
  expect(cpuMsOf(list)).toBeLessThan(500);
  expect(cpuMsOf(() => placeInHead(page, ''))).toBeLessThan(500);
});

test('one app is read again from the copy that is shown, with the times of its log', async () => {
  const events = [
    { event_type: 'installed', ts: '2026-01-01T00:00:00.000Z' },
    { event_type: 'updated', ts: '2026-03-01T00:00:00.000Z' },
    { event_type: 'opened', ts: '2026-04-01T00:00:00.000Z' },
  ];
  writeApp('two', {
    'main/index.html': '',
    'main/manifest.json': v2({ name: 'Main' }),
    'branch/index.html': '',
    'branch/manifest.json': v2({ name: 'Branch' }),
    'lifecycle.jsonl': `"installed\n${events.map((event) => JSON.stringify(event)).join('\n')}`,
  });
  const refresh = (appId: unknown) => callAsShell('kivoagent:refresh-app-from-disk', appId);
  const times = { installedAt: events[0]?.ts, updatedAt: events[1]?.ts };
  expect(await refresh('two')).toMatchObject({
    entry: { package: { manifest: { name: 'Branch' } }, ...times },
  });
  setActiveAppMode('two', 'main');
  expect(await refresh('two')).toMatchObject({
    entry: { package: { manifest: { name: 'Main' } } },
  });
  const updatedAt = '2999-01-01T00:00:00.000Z';
  writeApp('imported', {
    'index.html': '',
    'manifest.json': v2(),
    'lifecycle.jsonl': JSON.stringify({ event_type: 'updated', ts: updatedAt }),
  });
  expect(await refresh('imported')).toMatchObject({ entry: { updatedAt } });
  // The agent has copied an app along with its id.
  writeApp('copy-of-two', {
    'index.html': '',
    'manifest.json': v2({ id: 'two' }),
    '.cli-rev': '1',
  });
  expect(await refresh('two')).toMatchObject({ entry: { appId: 'two' } });
  const errors = { '': 'invalid appId', '..': 'invalid appId shape', gone: 'not found' };
  for (const [appId, error] of Object.entries(errors)) {
    expect(await refresh(appId)).toEqual({ ok: false, error });
  }
});

test('a duplicate is marked and stays hidden, unless it is a marketplace install', async () => {
  const update_source = { type: 'github', repo: 'Some/Repo', app_path: 'hub' };
  for (const id of ['a-copy', 'app.local.rallyroom']) {
    writeApp(id, { 'index.html': '', 'manifest.json': v2({ id, update_source }) });
  }
  expect(await listIds()).toEqual(['app.local.rallyroom']);
  expect(readJsonRecord(getAppContainerDir('a-copy'), ARCHIVED_APP_MARKER)).toMatchObject({
    canonical_app_id: 'app.local.rallyroom',
    duplicate_key: 'update:github:some/repo:main:hub',
  });
  writeApp('app.local.rallyroom', { 'manifest.json': v2() });
  expect(await listIds()).toEqual(['app.local.rallyroom']);

  const state = { installed_version: '1.0.0', last_check_error: 'offline' };
  const { readAppUpdateState } = appIndexPorts;
  onTestFinished(() => void connectPorts(appIndexPorts, { readAppUpdateState }));
  connectPorts(appIndexPorts, {
    readAppUpdateState: (id) =>
      id === 'a-copy' ? { ...state, update_source: { type: 'marketplace' } } : null,
  });
  writeApp('app.local.rallyroom', { 'manifest.json': v2({ update_source }) });
  expect(await scanAppsIndex()).toMatchObject([
    { appId: 'a-copy', package: { meta: { update_diagnostic: state } } },
    { appId: 'app.local.rallyroom' },
  ]);
  expect(existsSync(join(getAppContainerDir('a-copy'), ARCHIVED_APP_MARKER))).toBe(false);
});

test('an import hides no other app, and apps that were hidden by mistake come back', async () => {
  const update_source = { type: 'github', repo: 'some/repo', app_path: 'hub' };
  const app = (id: string, dna_id?: string, fields = {}) =>
    writeApp(id, {
      'index.html': '',
      'manifest.json': v2({ id, update_source, ...(dna_id && { meta: { dna_id } }), ...fields }),
    });
  app('original', 'a');
  app('remix', 'b');
  app('own-remix', undefined, { name: 'Mine' });
  app('edited');
  writeApp('edited', { '.cli-rev': '1' });
  app('stale');
  app('stale-too', 'a');
  const shown = ['edited', 'original', 'own-remix', 'remix'];
  expect(await listIds()).toEqual(shown);

  const marker = { archived: true, reason: 'duplicate_identity', canonical_app_id: 'original' };
  for (const id of ['remix', 'edited']) writeApp(id, { [ARCHIVED_APP_MARKER]: marker });
  rmSync(getAppContainerDir('original'), { recursive: true });
  expect(await listIds()).toEqual(shown.filter((id) => id !== 'original'));
});
