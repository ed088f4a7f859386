import { existsSync } from 'node:fs';
import { appendFile, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { dismissDamagedFiles, listDamagedFiles } from './damage-reports.ts';
import { DiskGuard, makeRoomForStart } from './disk-space.ts';
import { restoreWebStorage } from './web-storage-links.ts';

const GIGABYTE = 2 ** 30;
let folder: string;

beforeEach(async () => {
  folder = await useTemporaryUserData();
  vi.spyOn(console, 'warn').mockReturnValue();
});

test('a full disk gives up the reserve and is reported once, until there is room again', async () => {
  let free = 2 * GIGABYTE;
  const guard = new DiskGuard(async () => free);
  guard.keepsReserve = true;
  await guard.check();
  const reserve = join(folder, 'disk-reserve');
  expect((await stat(reserve)).size).toBe(64 * 2 ** 20);
  const reports = [];
  for (free of [1000, 64 * 2 ** 20, 2 * GIGABYTE, 1000]) {
    await guard.check();
    reports.push([
      listDamagedFiles()
        .map(({ kind }) => kind)
        .join(),
      existsSync(reserve),
    ]);
    dismissDamagedFiles([folder]);
  }
  expect(reports).toEqual([
    ['disk-full', false],
    ['', false],
    ['', true],
    ['disk-full', false],
  ]);
  await expect(makeRoomForStart(async () => 1000)).rejects.toThrow('The disk is full.');
});

test('the next start brings back the local storage that the browser has emptied on a full disk', async () => {
  const storage = 'web-profile/Default/Storage/ext/ia/b=/0D6E/Local Storage/leveldb';
  const database = join(folder, storage);
  const write = async (files: Record<string, string>) => {
    await mkdir(database, { recursive: true });
    for (const [name, text] of Object.entries(files)) await writeFile(join(database, name), text);
  };
  const readLog = (name: string) => readFile(join(database, name), 'utf8');
  let free = GIGABYTE / 2;
  const guard = new DiskGuard(async () => free);
  const first = { CURRENT: 'MANIFEST-000001\n', 'MANIFEST-000001': 'first', '000003.log': 'diary' };
  await write(first);
  await guard.check();
  await appendFile(join(database, '000003.log'), ', more');

  // As after any other start: the browser has only gone on to its next files.
  await rename(join(database, 'MANIFEST-000001'), join(database, 'MANIFEST-000004'));
  await rename(join(database, '000003.log'), join(database, '000005.log'));
  await guard.check();
  await appendFile(join(database, '000005.log'), ', newest');
  expect(restoreWebStorage()).toBe(false);
  expect(await readLog('000005.log')).toBe('diary, more, newest');

  // Without a full disk, storage that begins anew was meant to.
  await guard.check();
  await rm(database, { recursive: true });
  await write({ ...first, '000003.log': 'new' });
  await guard.check();
  expect(restoreWebStorage()).toBe(false);
  expect(await readLog('000003.log')).toBe('new');

  free = 1000;
  await guard.check();
  await rm(database, { recursive: true });
  await write({ ...first, '000003.log': 'empty' });
  await guard.check();
  expect(restoreWebStorage()).toBe(true);
  expect(await readLog('000003.log')).toBe('new');
  expect(restoreWebStorage()).toBe(false);
});
