import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopWindow } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  forgetInstalledApps,
  readFiles,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir, resolveAppDir } from '../app-home/app-paths.ts';
import { scanAppsIndex } from '../app-index/scanner.ts';
import { markDeletedAppTombstone } from '../app-index/tombstones.ts';
import { setMainWindow } from '../core/main-window.ts';
import { getUserDataDir } from '../core/paths.ts';
import { connectPorts } from '../core/ports.ts';
import { packageTransferPorts } from './ports.ts';
import { seedPresetApps } from './seed-presets.ts';

const appId = 'app.local.browser';

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  await useTemporaryUserData();
  onTestFinished(forgetInstalledApps);
});

function seed(files: Record<string, string | Uint8Array>): Promise<void> {
  const folder = join(getUserDataDir(), 'presets');
  writeFiles(folder, files);
  return seedPresetApps(folder);
}

const seedVersion = (version: string) =>
  seed({
    'browser.kivo': zipOf(sampleFiles({ id: 'browser', version, capabilities: ['network'] })),
  });
const container = () => readFiles(getAppContainerDir(appId));

test.for<[string, string, Record<string, string>, string]>([
  ['is upgraded', '1.10.0', { 'rev-log.jsonl': '', '.cli-rev': '0' }, 'v1.10.0'],
  ['is not downgraded', '1.2.0', {}, 'v1.9.0'],
  ['is kept after an edit', '2.0.0', { 'rev-log.jsonl': '{}\n' }, 'v1.9.0'],
  ['is kept after an edit through the CLI', '2.0.0', { '.cli-rev': '1' }, 'v1.9.0'],
  [
    'is kept if its version is unreadable',
    '2.0.0',
    { 'main/manifest.json': '{', 'branch/manifest.json': '{' },
    'v1.9.0',
  ],
])('an installed preset %s', async ([, version, changes, page]) => {
  await seedVersion('1.9.0');
  writeFiles(getAppContainerDir(appId), changes);
  await seedVersion(version);
  expect(container()).toMatchObject({ 'main/index.html': page, 'branch/index.html': page });
});

test('leftovers make way for the install, which subscribes the app to its updates', async () => {
  const recordInstallFromDir = vi.fn();
  connectPorts(packageTransferPorts, { recordInstallFromDir });
  const sendToAllFrames = vi.fn();
  setMainWindow({ page: { sendToAllFrames } } as unknown as DesktopWindow);
  writeFiles(getAppContainerDir(appId), { 'trace.jsonl': '' });
  await seedVersion('1.0.0');
  await seedVersion('1.0.0');
  expect(container()).toMatchObject({ 'main/index.html': 'v1.0.0' });
  const audit = readFileSync(join(getUserDataDir(), 'logs/capability-audit.jsonl'), 'utf8');
  expect(
    audit
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toMatchObject([{ appId, source: 'preset', capId: 'network', grantPath: 'manifest-only' }]);
  expect(container()).not.toHaveProperty(['trace.jsonl']);
  expect(recordInstallFromDir.mock.calls).toEqual([[appId, resolveAppDir(appId, 'main')]]);
  // A notice of a creation would replace the draft that the user is looking at.
  const notice = { appId, op: 'install', action: 'none', installMode: 'main' };
  expect(sendToAllFrames.mock.calls).toEqual([['cli-app-installed', notice]]);
});

test('a deleted preset stays away, but is upgraded again once the user has reinstalled it', async () => {
  writeFiles(getUserDataDir(), { 'deleted-app-tombstones.json': 'damaged' });
  markDeletedAppTombstone(appId);
  writeFiles(getAppContainerDir(appId), { 'trace.jsonl': '' });
  await seedVersion('1.0.0');
  expect(container()).toEqual({});
  writeFiles(resolveAppDir(appId), sampleFiles({ id: appId }));
  await seedVersion('1.1.0');
  expect(container()['branch/index.html']).toBe('v1.1.0');
});

test('legacy bundles are seeded unless their name is taken, and a broken file stops nothing', async () => {
  const bundle = (id: string) =>
    JSON.stringify({ manifest: { id, name: 'Clock', version: '1.0.0' }, html: '<p>' });
  await seed({ 'a.kivo': '{broken', 'b.kivo': bundle('clock'), 'c.kivo': bundle('other') });
  expect((await scanAppsIndex()).map((app) => app.appId)).toEqual(['clock']);
});
