import { renameSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { atomicWrite, replaceFileSync } from './atomic-write.ts';

vi.mock('node:fs', { spy: true });
vi.mock('node:fs/promises', { spy: true });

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

test('on Windows a write waits until a virus scanner has let go of the file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'atomic-write-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'data.json');
  const locked = Object.assign(new Error('locked'), { code: 'EPERM' });
  const lockOnce = () => {
    vi.mocked(rename).mockRejectedValueOnce(locked);
    vi.mocked(renameSync).mockImplementationOnce(() => {
      throw locked;
    });
  };
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
  onTestFinished(() => platform.mockRestore());
  lockOnce();
  await expect(atomicWrite(file, 'x')).rejects.toThrow('locked');
  expect(() => replaceFileSync(file, 'x')).toThrow('locked');

  platform.mockReturnValue('win32');
  lockOnce();
  await atomicWrite(file, 'new');
  expect(await readFile(file, 'utf8')).toBe('new');
  replaceFileSync(file, 'newer');
  expect(await readFile(file, 'utf8')).toBe('newer');
});
