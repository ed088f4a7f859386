import { mkdir, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveAppRuntimeDir, resolveAppRuntimePath } from './app-layout.ts';
import { getAppContainerDir, setActiveAppMode } from './app-paths.ts';
import {
  clearIncomingPreview,
  makeIncomingReviewKey,
  registerIncomingPreview,
  resolveIncomingPreview,
  resolveIncomingReviewDir,
} from './incoming-previews.ts';

let userData = '';
beforeEach(async () => {
  userData = await useTemporaryUserData();
});

async function make(appId: string, ...files: string[]): Promise<void> {
  for (const file of files) {
    const path = join(getAppContainerDir(appId), file);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, '');
  }
}

test('an app is served from the copy that has a page, in every container layout', async () => {
  const [main, branch] = ['main/index.html', 'branch/index.html'];
  const cases: [files: string[], main: string, branch: string][] = [
    [['meta.json', main, branch], 'main split', 'branch split'],
    [[main, branch], 'main partial-split', 'branch partial-split'],
    [['meta.json', branch, 'main/x'], 'branch split', 'branch split'],
    [['meta.json', main, 'branch/manifest.json'], 'main split', 'main split'],
    [['index.html', 'main/x'], 'root legacy-root', 'root legacy-root'],
    [['meta.json', 'lifecycle.jsonl'], 'none', 'none'],
    [[], 'none', 'none'],
  ];
  for (const [index, [files, ...expected]] of cases.entries()) {
    await make(`app${index}`, ...files);
    const served = (['main', 'branch'] as const).map((mode) => {
      const found = resolveAppRuntimeDir(`app${index}`, mode);
      return found ? `${found.mode} ${found.layout}` : 'none';
    });
    expect(served, files.join()).toEqual(expected);
  }

  const at = (path: string) => resolveAppRuntimePath('app0', path);
  expect(at('index.html')).toBe(join(getAppContainerDir('app0'), branch));
  setActiveAppMode('app0', 'main');
  expect(at('index.html')).toBe(join(getAppContainerDir('app0'), main));
  expect(at('../branch/index.html')).toBeNull();
});

test('a page that a power failure has emptied or filled with zeros gives way to the other copy', async () => {
  await make('app', 'main/index.html', 'branch/index.html');
  const write = (copy: string, text: string) =>
    writeFile(join(getAppContainerDir('app'), copy, 'index.html'), text);
  await write('branch', '<p>');
  for (const damaged of ['', '\0\0\0']) {
    await write('main', damaged);
    expect(resolveAppRuntimeDir('app', 'main')?.mode).toBe('branch');
  }
});

test('a preview must be a folder below the app’s incoming directory', async () => {
  const key = makeIncomingReviewKey('a/b', 'r 1');
  const folder = resolveIncomingReviewDir('app', key) ?? '';
  expect(folder).toBe(join(getAppContainerDir('app'), 'incoming', 'a_b-r_1'));
  for (const bad of ['', '.', '..', '..x']) expect(resolveIncomingReviewDir('app', bad)).toBeNull();

  await make('app', 'incoming/a_b-r_1/index.html', 'main/index.html');
  await symlink(userData, join(getAppContainerDir('app'), 'incoming', 'link'));
  const outside = ['main', 'incoming', 'incoming/link'];
  for (const path of outside) {
    const register = () => registerIncomingPreview('app', join(getAppContainerDir('app'), path));
    expect(register, path).toThrow('must live under the app incoming directory');
  }
  expect(() => registerIncomingPreview('app', 'incoming')).toThrow('invalid incoming preview path');

  registerIncomingPreview('app', folder);
  expect(resolveIncomingPreview('app')).toBe(folder);
  await rm(join(folder, 'index.html'));
  expect([resolveIncomingPreview('app'), clearIncomingPreview('app')]).toEqual([null, false]);
});
