import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { atomicClone } from './atomic-mv.ts';
import { defaultBackoffMs, retryableMv } from './win-ebusy-retry.ts';

let folder = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'app-moves-'));
});
afterEach(() => rm(folder, { recursive: true }));

test('a clone is independent of its source, and its relative links point into it', async () => {
  const [source, clone] = [join(folder, 'source'), join(folder, 'clone')];
  await mkdir(join(source, 'data', 'empty'), { recursive: true });
  await writeFile(join(source, 'data', 'a'), 'old', { mode: 0o755 });
  await symlink('data/a', join(source, 'link'));
  await atomicClone(source, clone);
  await writeFile(join(clone, 'link'), 'new');

  expect(await readdir(join(clone, 'data'))).toEqual(['a', 'empty']);
  expect(await readlink(join(clone, 'link'))).toBe('data/a');
  expect(await readFile(join(source, 'data', 'a'), 'utf8')).toBe('old');
  expect((await stat(join(clone, 'data', 'a'))).mode & 0o777).toBe(0o755);

  await expect(atomicClone(join(folder, 'missing'), join(folder, 'x'))).rejects.toThrow();
  await expect(atomicClone(source, join(source, 'data', 'a'))).rejects.toThrow();
  expect(await readdir(folder)).toEqual(['clone', 'source']);
});

test('a move retries while a file is locked, then fails with a user message; other errors are not retried', async () => {
  const error = (code: string) => Object.assign(new Error(code), { code });
  const cases: [codes: string[], attempts: number, result: string][] = [
    [[], 1, 'moved'],
    [['EBUSY', 'EPERM', 'EACCES'], 4, 'moved'],
    [['EBUSY', 'EBUSY', 'EBUSY', 'EBUSY'], 4, 'FILE_LOCKED'],
    [['ENOENT'], 1, 'ENOENT'],
  ];
  for (const [codes, attempts, expected] of cases) {
    const queue = [...codes];
    let calls = 0;
    const move = async () => {
      calls++;
      const code = queue.shift();
      if (code) throw error(code);
    };
    const result = await retryableMv('a', 'b', { backoffMs: () => 0, move }).then(
      () => 'moved',
      (failure) => failure.code,
    );
    expect([calls, result], codes.join()).toEqual([attempts, expected]);
  }
  expect([0, 1, 2, 20].map((attempt) => defaultBackoffMs(attempt, () => 0.5))).toEqual([
    50, 100, 200, 5000,
  ]);
});
