// Installs and upgrades, interrupted at every file operation.
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import {
  sampleAppId as appId,
  forgetInstalledApps,
  readFiles,
  requestFor,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { recoverInterruptedBranchOperations } from '../app-branch/boot-recovery.ts';
import { getAppContainerDir, listAppIds } from '../app-home/app-paths.ts';
import { listInstalledVersions } from '../app-index/index-database.ts';
import { getUserDataDir } from '../core/paths.ts';
import { getRuntimeJobScheduler } from '../runtime/services.ts';
import { whenArchived } from './archive.ts';
import { recoverInstalls } from './entry.ts';
import { buildInstallHooks } from './install-hooks.ts';
import { type InstallRequest, installService } from './install-service.ts';
import { getAppStateDir } from './lifecycle-state.ts';

function packageOf(major: number): Buffer {
  const handlers = {
    format_version: 2,
    tools: [],
    lifecycle: { upgradePolicy: 'reset' },
    wake: { triggers: [{ type: 'schedule', intervalSec: major * 60 }] },
  };
  const files = { 'code/app.js': `code ${major}`, 'handlers.json': JSON.stringify(handlers) };
  const meta = { dna_id: 'sample', variant_id: 'ours' };
  return zipOf(sampleFiles({ version: `${major}.0.0`, meta }, files));
}

async function installEditedVersion1(): Promise<void> {
  await installService.installArtifact(requestFor(packageOf(1), { installMode: 'main' }));
  writeFiles(getAppContainerDir(appId), { 'app.db': 'notes', 'branch/index.html': 'edited' });
  writeFiles(getAppStateDir(appId), { 'state.json': 'saved' });
}

/** Everything that belongs to the app, without logs, times and generated databases. */
async function snapshot() {
  const userData = getUserDataDir();
  const files = readFiles(getAppContainerDir(appId));
  const { hasMain, mainHash, branchBaseHash } = JSON.parse(files['meta.json'] ?? '{}');
  const archived = Object.entries(readFiles(join(userData, 'app-archives')));
  return {
    apps: await listAppIds(),
    files: Object.entries(files)
      .filter(([path]) => path !== 'lifecycle.jsonl')
      .map((file) => (/dna\.db|meta\.json|\.release\.json/.test(file[0]) ? file[0] : file))
      .sort(),
    meta: { hasMain, mainHash, branchBaseHash },
    index: listInstalledVersions(),
    jobs: getRuntimeJobScheduler()
      .list()
      .map(({ intervalMs }) => intervalMs),
    state: readFiles(getAppStateDir(appId)),
    archivedPages: archived
      .flatMap(([path, text]) => (path.endsWith('.html') ? [text] : []))
      .sort(),
    leftovers: ['app-installs', 'staging'].flatMap((name) =>
      Object.keys(readFiles(join(userData, name))),
    ),
  };
}

test.each<[string, () => unknown, Partial<InstallRequest>]>([
  ['a first install', () => {}, {}],
  ['an upgrade of the branch copy', installEditedVersion1, {}],
  [
    'an upgrade of both copies',
    installEditedVersion1,
    { installMode: 'main', reforkBranchFromMain: true },
  ],
])(
  'after %s is interrupted, the app is wholly old or wholly new',
  async (_, setUp, options) => {
    let request: InstallRequest;
    let reportedOk: boolean;
    const prepare = async () => {
      forgetInstalledApps();
      vi.stubEnv('KIVOSTRELL_STAGING_ROOT', join(getUserDataDir(), 'staging'));
      await setUp();
      const hooks = { ...buildInstallHooks(), confirmReplacement: () => true };
      request = requestFor(packageOf(2), { hooks, ...options });
    };
    const run = async () => {
      reportedOk = (await installService.installArtifact(request)).ok;
      await whenArchived(appId);
    };

    await useInstallFolders();
    await prepare();
    const before = await snapshot();
    await run();
    const after = await snapshot();
    expect(after.files).toContainEqual(['branch/index.html', 'v2.0.0']);

    const outcomes = new Set<boolean>();
    await stopAtEveryFileOperation({
      prepare,
      run,
      check: async ({ operation }) => {
        forgetInstalledApps();
        await recoverInstalls();
        await recoverInterruptedBranchOperations();
        const found = await snapshot();
        const expected = { ...(reportedOk ? after : before) };
        // Two failures are only logged: a reset keeps the state, and a hash skips an unreadable folder.
        if (operation.includes('runtime-state') && found.state['state.json'])
          expected.state = before.state;
        if (/^readdir .*new\/main/.test(operation) && reportedOk) expected.meta = found.meta;
        expect(found).toEqual(expected);
        outcomes.add(reportedOk);
      },
    });
    expect(outcomes.size).toBe(2);
  },
  300_000,
);
