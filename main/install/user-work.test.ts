// Whatever happens to an app, what its user has changed or chosen stays: in one of the two copies, or
// a question has named it before.
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { useInstallFolders } from '../../testing/install-folders.ts';
import {
  sampleAppId as appId,
  readFiles,
  requestFor,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { buildAppLayoutForBranchOps, buildMergeOpsDeps } from '../app-branch/branch-deps.ts';
import { executeDiscard, executeMerge } from '../app-branch/ops.ts';
import { writeRelease } from '../app-branch/release-record.ts';
import { runTrashGCForAllApps } from '../app-branch/trash-gc.ts';
import { getAppContainerDir, getAppsRoot, resolveAppDir } from '../app-home/app-paths.ts';
import { forkForeignVariant } from '../app-index/lineage.ts';
import { getAppBranchState } from '../app-lifecycle/branch-requests.ts';
import { getUserDataDir } from '../core/paths.ts';
import { putBackWork, setAsideWork } from '../engine-bridge/runs/interrupted-work.ts';
import { snapshotBegin } from '../engine-bridge/runs/kivo-snapshot.ts';
import { exportPackage } from '../package-transfer/export-package.ts';
import { seedPresetApps } from '../package-transfer/seed-presets.ts';
import { whenArchived } from './archive.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { type InstallRequest, installService } from './install-service.ts';

/** The questions that were asked since the app got its changes. */
let asked: string[] = [];

beforeEach(async () => {
  await useInstallFolders();
  asked = [];
});

const meta = { dna_id: 'family', variant_id: "the publisher's" };
const packageOf = (version: string, page = `v${version}`) =>
  zipOf(sampleFiles({ version, meta }, { 'index.html': page }));

const install = (options: Partial<InstallRequest>, version: string, page?: string) =>
  installBytes(packageOf(version, page), options);

async function installBytes(bytes: Uint8Array, options: Partial<InstallRequest> = {}) {
  const ask = (question: string) => () => asked.push(question) > 0;
  const hooks = {
    ...buildInstallHooks(),
    confirmReplacement: ask('replacement'),
    confirmDowngrade: ask('downgrade'),
    confirmSameApp: () => 'cancel' as const,
  };
  const request = requestFor(bytes, { hooks, ...options });
  expect(await installService.installArtifact(request)).toMatchObject({ ok: true });
}

const layout = () => buildAppLayoutForBranchOps(appId);
const edit = (page: string) => writeFiles(resolveAppDir(appId), { 'index.html': page });
const fromMarket = { origin: 'marketplace' } as const;

async function merge(): Promise<void> {
  if ((await getAppBranchState(appId)).mergeReplacesWork) asked.push('merge');
  expect(await executeMerge(layout(), buildMergeOpsDeps(appId))).toMatchObject({ ok: true });
}

async function publish(): Promise<void> {
  for (const folder of [resolveAppDir(appId, 'main'), resolveAppDir(appId)]) {
    await writeRelease(folder, { source: 'publish', version: '1.0.0' });
  }
}

async function discard(): Promise<void> {
  // The user confirms every discard of changes.
  if ((await getAppBranchState(appId)).hasBranchChanges) asked.push('discard');
  await executeDiscard(layout(), buildMergeOpsDeps(appId));
}

async function seedPreset(version: string): Promise<void> {
  const folder = join(getUserDataDir(), 'presets');
  writeFiles(folder, { 'sample.kivo': packageOf(version) });
  await seedPresetApps(folder);
}

/** How the app begins, and how it gets the page "mine". */
const apps: [string, begin: () => Promise<unknown>, change: () => unknown][] = [
  ['own', async () => {}, () => install({ origin: 'own' }, '1.0.0', 'mine')],
  ['edited', () => install(fromMarket, '1.0.0'), () => edit('mine')],
  [
    'merged',
    () => install(fromMarket, '1.0.0'),
    () => {
      edit('mine');
      return merge();
    },
  ],
  [
    'published',
    async () => {
      await install({ origin: 'own' }, '1.0.0', 'published');
      await merge();
      await publish();
    },
    () => {
      edit('mine');
      return merge();
    },
  ],
  [
    "somebody else's and published with changes",
    () => install(fromMarket, '1.0.0'),
    async () => {
      edit('mine');
      await merge();
      await forkForeignVariant(appId);
      await publish();
    },
  ],
  ['preset', () => seedPreset('1.0.0'), () => edit('mine')],
  ['imported', () => seedPreset('1.0.0'), () => install({}, '2.0.0', 'mine')],
  ['from the market', () => seedPreset('1.0.0'), () => install(fromMarket, '2.0.0', 'mine')],
];

const operations: [string, () => Promise<unknown>][] = [
  ['import', () => install({}, '9.0.0')],
  ['market install', () => install(fromMarket, '9.0.0')],
  ['update', () => install({ origin: 'update' }, '9.0.0')],
  ['preset update', () => seedPreset('9.0.0')],
  ['merge', merge],
  ['discard', discard],
  ['"Continue"', () => putBackWork(appId, 'chat')],
];

/** A new release may replace an older one that the user has not changed. */
const isRelease = (app: string, operation: string) =>
  ['imported', 'from the market'].includes(app) &&
  ['import', 'market install', 'update'].includes(operation);

test.each(
  apps.flatMap(([app, ...steps]) => operations.map((one) => [app, one[0], steps, one[1]] as const)),
)(
  'what the user has in an app that is %s outlives this: %s',
  async (app, operation, [begin, change], operate) => {
    await begin();
    await snapshotBegin(appId, 'broken-run');
    edit('half done');
    await setAsideWork(appId, 'broken-run', 'chat');
    await change();
    asked = [];
    await operate();

    const files = readFiles(getAppContainerDir(appId));
    const pages = [files['main/index.html'], files['branch/index.html']];
    if (isRelease(app, operation)) expect(pages).toContain('v9.0.0');
    else expect([...pages, ...asked.map(() => 'mine')]).toContain('mine');
    expect(pages).not.toContain('half done');
  },
);

test("an update is no step back if an agent has given the user's changes a higher version", async () => {
  await install(fromMarket, '1.0.0');
  writeFiles(resolveAppDir(appId), sampleFiles({ version: '5.0.0', meta }));
  await install({ origin: 'update' }, '2.0.0');
  expect(asked).toEqual([]);
});

test("a friend's improved copy outlives the publisher's updates", async () => {
  await install(fromMarket, '1.0.0');
  edit('improved');
  await merge();
  const improved = await exportPackage(appId);

  await useInstallFolders();
  await install(fromMarket, '1.0.0');
  await installBytes(improved);
  await merge();
  for (const version of ['8.0.0', '9.0.0']) await install({ origin: 'update' }, version);
  const files = readFiles(getAppContainerDir(appId));
  expect([files['main/index.html'], files['branch/index.html']]).toEqual(['v9.0.0', 'improved']);
  expect(asked).toEqual([]);
});

test('"Continue" finds the work of a broken run after the trash was collected and a merge', async () => {
  await install(fromMarket, '1.0.0');
  edit('mine');
  await snapshotBegin(appId, 'broken-run');
  edit('half done');
  await setAsideWork(appId, 'broken-run', 'chat');
  await runTrashGCForAllApps(getAppsRoot());
  await merge();
  expect(readFiles(resolveAppDir(appId))['index.html']).toBe('mine');
  await putBackWork(appId, 'chat');
  expect(readFiles(resolveAppDir(appId))['index.html']).toBe('half done');
});

test('a replaced version can be put back by hand, as the user guide says', async () => {
  await install(fromMarket, '1.0.0');
  await install(fromMarket, '2.0.0');
  await whenArchived(appId);
  rmSync(resolveAppDir(appId), { recursive: true });
  cpSync(join(getUserDataDir(), 'app-archives', appId, '1.0.0'), resolveAppDir(appId), {
    recursive: true,
  });
  expect(await getAppBranchState(appId)).toMatchObject({ branchStatus: 'dirty' });
  await merge();
  expect(readFiles(resolveAppDir(appId, 'main'))['index.html']).toBe('v1.0.0');
});

test('merging edits of an older version names the update that it undoes', async () => {
  await install(fromMarket, '1.0.0');
  edit('mine');
  expect(await getAppBranchState(appId)).not.toHaveProperty('mergeReplacesVersion');
  await install({ origin: 'update' }, '1.1.0');
  expect(await getAppBranchState(appId)).toMatchObject({ mergeReplacesVersion: '1.1.0' });
});
