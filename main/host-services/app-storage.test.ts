import { beforeEach, expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getShellStorage } from '../core/shell-storage.ts';
import {
  getAppValue,
  listAppEntries,
  MAX_APP_STORAGE_CHARS,
  readAppStorage,
  removeAppValue,
  setAppValue,
} from './app-storage.ts';

beforeEach(async () => void (await useTemporaryUserData()));

test("a read yields only the app's own valid entries", async () => {
  const entries = {
    'kivo-app:notes:kv:count': '3',
    'kivo-app:notes:kv:%_': '"odd"',
    'kivo-app:notes:kv:broken': '{',
    'kivo-app:notes:auth:token': '"secret"',
    'kivo-app:notes2:kv:count': '4',
  };
  for (const [key, value] of Object.entries(entries)) getShellStorage().write(key, value);
  expect(await readAppStorage('notes')).toEqual({ count: 3, '%_': 'odd' });
  expect(await listAppEntries('notes', { keyPrefix: 'c', maxChars: 0 })).toEqual([
    { key: 'count', value: '' },
  ]);
  expect(await listAppEntries('notes', { maxEntries: 1 })).toHaveLength(1);
  expect(await getAppValue('notes', 'broken')).toBeNull();
});

test('an app that has filled its storage stops no other, and can make room', async () => {
  const photo = 'x'.repeat(MAX_APP_STORAGE_CHARS / 4);
  const save = (key: string) => setAppValue('photos', key, photo);
  const replies = [await save('1'), await save('2'), await save('3'), await save('4')];
  expect(replies).toEqual(['saved', 'saved', 'saved', 'storage-full']);
  expect(await setAppValue('photos', '1', 'small')).toBe('saved');
  expect(await save('4')).toBe('saved');
  await removeAppValue('photos', '4');
  expect(await save('5')).toBe('saved');
  expect(await save('6')).toBe('storage-full');
  expect(await setAppValue('notes', 'first', photo)).toBe('saved');
});
