import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type AppMeta,
  clearInProgressOp,
  initMeta,
  readMeta,
  setInProgressOp,
  writeMeta,
} from './meta.ts';

let folder = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'app-meta-'));
});
afterEach(() => rm(folder, { recursive: true }));

const base = { schemaVersion: 1, hasMain: true, branchCreatedAt: '2026-05-20T11:00:00.000Z' };
const ts = base.branchCreatedAt;

test('metadata is accepted only if it is complete and of the current version', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await readMeta(folder)).toBeUndefined();
  expect(warn).not.toHaveBeenCalled();

  const marked = (op: object) => JSON.stringify({ ...base, in_progress_op: op });
  const valid = [
    JSON.stringify({ ...base, custom: { kept: true } }),
    marked({ type: 'merge', step: 2, ts, oldMainTrashName: '../x' }),
    marked({ type: 'discard', step: 2, ts }),
  ];
  const invalid = [
    '{ "hasMain": tr',
    '[]',
    '{"hasMain":true}',
    JSON.stringify({ ...base, schemaVersion: 2 }),
    marked({ type: 'rollback', step: 1, ts }),
    marked({ type: 'merge', step: 99, ts }),
    marked({ type: 'discard', step: 3, ts }),
    marked({ type: 'merge', step: 1 }),
  ];
  for (const text of [...valid, ...invalid]) {
    await writeFile(join(folder, 'meta.json'), text);
    const expected = valid.includes(text) ? JSON.parse(text) : undefined;
    expect(await readMeta(folder), text).toEqual(expected);
  }
  await rm(join(folder, 'meta.json'));
  await mkdir(join(folder, 'meta.json'));
  expect(await readMeta(folder)).toBeUndefined();
  expect(warn).toHaveBeenCalledTimes(invalid.length + 1);
  warn.mockRestore();
});

test('the marker is set and cleared without touching other keys', async () => {
  const synced: string[] = [];
  const options = { fsyncParent: async (path: string) => void synced.push(path) };
  await expect(setInProgressOp(folder, { type: 'merge', step: 1, ts })).rejects.toThrow(
    'missing or corrupt',
  );
  const fresh = await initMeta(folder, options);
  await writeMeta(folder, { ...fresh, custom: 1 });
  await setInProgressOp(folder, { type: 'merge', step: 1, ts }, options);
  await setInProgressOp(folder, { type: 'discard', step: 2, ts });
  const marked: AppMeta = {
    ...fresh,
    custom: 1,
    in_progress_op: { type: 'discard', step: 2, ts },
  };
  expect(await readMeta(folder)).toEqual(marked);
  await clearInProgressOp(folder, options);
  expect(await readFile(join(folder, 'meta.json'), 'utf8')).toBe(
    JSON.stringify({ ...fresh, custom: 1 }, null, 2),
  );
  expect(synced).toEqual([folder, folder, folder]);
  expect(await readdir(folder)).toEqual(['meta.json']);
});
