import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import {
  backfillInstalledUpdateSubscriptions,
  deleteAppUpdateState,
  loadStore,
  migrateUpdateSubscriptions,
  readAppUpdateState,
  recordCheck,
  recordInstall,
  recordInstallFromDir,
  recordSkip,
} from './update-store.ts';

const github = { type: 'github', repo: 'ada/apps', app_path: 'apps/browser/app.json' } as const;
const manifestOf = (version: string, update_source: object = github) =>
  JSON.stringify({ version, update_source });

let home: string;
let file: string;

beforeEach(async () => {
  home = await useTemporaryUserData();
  file = join(home, '.kivostrell/app-update-state.json');
});

test('a failed check keeps the snapshot, and an install starts the record afresh', () => {
  recordInstall(home, 'notes', '1.0.0', github);
  const fresh = readAppUpdateState(home, 'notes');
  const snapshot = { latest_known_version: '1.1.0', latest_known_file: 'notes.kivo' };
  recordCheck(home, 'notes', { ok: true, checkedAt: 'first', ...snapshot });
  recordCheck(home, 'notes', { ok: false, checkedAt: 'second', error: 'offline' });
  recordSkip(home, 'notes', '1.1.0');
  const checked = { ...fresh, ...snapshot, skipped_version: '1.1.0', last_checked_at: 'second' };
  expect(readAppUpdateState(home, 'notes')).toEqual({ ...checked, last_check_error: 'offline' });
  recordCheck(home, 'notes', { ok: true, checkedAt: 'second' });
  expect(readAppUpdateState(home, 'notes')).toEqual(checked);
  recordInstall(home, 'notes', '1.1.0', github);
  expect(readAppUpdateState(home, 'notes')).toEqual({ ...fresh, installed_version: '1.1.0' });
});

test('any id is a plain key, and only an install creates a record', () => {
  recordSkip(home, 'constructor', '1.0.0');
  recordCheck(home, '__proto__', { ok: false, checkedAt: 'now', error: 'offline' });
  expect(readFiles(join(home, '.kivostrell'))).toEqual({});
  for (const id of ['..', '__proto__', 'a/b', 'gone']) recordInstall(home, id, '1.0.0', github);
  deleteAppUpdateState(home, 'gone');
  expect(Object.keys(loadStore(home).apps)).toEqual(['_', '__proto__', 'a_b']);
});

test('a damaged file is copied aside, and an unreadable one is never replaced', () => {
  writeFiles('', { [file]: 'not json' });
  expect(loadStore(home).apps).toEqual({});
  recordInstall(home, 'notes', '1.0.0', github);
  expect(Object.values(readFiles(join(home, '.kivostrell')))).toContain('not json');

  // A link to itself cannot be read even by root, but a rename would replace it.
  renameSync(file, `${file}.real`);
  symlinkSync(file, file);
  expect(loadStore(home).apps).toEqual({});
  expect(() => recordInstall(home, 'other', '1.0.0', github)).toThrow('ELOOP');
  rmSync(file);
  expect(readFileSync(`${file}.real`, 'utf8')).toContain('notes');
});

test("a folder's first readable manifest decides its subscription", () => {
  const legacy = { 'kivo.json': `{"manifest":${manifestOf('1.0.0')}}` };
  const cases: [Record<string, string>, string | undefined][] = [
    [{ 'manifest.json': manifestOf('3.0.0'), 'manifest.v2.json': manifestOf('2.0.0') }, '3.0.0'],
    [{ 'manifest.json': '{', 'manifest.v2.json': manifestOf('2.0.0'), ...legacy }, '2.0.0'],
    [legacy, '1.0.0'],
    [{ 'manifest.json': manifestOf('1.0.0', { type: 'lan' }) }, undefined],
    [{ 'manifest.json': manifestOf('1.0.0', { type: 'directory', path: 'here' }) }, undefined],
    [{ 'manifest.json': manifestOf('1.0.0', { type: 'directory', path: '//host/x' }) }, undefined],
    [{}, undefined],
  ];
  for (const [index, [files, version]] of cases.entries()) {
    const id = `app${index}`;
    writeFiles(join(home, id), files);
    expect(recordInstallFromDir(home, id, join(home, id)), id).toBe(version !== undefined);
    expect(readAppUpdateState(home, id)?.installed_version, id).toBe(version);
  }
});

test('repairs drop the old browser source, normalize addresses and add missing records', () => {
  const variant = { family_id: 'f', variant_id: 'v', release_id: 'r' };
  const market = {
    type: 'marketplace',
    base_url: 'https://m.example/market/',
    ...variant,
  } as const;
  recordInstall(home, 'app.local.browser', '1.0.0', github);
  recordInstall(home, 'bought', '1.0.0', market);
  recordCheck(home, 'bought', { ok: false, checkedAt: 'now', error: 'HTTP 404' });
  writeFiles(join(home, 'apps'), {
    'app.local.browser/main/manifest.json': manifestOf('1.0.0'),
    'bought/main/manifest.json': manifestOf('9.0.0'),
    'draft/branch/manifest.json': manifestOf('0.1.0'),
    'flat/manifest.json': manifestOf('0.2.0'),
    'split/branch/manifest.json': manifestOf('9.0.0'),
    'split/main/manifest.json': manifestOf('0.3.0'),
  });
  mkdirSync(join(home, 'apps/empty'));

  expect(migrateUpdateSubscriptions(home)).toEqual({ removed: 1, normalized: 1 });
  expect(backfillInstalledUpdateSubscriptions(home, join(home, 'apps'))).toEqual({
    scanned: 6,
    written: 3,
  });
  const { apps } = loadStore(home);
  expect(Object.entries(apps).map(([id, one]) => `${id} ${one.installed_version}`)).toEqual([
    'bought 1.0.0',
    'draft 0.1.0',
    'flat 0.2.0',
    'split 0.3.0',
  ]);
  expect(apps.bought).toMatchObject({
    update_source: { base_url: 'https://m.example' },
    last_check_error: null,
  });
});
