import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ensureAppBranchDir } from '../app-branch/ensure-branch.ts';
import { readMeta } from '../app-branch/meta.ts';
import {
  getActiveAppMode,
  getAppContainerDir,
  getAppsRoot,
  readAppRevFast,
  resolveAppDir,
  resolveAppFilePath,
  resolveAppRevMetaPath,
  setActiveAppMode,
} from './app-paths.ts';

let userData = '';
beforeAll(async () => {
  userData = await mkdtemp(join(tmpdir(), 'app-paths-'));
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', userData);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(userData, { recursive: true });
});

test('an id maps to one folder below the apps root, or is rejected', () => {
  const cases: [string, string][] = [
    ['Foo-bar.baz_1', 'Foo-bar.baz_1'],
    ['foo/bar..%baz', 'foo_bar.._baz'],
    ['../etc/passwd', '.._etc_passwd'],
    ['😀', '__'],
  ];
  for (const [id, folder] of cases) {
    expect(getAppContainerDir(id), id).toBe(join(getAppsRoot(), folder));
  }
  for (const id of ['', '.', '..', '...']) {
    expect(() => getAppContainerDir(id), id).toThrow('INVALID_APP_ID');
  }
});

test('a file path stays inside its copy', () => {
  const cases: [string, string | undefined][] = [
    ['index.html', 'index.html'],
    ['code\\a/./b/../c.js', 'code/a/c.js'],
    ['..data/x', '..data/x'],
    ['', undefined],
    ['..', undefined],
    ['foo/../../bar', undefined],
    ['..\\..\\x', undefined],
    ['/etc/passwd', undefined],
    ['C:\\x', undefined],
    ['a\0b', undefined],
  ];
  for (const [path, expected] of cases) {
    const inside = expected && join(getAppsRoot(), 'app', 'main', expected);
    expect(resolveAppFilePath('app', path, 'main'), path).toBe(inside);
  }
});

test('the active copy is tracked per container and does not affect writers', () => {
  expect(getActiveAppMode('foo/bar')).toBe('branch');
  setActiveAppMode('foo/bar', 'main');
  expect([getActiveAppMode('foo_bar'), getActiveAppMode('other')]).toEqual(['main', 'branch']);
  expect(resolveAppDir('foo/bar')).toBe(join(getAppsRoot(), 'foo_bar', 'branch'));
});

test('a new app gets a branch copy and metadata, and existing metadata is kept', async () => {
  await ensureAppBranchDir('new');
  expect((await readdir(getAppContainerDir('new'))).sort()).toEqual(['branch', 'meta.json']);
  expect((await readMeta(getAppContainerDir('new')))?.hasMain).toBe(false);

  const record = join(getAppContainerDir('new'), 'meta.json');
  await writeFile(record, 'whatever');
  await ensureAppBranchDir('new');
  expect(await readFile(record, 'utf8')).toBe('whatever');
});

test('the fast revision is a number whatever the file holds', async () => {
  await ensureAppBranchDir('rev');
  const read = async (text: string) => {
    await writeFile(resolveAppRevMetaPath('rev'), text);
    return readAppRevFast('rev');
  };
  expect(readAppRevFast('rev')).toBe(0);
  expect([await read('42\n'), await read('-1'), await read('x'), await read('')]).toEqual([
    42, 0, 0, 0,
  ]);
});
