import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { createMachineIdResolver } from './machine-id.ts';

let folder: string;
const start = (askSystem: () => Promise<string>) =>
  createMachineIdResolver(() => folder, askSystem);
const noSystemId = () => Promise.reject(new Error('no id'));

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'machine-id-'));
  vi.spyOn(console, 'warn').mockReturnValue();
  return () => rmSync(folder, { recursive: true });
});

test.each([
  ['  0123-abcd\n\n', 0o600, '0123-abcd'],
  ['0123 abcd', 0o600, 'SYSTEM'],
  ['0123-abcd', 0o640, process.platform === 'win32' ? '0123-abcd' : 'SYSTEM'],
])('a file with %j and mode %i gives %s', async (content, mode, id) => {
  writeFileSync(join(folder, '.machine-id'), content);
  chmodSync(join(folder, '.machine-id'), mode);
  expect(await start(async () => 'SYSTEM')()).toBe(id);
});

test('a random id is made once and holds at later starts', async () => {
  const resolve = start(noSystemId);
  const [first, second] = await Promise.all([resolve(), resolve()]);
  expect([second, await start(async () => 'SYSTEM')()]).toEqual([first, first]);
});

test('an id that cannot be stored is not used, and the next call tries again', async () => {
  mkdirSync(join(folder, '.machine-id'));
  const resolve = start(noSystemId);
  await expect(resolve()).rejects.toThrow(/OS lookup: no id; fallback persist: /);
  expect(readdirSync(folder)).toEqual(['.machine-id']);
  rmSync(join(folder, '.machine-id'), { recursive: true });
  expect(await resolve()).toMatch(/^[0-9a-f-]{36}$/);
});
