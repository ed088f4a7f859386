import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import {
  getAppContainerDir,
  resolveAppDir,
  resolveAppLogPath,
  resolveAppRevMetaPath,
} from '../app-home/app-paths.ts';
import { AppSeqAllocator } from '../logs/sequence.ts';
import { createFileBroker, type DesktopFileBroker } from './file-broker.ts';

const appId = 'app.local.notes';
let broker: DesktopFileBroker;

beforeEach(async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  broker = createFileBroker(new AppSeqAllocator());
});

const write = (relativePath: string, content: string, expectedAppRev: number) =>
  broker.writeAppFile({ appId, relativePath, content, expectedAppRev });
const remove = (relativePath: string, expectedAppRev: number) =>
  broker.deleteAppFile({ appId, relativePath, expectedAppRev });
const batch = (writes: Record<string, string>, deletes: string[], expectedAppRev: number) =>
  broker.writeMultiple({
    appId,
    expectedAppRev,
    writes: Object.entries(writes).map(([relativePath, content]) => ({ relativePath, content })),
    deletes,
  });

/** Every file of the branch copy with its content. */
async function files(): Promise<Record<string, string>> {
  const entries = await readdir(resolveAppDir(appId), { recursive: true, withFileTypes: true });
  const result: Record<string, string> = {};
  for (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    const name = path.slice(resolveAppDir(appId).length + 1).replaceAll('\\', '/');
    result[name] = entry.isDirectory() ? '(folder)' : await readFile(path, 'utf8');
  }
  return result;
}

async function logged(): Promise<string[]> {
  const text = await readFile(resolveAppLogPath(appId, 'rev-log'), 'utf8');
  return text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line))
    .map(
      ({ seq, app_rev, action, file, bytes }) => `${seq} r${app_rev} ${action} ${file} ${bytes}`,
    );
}

test('each change creates the next revision and is logged', async () => {
  expect(await broker.getAppRev(appId)).toBe(0);
  expect(await write('code\\a.js', 'ü', 0)).toEqual({ newAppRev: 1, bytesWritten: 2 });
  await write('kivo.json', '{}', 1);
  expect(await batch({ 'b.js': 'b', 'code/a.js': 'a' }, ['gone.js', 'kivo.js'], 2)).toEqual({
    newAppRev: 3,
    writtenPaths: ['b.js', 'code/a.js'],
    deletedPaths: [],
  });
  expect(await batch({ 'c.js': 'c' }, ['b.js'], 3)).toMatchObject({ deletedPaths: ['b.js'] });
  expect(await remove('c.js', 4)).toEqual({ newAppRev: 5 });
  // A batch that finds nothing to do is no change.
  expect(await batch({}, ['gone.js'], 5)).toMatchObject({ newAppRev: 5 });

  expect(await files()).toEqual({ code: '(folder)', 'code/a.js': 'a', 'kivo.json': '{}' });
  expect(await logged()).toEqual([
    '0 r1 write code/a.js 2',
    '1 r2 write kivo.json 2',
    '2 r3 write b.js 1',
    '3 r3 write code/a.js 1',
    '4 r4 write c.js 1',
    '5 r4 delete b.js undefined',
    '6 r5 delete c.js undefined',
  ]);
  expect(await readFile(resolveAppRevMetaPath(appId), 'utf8')).toBe('5');
});

test('invalid changes are refused before anything is modified', async () => {
  await batch({ 'kivo.json': '{}', 'code/a.js': 'a' }, [], 0);
  const before = await files();
  const tooLong = 'ü'.repeat(5 * 1024 * 1024 + 1);
  const cases: [string, () => Promise<unknown>][] = [
    ['size_exceeded', () => write('../x', tooLong, 9)],
    ['size_exceeded', () => batch({ x: tooLong }, [], 9)],
    ['path_denied', () => write('../x', '', 9)],
    ['path_denied', () => write('.', '', 1)],
    ['path_denied', () => remove('/etc/passwd', 9)],
    ['path_denied', () => batch({ x: '', '../x': '' }, [], 9)],
    ['path_denied', () => batch({ x: '', './x': '' }, [], 1)],
    ['path_denied', () => batch({ x: '' }, ['x'], 1)],
    ['path_denied', () => batch({ code: '' }, [], 1)],
    ['path_denied', () => batch({ x: '' }, ['code'], 1)],
    ['path_denied', () => batch({}, ['.'], 1)],
    ['protected_file', () => remove('./kivo.json', 9)],
    ['protected_file', () => remove('/kivo.json', 9)],
    ['protected_file', () => remove('manifest.json', 9)],
    ['protected_file', () => batch({ x: '' }, ['kivo.json'], 9)],
    ['not_found', () => remove('gone', 1)],
    ['io_error', () => remove('code', 1)],
    ['io_error', () => write('code', '', 1)],
    ['io_error', () => write('kivo.json/x', '', 1)],
    ['io_error', () => batch({}, [], 1)],
    ['io_error', () => batch({ 'new/x': '', 'kivo.json/x': '' }, [], 1)],
    ['io_error', () => batch({ new: '', 'new/x': '', 'code/a.js': '' }, ['kivo.jso'], 1)],
    ['io_error', () => broker.getAppRev('..')],
  ];
  for (const [code, change] of cases) {
    await expect(change(), String(change)).rejects.toMatchObject({ code });
  }
  const stale = [
    () => write('x', '', 0),
    () => remove('code/a.js', 0),
    () => batch({ x: '' }, [], 0),
  ];
  for (const change of stale) {
    await expect(change()).rejects.toMatchObject({ code: 'rev_mismatch', currentAppRev: 1 });
  }
  expect(await files()).toEqual(before);
  expect(await broker.getAppRev(appId)).toBe(1);
});

test('symbolic links cannot take a change out of the branch copy', async () => {
  const main = resolveAppDir(appId, 'main');
  await mkdir(main, { recursive: true });
  await writeFile(join(main, 'a'), 'stable');
  await symlink('../main', join(main, 'folder'));
  await symlink('../main/a', join(main, 'file'));
  // The first change restores the missing branch copy, links included.
  const changes = [
    () => write('folder/a', '', 0),
    () => write('folder/new/a', '', 0),
    () => write('file', '', 0),
    () => remove('folder/a', 0),
    () => batch({ 'folder/a': '' }, [], 0),
    () => batch({}, ['folder/a'], 0),
  ];
  for (const change of changes) {
    await expect(change(), String(change)).rejects.toMatchObject({ code: 'path_denied' });
  }
  await batch({}, ['folder', 'file'], 0);
  expect(await files()).toEqual({ a: 'stable' });
  expect(await readFile(join(main, 'a'), 'utf8')).toBe('stable');
});

test('of several changes to the same revision only the first succeeds', async () => {
  const results = await Promise.allSettled([
    batch({ a: '1', b: '1' }, [], 0),
    batch({ a: '2', b: '2' }, [], 0),
    write('a', '3', 0),
  ]);
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected']);
  expect(await files()).toEqual({ a: '1', b: '1' });
});

test('an interrupted commit is finished, and other revision mismatches are reported', async () => {
  const line = (rev: number) => `{"event_type":"APP_REV_COMMITTED","app_rev":${rev}}\n`;
  const cases: [stored: string | undefined, log: string | undefined, result: number | string][] = [
    [undefined, undefined, 0],
    ['0', undefined, 0],
    [undefined, '{"torn', 0],
    [undefined, line(1), 1],
    ['4', line(4) + line(5), 5],
    ['3', undefined, 'Inconsistent state: .app-rev says 3 but rev-log.jsonl missing.'],
    [
      undefined,
      line(5),
      'Inconsistent state: .app-rev missing but rev-log last entry has app_rev=5',
    ],
    ['5', line(4), 'Rev mismatch: .app-rev=5 vs rev-log last=4.'],
    ['3', line(5), 'Rev mismatch: .app-rev=3 vs rev-log last=5.'],
    ['\0', line(5), 'Corrupt .app-rev content'],
    ['-1', line(5), 'Corrupt .app-rev content: "-1"'],
  ];
  for (const [stored, log, result] of cases) {
    await rm(getAppContainerDir(appId), { recursive: true, force: true });
    await mkdir(getAppContainerDir(appId), { recursive: true });
    if (stored !== undefined) await writeFile(resolveAppRevMetaPath(appId), stored);
    if (log !== undefined) await writeFile(resolveAppLogPath(appId, 'rev-log'), log);
    const answer = broker.getAppRev(appId);
    if (typeof result === 'string') await expect(answer).rejects.toThrow(result);
    else expect(await answer, `${stored} ${log}`).toBe(result);
  }
});

test('the first change to an app that lost its branch copy starts from the stable one', async () => {
  await mkdir(resolveAppDir(appId, 'main'), { recursive: true });
  for (const name of ['a', 'b']) await writeFile(join(resolveAppDir(appId, 'main'), name), name);
  await remove('a', 0);
  expect(await files()).toEqual({ b: 'b' });
});

test('a rollback that changed files creates one more revision', async () => {
  await batch({ a: 'run', b: 'run' }, [], 0);
  await writeFile(join(resolveAppDir(appId), 'a'), 'before');
  await rename(join(resolveAppDir(appId), 'b'), join(resolveAppDir(appId), 'c'));
  await broker.commitRestore(appId, { written: ['a'], deleted: ['b'] });
  await broker.commitRestore(appId, { written: [], deleted: [] });
  expect(await broker.getAppRev(appId)).toBe(2);
  expect((await logged()).slice(2)).toEqual(['2 r2 write a 6', '3 r2 delete b undefined']);
});
