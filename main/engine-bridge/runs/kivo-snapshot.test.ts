import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resolveAppDir } from '../../app-home/app-paths.ts';
import { createFileBroker } from '../../file-broker/file-broker.ts';
import { getFileBroker } from '../../file-broker/services.ts';
import { AppSeqAllocator } from '../../logs/sequence.ts';
import {
  scanAndRollbackOrphans,
  snapshotBegin,
  snapshotCommit,
  snapshotRollback,
} from './kivo-snapshot.ts';

const appId = 'app.local.notes';
let folder: string;
let appDir: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kivo-snapshot-'));
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', folder);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  appDir = resolveAppDir(appId);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

function write(files: Record<string, string>, root = appDir): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
}

/** Every entry below the app's folder: text of files, target of links. */
function read(root = appDir, prefix = ''): Record<string, string> {
  const found: Record<string, string> = {};
  for (const entry of readdirSync(root, { withFileTypes: true })) {
    const name = prefix + entry.name;
    if (entry.isDirectory())
      Object.assign(found, { [`${name}/`]: '' }, read(join(root, entry.name), `${name}/`));
    else if (entry.isSymbolicLink()) found[name] = `→ ${readlinkSync(join(root, entry.name))}`;
    else found[name] = readFileSync(join(root, entry.name), 'utf8');
  }
  return found;
}

test('a failed run is rolled back except for the logs, and a successful one is kept', async () => {
  write({
    'index.html': 'old',
    'js/app.js': 'old',
    'gone.txt': 'here',
    'logs/a.log': '1',
    '.nosource': 'mine',
  });
  symlinkSync('/nowhere', join(appDir, 'link'));
  const before = read();
  const work = () => {
    write({ 'index.html': 'new', 'new/deep/file.txt': 'x', 'logs/a.log': '1\n2' });
    rmSync(join(appDir, 'gone.txt'));
    rmSync(join(appDir, 'js'), { recursive: true });
    write({ js: 'now a file' });
    rmSync(join(appDir, 'link'));
    symlinkSync('/elsewhere', join(appDir, 'link'));
  };

  await snapshotBegin(appId, 'run/1');
  work();
  await snapshotBegin(appId, 'run/1');
  await snapshotRollback(appId, 'run/1');
  expect(read()).toEqual({ ...before, 'logs/a.log': '1\n2' });
  // The rollback creates a new revision, which the next write accepts as consistent.
  const appRev = await getFileBroker().getAppRev(appId);
  expect(appRev).toBe(1);
  const relativePath = 'index.html';
  const change = { appId, relativePath, content: 'next', expectedAppRev: appRev };
  expect(await getFileBroker().writeAppFile(change)).toMatchObject({ newAppRev: 2 });

  await snapshotBegin(appId, 'run2');
  work();
  const after = read();
  await snapshotCommit(appId, 'run2');
  await scanAndRollbackOrphans();
  const kept = Object.entries(after).filter(([name]) => !name.startsWith('.run-snapshot-'));
  expect(read()).toEqual(Object.fromEntries(kept));
});

test('a failed run that created its app removes the app again', async () => {
  await snapshotBegin(appId, 'run1');
  write({ 'index.html': 'new', 'icons/icon.svg': 'x' });
  await snapshotRollback(appId, 'run1');
  expect(existsSync(appDir)).toBe(false);
});

test('an app that has only its stable copy is worked on as it is', async () => {
  write({ 'index.html': 'stable' }, resolveAppDir(appId, 'main'));
  await snapshotBegin(appId, 'run1');
  expect(readFileSync(join(appDir, 'index.html'), 'utf8')).toBe('stable');
  write({ 'index.html': 'new' });
  await snapshotRollback(appId, 'run1');
  expect(readFileSync(join(appDir, 'index.html'), 'utf8')).toBe('stable');
});

test.skipIf(process.platform !== 'linux')('what cannot be copied is never wiped', async () => {
  // A path at the system's length limit no longer fits once the snapshot folder is prefixed.
  const longestPath = 4095;
  let deep = 'deep';
  while (join(appDir, deep).length < longestPath - 210) deep += `/${'d'.repeat(200)}`;
  const name = 'f'.repeat(longestPath - join(appDir, deep).length - 1);
  write({ 'index.html': 'old', [join(deep, name)]: 'the only one' });
  await snapshotBegin(appId, 'run1');
  write({ 'index.html': 'new' });
  await snapshotRollback(appId, 'run1');
  expect(readdirSync(appDir).sort()).toEqual(['deep', 'index.html']);
  expect(readFileSync(join(appDir, deep, name), 'utf8')).toBe('the only one');
});

test('a process killed at any point of a run leaves the app as it was', async () => {
  const files = Object.fromEntries(
    Array.from({ length: 60 }, (_, i) => [`part${i % 7}/file${i}.txt`, `${i}`.repeat(2000)]),
  );
  write(files);
  const before = read();
  // Starts a run, changes everything and fails, in a loop.
  const program = `
    import { getFileBroker } from '${new URL('../../file-broker/services.ts', import.meta.url).href}';
    import * as snapshot from '${new URL('./kivo-snapshot.ts', import.meta.url).href}';
    const appId = '${appId}';
    const broker = getFileBroker();
    console.log = () => {};
    process.stdout.write('ready');
    for (let round = 0; ; round++) {
      await snapshot.snapshotBegin(appId, 'run' + round);
      let expectedAppRev = await broker.getAppRev(appId);
      for (let i = 0; i < 30; i++) {
        const relativePath = 'part' + (i % 7) + '/file' + i + '.txt';
        const { newAppRev } = i % 3
          ? await broker.writeAppFile({ appId, relativePath, content: 'new', expectedAppRev })
          : await broker.deleteAppFile({ appId, relativePath, expectedAppRev });
        const writes = [{ relativePath: 'new' + i, content: '' }, { relativePath: 'a/b' + i, content: '' }];
        ({ newAppRev: expectedAppRev } = await broker.writeMultiple({ appId, writes, expectedAppRev: newAppRev }));
      }
      await snapshot.snapshotRollback(appId, 'run' + round);
    }`;
  for (let round = 0; round < 12; round++) {
    const child = spawn(process.execPath, ['--input-type=module', '-e', program], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    await once(child.stdout, 'data');
    await wait(round * 11);
    child.kill('SIGKILL');
    await once(child, 'exit');
    await scanAndRollbackOrphans();
    expect(read(), `killed after ${round * 11} ms`).toEqual(before);
    await expect(createFileBroker(new AppSeqAllocator()).getAppRev(appId)).resolves.toBeTypeOf(
      'number',
    );
  }
});
