import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { readFiles, writeFiles } from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { ensureAppBranchDir } from '../app-branch/ensure-branch.ts';
import { getActiveAppMode, resolveAppDir, setActiveAppMode } from '../app-home/app-paths.ts';
import { getStagingRoot } from '../core/paths.ts';
import { pushToShell } from '../ipc/push.ts';
import { type CliInstallOpts, handleCliInstall } from './install-handler.ts';

vi.mock('../ipc/push.ts');
const appId = 'app.local.made';
const notices = () => vi.mocked(pushToShell).mock.calls.map(([, notice]) => notice);

beforeEach(async () => {
  vi.mocked(pushToShell).mockClear();
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.stubEnv('KIVOSTRELL_STAGING_ROOT', join(await useTemporaryUserData(), 'staging'));
});

test.for<['create' | 'update', CliInstallOpts, string]>([
  ['update', {}, 'branch'],
  ['update', { installMode: 'main' }, 'main'],
  ['create', {}, 'main'],
  ['create', { runId: 'create-run-1' }, 'branch'],
])('%s with %j shows the %s copy', ([op, options, activeMode]) => {
  handleCliInstall(appId, op, options);
  expect(getActiveAppMode(appId)).toBe(activeMode);
  expect(notices()).toMatchObject([{ appId, op, action: 'focus', activeMode }]);
});

test("an authoring run's update leaves the stable copy shown that the user is working with", async () => {
  await ensureAppBranchDir(appId);
  const options = { runId: 'create-run-1', installMode: 'branch' } as const;
  const update = (more: CliInstallOpts = {}) => {
    setActiveAppMode(appId, 'main');
    handleCliInstall(appId, 'update', { ...options, ...more });
    return getActiveAppMode(appId);
  };
  // The app has no stable copy yet.
  expect(update()).toBe('branch');
  writeFiles(resolveAppDir(appId, 'main'), { 'index.html': 'old' });
  expect(update()).toBe('main');
  expect(notices().at(-1)).toMatchObject({ installMode: 'branch', activeMode: 'main' });
  // Another program probes what it has installed.
  expect(update({ runId: undefined })).toBe('branch');
});

test('an unsafe run id gives way to the one in the staging record', () => {
  writeFiles(join(getStagingRoot(), appId), { '.run-meta.json': '{"runId":"create-run-2"}' });
  handleCliInstall(appId, 'create', { runId: '../x' });
  expect(notices()).toMatchObject([{ runId: 'create-run-2', activeMode: 'branch' }]);
});

test('a command-line create in the branch copy is merged once, and announced again', async () => {
  await ensureAppBranchDir(appId);
  writeFiles(resolveAppDir(appId), { 'index.html': 'new' });
  handleCliInstall(appId, 'create', { installMode: 'branch', focus: false });
  handleCliInstall(appId, 'create', { installMode: 'branch', focus: false });
  await vi.waitFor(() => expect(getActiveAppMode(appId)).toBe('main'));
  expect(readFiles(resolveAppDir(appId, 'main'))).toEqual({ 'index.html': 'new' });
  expect(notices()).toMatchObject(
    ['branch', 'branch', 'main'].map((activeMode) => ({ action: 'none', activeMode })),
  );
});
