import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { atomicWrite } from './atomic-write.ts';

test('a write is applied completely or leaves the folder unchanged', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'atomic-write-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'data.json');
  await writeFile(file, 'a much longer old content');

  const contents = Array.from({ length: 20 }, (_, i) => `${i}`.repeat(i * 50));
  await Promise.all(contents.map((content) => atomicWrite(file, content)));
  expect(contents).toContain(await readFile(file, 'utf8'));

  // A folder in the way makes the last step fail.
  await mkdir(join(folder, 'taken', 'inner'), { recursive: true });
  await expect(atomicWrite(join(folder, 'taken'), 'x')).rejects.toThrow();
  await expect(atomicWrite(join(folder, 'missing', 'x'), 'x')).rejects.toThrow('ENOENT');
  expect((await readdir(folder)).sort()).toEqual(['data.json', 'taken']);
});
