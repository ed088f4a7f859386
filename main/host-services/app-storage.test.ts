import { runInNewContext } from 'node:vm';
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hasRoomFor } from '../core/disk-space.ts';
import { setMainWindow } from '../core/main-window.ts';
import { SHELL_PAGE } from '../core/shell-address.ts';
import { getAppValue, readAppStorage, sendAppStorage, setAppValue } from './app-storage.ts';

vi.mock('../core/disk-space.ts', () => ({ hasRoomFor: vi.fn(async () => true) }));
// The fake clock doesn't reach this module.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}));

let entries: Record<string, string>;
let isDown: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  isDown = false;
  entries = {
    'kivo-app:notes:kv:count': '3',
    'kivo-app:notes:kv:broken': '{',
    'kivo-app:notes:auth:token': '"secret"',
    'kivo-app:other:kv:count': '4',
  };
  const methods = {
    getItem: (name: string) => entries[name] ?? null,
    setItem: (name: string, text: string) => Reflect.set(entries, name, text),
  };
  const localStorage = new Proxy(methods, {
    ownKeys: () => Object.keys(entries),
    getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
  });
  const page = {
    url: SHELL_PAGE,
    async run(script: string) {
      if (isDown) throw new Error('the shell is reloading');
      return runInNewContext(script, { localStorage });
    },
  };
  setMainWindow({ page } as unknown as DesktopWindow);
});
afterEach(() => void vi.useRealTimers());

test("a read yields only the app's own valid entries", async () => {
  expect(await readAppStorage('notes')).toEqual({ count: 3 });
});

test('while the shell is away, an app learns nothing of its values, and its changes keep their order', async () => {
  isDown = true;
  const send = vi.fn();
  void sendAppStorage('notes', { isThere: () => true, send });
  const saved = [setAppValue('notes', 'count', 4)];
  await vi.advanceTimersByTimeAsync(20_000);
  isDown = false;
  saved.push(setAppValue('notes', 'count', 5));
  await vi.advanceTimersByTimeAsync(5000);
  expect(await Promise.all(saved)).toEqual(['saved', 'saved']);
  expect(await readAppStorage('notes')).toEqual({ count: 5 });
  expect(send.mock.calls).toEqual([['kivo:storage-init', { count: 3 }]]);

  isDown = true;
  void sendAppStorage('notes', { isThere: () => true, send });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(send).toHaveBeenCalledOnce();
  isDown = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(send.mock.lastCall).toEqual(['kivo:storage-init', { count: 5 }]);
});

test('what an app asks for at once happens in that order, however long the disk takes', async () => {
  const slow = Promise.withResolvers<boolean>();
  vi.mocked(hasRoomFor).mockReturnValueOnce(slow.promise);
  const set = (value: number) => setAppValue('notes', 'count', value);
  const get = () => getAppValue('notes', 'count');
  const replies = [set(4), get(), set(5), get()];
  await vi.advanceTimersByTimeAsync(0);
  slow.resolve(true);
  expect(await Promise.all(replies)).toEqual(['saved', 4, 'saved', 5]);
});

test('a value for which the disk has no room is refused', async () => {
  vi.mocked(hasRoomFor).mockResolvedValueOnce(false);
  expect(await setAppValue('notes', 'count', 4)).toBe('disk-full');
  expect(await readAppStorage('notes')).toEqual({ count: 3 });
});
