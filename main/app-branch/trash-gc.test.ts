import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  listTrashEntries,
  redactPath,
  redactPathsInMessage,
  runTrashGC,
  runTrashGCForAllApps,
  trashApp,
} from './trash-gc.ts';

let folder = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'app-trash-'));
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => rm(folder, { recursive: true }));

const nameOf = (day: number) => `main-2026-05-0${day}T20-00-00.000Z`;

async function fill(trash: string, sizes: number[]): Promise<void> {
  for (const [index, size] of sizes.entries()) {
    const data = join(trash, nameOf(sizes.length - index), 'data');
    await mkdir(data, { recursive: true });
    await writeFile(join(data, 'x'), 'x'.repeat(size));
  }
}

test('the limits evict the oldest copies and never the newest', async () => {
  // Sizes from the newest to the oldest, and how many of them stay.
  const cases: [sizes: number[], maxEntries: number, maxBytes: number, kept: number][] = [
    [[5], 0, 0, 1],
    [[1, 1, 1, 1, 1], 3, Number.POSITIVE_INFINITY, 3],
    [[200, 200, 200, 200], 10, 500, 2],
    [[1024, 64], 10, 100, 1],
    [[300, 300, 300, 300, 300], 3, 600, 2],
    [[100, 450, 50], 10, 500, 1],
    [[], 10, 10, 0],
  ];
  for (const [sizes, maxEntries, maxBytes, kept] of cases) {
    const trash = join(folder, sizes.join('-') || 'none');
    await fill(trash, sizes);
    const removed = await runTrashGC(trash, { maxEntries, maxBytes });
    const days = sizes.map((_, index) => index + 1);
    expect(
      removed.map(({ name }) => name),
      trash,
    ).toEqual(days.slice(0, sizes.length - kept).map(nameOf));
    expect((await listTrashEntries(trash)).map(({ bytes }) => bytes)).toEqual(sizes.slice(0, kept));
  }
});

test('unrelated entries are neither listed nor removed, and half-removed copies are cleaned up', async () => {
  const others = ['main-..', 'main- has space', 'random', 'main-not-a-date', 'main-2026-05-20'];
  for (const name of [...others, '.unfinished-branch/x']) {
    await mkdir(join(folder, name), { recursive: true });
  }
  await writeFile(join(folder, nameOf(1)), '');
  await symlink(tmpdir(), join(folder, nameOf(2)));
  expect(await runTrashGC(folder, { maxEntries: 0, maxBytes: 0 })).toEqual([]);
  expect((await readdir(folder)).sort()).toEqual([...others, nameOf(1), nameOf(2)].sort());
});

test('copies with the same timestamp get numbered suffixes, up to a limit', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-01T20:00:00Z') });
  try {
    const names: string[] = [];
    for (let number = 0; number <= 11; number++) {
      const source = join(folder, 'copy');
      await mkdir(source, { recursive: true });
      const moved = trashApp(source, 'main', join(folder, '.trash'));
      if (number === 11) await expect(moved).rejects.toThrow('TRASH_NAME_TAKEN');
      else names.push((await moved).slice(folder.length));
    }
    expect(names.slice(0, 2)).toEqual([`/.trash/${nameOf(1)}`, `/.trash/${nameOf(1)}-1`]);
    expect((await listTrashEntries(join(folder, '.trash')))[0]?.name).toBe(`${nameOf(1)}-10`);
    expect(await readdir(folder)).toContain('copy');
  } finally {
    vi.useRealTimers();
  }
});

test('a sweep visits every app that has a trash', async () => {
  await fill(join(folder, 'a', '.trash'), [1, 1]);
  await fill(join(folder, '.hidden', '.trash'), [1, 1]);
  await mkdir(join(folder, 'b'));
  const results = await runTrashGCForAllApps(folder, { maxEntries: 1 });
  expect(results.map(({ appId, deleted }) => [appId, deleted.length])).toEqual([['a', 1]]);
  expect(await runTrashGCForAllApps(join(folder, 'missing'))).toEqual([]);
});

test('warnings show paths relative to the trash, not absolute paths', () => {
  expect(redactPath('/etc/passwd')).toBe('<redacted-path>');
  expect(redactPath('')).toBe('<redacted-path>');
  const cases = [
    [
      "EBUSY: busy, rmdir '/home/Jane Doe/apps/a/.trash/main-1/x'",
      "EBUSY: busy, rmdir '.../.trash/main-1/x'",
    ],
    ['cannot read C:\\Users\\Jane Doe\\apps: gone', 'cannot read <redacted-path>: gone'],
    ['from /home/jane/a to /home/jane/b', 'from <redacted-path> to <redacted-path>'],
    ['read and/or write failed', 'read and/or write failed'],
  ];
  for (const [message = '', expected] of cases)
    expect(redactPathsInMessage(message)).toBe(expected);
});
