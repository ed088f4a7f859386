import '../../testing/failing-files.ts';

import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { writeOlderData } from '../../testing/older-data.ts';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { readMeta } from '../app-branch/meta.ts';
import { getAppContainerDir, getAppsRoot } from '../app-home/app-paths.ts';
import { getUserDataDir } from '../core/paths.ts';
import { migrateFormerBrand } from './before-browser.ts';
import { migrateAppFolders, migrateLegacyAppBranchDirs } from './entry.ts';

vi.mock('../core/boot-diagnostics.ts', () => ({ bootLog: () => {}, describeError: String }));

let home: string;
beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  await useTemporaryUserData();
});

/** Turns the test's own folder into a home folder, with the user data folder inside. */
function makeHome(): void {
  home = getUserDataDir();
  for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
  process.env.KIVOSTRELL_USER_DATA_DIR = join(home, 'current');
  mkdirSync(getUserDataDir());
}

async function start(): Promise<void> {
  await migrateFormerBrand();
  await migrateAppFolders();
}

/** All files, without what depends on the time or on the number of attempts. */
function outcome(): Record<string, unknown> {
  const files = Object.entries(readFiles(home))
    .filter(([path]) => !/\.tmp-\d/.test(path))
    .map(([path, text]) => [
      path.replace(/\.bak-\d+/, '.bak'),
      /meta\.json$/.test(path) ? JSON.parse(text).hasMain : path.endsWith('migrated') || text,
    ]);
  return Object.fromEntries(files);
}

const inBothCopies = (appId: string, files: Record<string, unknown>) =>
  Object.fromEntries([
    [`current/apps/${appId}/meta.json`, true],
    ...['main', 'branch'].flatMap((copy) =>
      Object.entries(files).map(([name, text]) => [`current/apps/${appId}/${copy}/${name}`, text]),
    ),
  ]);

test('every older layout migrates once, and the former folders stay as they were', async () => {
  makeHome();
  writeOlderData(home);
  const former = readFiles(home);
  await start();

  const sha256 = createHash('sha256').update('kivostrell').digest('hex');
  const entries = [{ path: 'kivopad.txt', sha256, size: 10 }];
  expect(outcome()).toEqual({
    ...former,
    ...inBothCopies('app.local.kivopad', {
      'index.html': expect.stringContaining('<script src="code/kivopad.js"></script>'),
      'app.js': 'import "./js/kivo-util.js";',
      'js/kivo-util.js': '',
      'code/kivopad.js': 'document.title = typeof window.kivostrell',
      'kivo.json': expect.stringContaining('app.local.kivopad'),
      'session.json': '{"messages":[]}',
    }),
    ...inBothCopies('only-main', {
      'index.html': 'stable',
      'kivopad.txt': 'kivostrell',
      'manifest.json': JSON.stringify({ entries }, null, 2),
    }),
    ...inBothCopies('only-branch', { 'index.html': 'draft', 'kivo.json': expect.any(String) }),
    ...inBothCopies('from-agent', {
      'index.html': 'by the agent',
      'kivo.json': expect.any(String),
    }),
    'current/apps/app.local.kivopad/share-storage.db': 'visitors',
    'current/apps/app.local.kivopad/notes.jsonl': 'quarnstrell',
    'current/app-data/app_local_kivopad/files/note.txt': 'first note',
    'current/kivoagent/apps.bak/from-agent/index.html': 'by the agent',
    'current/kivoagent/apps.bak/from-agent/kivo.json': expect.any(String),
    'current/kivoagent/apps.bak/only-main/index.html': 'outdated',
    'current/.kivo-migrated': true,
    '.kivostrell/both.txt': 'newer',
    '.kivostrell/app-data/app.local.kivopad/secrets/token.v2.json': 'encrypted',
  });

  writeFiles(home, { 'QuarnStrell/later.txt': 'too late' });
  const migrated = readFiles(home);
  await start();
  expect(readFiles(home)).toEqual(migrated);
});

test('after a kill or a full disk at any step, the next start completes the migration', async () => {
  const prepare = () => {
    makeHome();
    writeOlderData(home);
  };
  prepare();
  await start();
  const expected = outcome();
  const stops = await stopAtEveryFileOperation({
    faults: ['killed', 'disk-full'],
    prepare,
    run: start,
    check: async () => {
      await start();
      // A repeated copy brings the session back to the root, where the shell keeps it anyway.
      const { 'current/apps/app.local.kivopad/session.json': _, ...found } = outcome();
      expect(found).toEqual(expected);
    },
  });
  expect(stops).toBeGreaterThan(100);
}, 240_000);

test('current data wins, and files in another encoding keep their bytes', async () => {
  makeHome();
  const latin1 = Buffer.from('café QuarnStrell', 'latin1');
  writeFiles(home, {
    'QuarnStrell/jobs.db': 'former',
    'QuarnStrell/jobs.db-wal': 'log of the former',
    'QuarnStrell/apps/app.local.quarnpad/old.txt': latin1,
    'QuarnStrell/apps/app.local.quarnlog/notes.txt': '',
    'QuarnStrell/app-databases/app.local.quarnlog.db': 'rows',
    'current/jobs.db': 'current',
    'current/apps/app.local.kivopad/notes.txt': '',
  });
  await start();
  expect(readFiles(getUserDataDir())).toMatchObject({
    'jobs.db': 'current',
    'app-databases/app.local.kivolog.db': 'rows',
  });
  expect(existsSync(join(getUserDataDir(), 'jobs.db-wal'))).toBe(false);
  expect(readFileSync(join(getAppContainerDir('app.local.quarnpad'), 'old.txt'))).toEqual(latin1);
});

test('nothing is copied for a developer instance, or without a former user data folder', async () => {
  makeHome();
  writeFiles(home, { '.quarnstrell/file': '' });
  vi.stubEnv('KIVOSTRELL_INSTANCE', 'dev');
  vi.stubEnv('KIVOSTRELL_INSTANCE_MANIFEST', 'instance.json');
  await start();
  expect(readFiles(getUserDataDir())).toEqual({});

  vi.stubEnv('KIVOSTRELL_INSTANCE', '');
  vi.stubEnv('KIVOSTRELL_INSTANCE_MANIFEST', '');
  await start();
  const { 'current/.kivo-migrated': marker = '', ...others } = readFiles(home);
  expect(JSON.parse(marker)).toMatchObject({ from: null, reason: 'no-legacy-data' });
  expect(others).toEqual({ '.quarnstrell/file': '' });
});

test('a container that cannot be split stays whole and stops no other', async () => {
  const clash = { 'index.html': 'page', 'code/a.js': 'root', 'main/code/a.js': 'main' };
  const merging = { 'branch/index.html': 'edited', '.trash/main-1/index.html': 'stable' };
  writeFiles(getAppContainerDir('clash'), clash);
  writeFiles(getAppContainerDir('merging'), merging);
  writeFiles(getAppContainerDir('denied'), {
    'index.html': 'page',
    branch: 'a file',
    'meta.json': '{"schemaVersion":1,"hasMain":false,"branchCreatedAt":""}',
  });
  writeFileSync(join(getAppsRoot(), '.DS_Store'), '');

  expect(await migrateLegacyAppBranchDirs()).toEqual({
    migratedApps: 1,
    errors: [expect.stringMatching(/^clash: destination already exists/)],
  });
  expect(readFiles(getAppContainerDir('clash'))).toEqual(clash);
  expect(readFiles(getAppContainerDir('merging'))).toEqual(merging);
  expect(await readMeta(getAppContainerDir('denied'))).toMatchObject({ hasMain: true });
});
