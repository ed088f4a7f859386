import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import {
  forgetInstalledApps,
  readFiles,
  requestFor,
  sampleAppId,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { shellFrame } from '../../testing/shell-caller.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { VISITOR_DATA_FILE } from '../app-home/visitor-data.ts';
import { start as startAppIndex } from '../app-index/entry.ts';
import { listInstalledVersions } from '../app-index/index-database.ts';
import { getDeletedAppTombstone } from '../app-index/tombstones.ts';
import { getUserDataDir } from '../core/paths.ts';
import { connectPorts } from '../core/ports.ts';
import { installService } from '../install/install-service.ts';
import { dispatchCall } from '../ipc/registry.ts';
import { VisitorStorage } from '../share/databases.ts';
import { connectSubsystems } from '../wiring.ts';
import { deleteApp, removeDeletedApps } from './delete-app.ts';
import { appLifecyclePorts } from './ports.ts';

const snapshot = () => ({
  files: readFiles(getAppContainerDir(sampleAppId)),
  isIndexed: listInstalledVersions().length > 0,
  hasTombstone: getDeletedAppTombstone(sampleAppId) !== null,
  leftovers: readFiles(join(getUserDataDir(), 'deleted-apps')),
});

test('after an interrupted deletion the app is either intact or gone for good', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  connectSubsystems();
  const gone = { files: {}, isIndexed: false, hasTombstone: true, leftovers: {} };
  let intact = snapshot();
  let isReportedDeleted = false;
  const outcomes = new Set<boolean>();

  await stopAtEveryFileOperation({
    async prepare() {
      forgetInstalledApps();
      await installService.installArtifact(
        requestFor(zipOf(sampleFiles()), { installMode: 'main' }),
      );
      writeFiles(getAppContainerDir(sampleAppId), { 'branch/index.html': 'edited' });
      intact = snapshot();
      isReportedDeleted = false;
    },
    async run() {
      await deleteApp(sampleAppId);
      isReportedDeleted = true;
    },
    async check() {
      forgetInstalledApps();
      await removeDeletedApps();
      expect(snapshot()).toEqual(isReportedDeleted ? gone : intact);
      outcomes.add(isReportedDeleted);
    },
  });
  expect(outcomes).toEqual(new Set([false, true]));
});

test('deleting an app makes room before it needs any', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  connectSubsystems();
  await installService.installArtifact(requestFor(zipOf(sampleFiles())));
  const { markDeleted } = appLifecyclePorts;
  const markIfThereIsRoom: typeof markDeleted = (...app) => {
    if (Object.keys(snapshot().leftovers).length > 0) throw new Error('ENOSPC: the disk is full');
    markDeleted(...app);
  };
  onTestFinished(connectPorts(appLifecyclePorts, { markDeleted: markIfThereIsRoom }));
  await deleteApp(sampleAppId);
  expect(snapshot()).toEqual({ files: {}, isIndexed: false, hasTombstone: true, leftovers: {} });
  // A shell that has lost the deletion in a crash asks for the app again.
  startAppIndex();
  const readAgain = dispatchCall(shellFrame(), 'kivoagent:refresh-app-from-disk', [sampleAppId]);
  expect(await readAgain).toMatchObject({ ok: false, error: expect.stringMatching(/^DELETED/) });
});

test('the next app with the id of a deleted one has to ask for consent again', async () => {
  connectSubsystems();
  await installService.installArtifact(requestFor(zipOf(sampleFiles())));
  const permissions = getAppPermissions();
  permissions.set(sampleAppId, 'host.process.daemon', true);
  permissions.set(sampleAppId, 'network', false);
  await deleteApp(sampleAppId);
  expect(permissions.list(sampleAppId)).toMatchObject([{ capability: 'network', granted: false }]);
});

test('the data that a deleted app leaves for its reinstall never go to another app of its id', async () => {
  connectSubsystems();
  const id = 'app.local.diary';
  const install = async (dna_id?: string, name = 'Diary') => {
    const files = sampleFiles({ id, name, meta: { dna_id } });
    const { app_id } = await installService.installArtifact(requestFor(zipOf(files)));
    return app_id;
  };
  expect(await install('first')).toBe(id);
  await deleteApp(id);
  expect(await install('second')).not.toBe(id);
  expect(await install(undefined, 'Another')).not.toBe(id);
  expect(await install()).toBe(id);
  await deleteApp(id);
  expect(await install('first')).toBe(id);
});

test("what visitors of a shared app have saved is there again after the app's reinstall", async () => {
  connectSubsystems();
  const storage = new VisitorStorage();
  const install = () => installService.installArtifact(requestFor(zipOf(sampleFiles())));
  await install();
  storage.set(sampleAppId, 'signed up', ['Ann', 'Ben']);
  // The program was killed, so that the latest changes are still in the database's log.
  const files = ['', '-wal'].map((end) =>
    join(getAppContainerDir(sampleAppId), VISITOR_DATA_FILE + end),
  );
  const contents = files.map((path) => readFileSync(path));
  storage.close(sampleAppId);
  for (const [index, path] of files.entries()) writeFileSync(path, contents[index] ?? '');
  const obstacle = join(getUserDataDir(), 'app-databases');
  writeFileSync(obstacle, 'in the way');
  await expect(deleteApp(sampleAppId), 'they would be lost').rejects.toThrow();
  rmSync(obstacle);
  await deleteApp(sampleAppId);
  expect(readFiles(getAppContainerDir(sampleAppId))).toEqual({});
  await install();
  expect(readFiles(getAppContainerDir(sampleAppId))).toHaveProperty([VISITOR_DATA_FILE]);
  expect(storage.get(sampleAppId, 'signed up')).toEqual(['Ann', 'Ben']);
  storage.close(sampleAppId);
});
