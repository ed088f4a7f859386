import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { callBridge, followLogs } from '../../contracts/cli-bridge/client.ts';
import { readDiscovery } from '../../contracts/cli-bridge/discovery.ts';
import { bridgePath } from '../../contracts/cli-bridge/routes.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import { dataOf, runKivoapp } from '../../testing/kivoapp.ts';
import {
  readFiles,
  requestFor,
  sampleAppId,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { isNetworkOff } from '../app-access/allowed-capabilities.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { resolveAppDir } from '../app-home/app-paths.ts';
import { withContainerLock } from '../app-home/container-lock.ts';
import { getStagingBase, registerMount, resolveMount } from '../app-home/staging-mounts.ts';
import { markDeletedAppTombstone } from '../app-index/tombstones.ts';
import { getAppBranchState } from '../app-lifecycle/branch-requests.ts';
import { deleteApp } from '../app-lifecycle/delete-app.ts';
import { appLifecyclePorts } from '../app-lifecycle/ports.ts';
import { connectPorts } from '../core/ports.ts';
import { archiveInBackground } from '../install/archive.ts';
import { installService } from '../install/install-service.ts';
import { getLogFacade } from '../logs/services.ts';
import { describeApp } from './app-info.ts';
import { startCliBridgeServer } from './entry.ts';
import { MAX_BODY_BYTES } from './http.ts';
import { readAppMemorySnapshot } from './memory.ts';
import { cliBridgePorts } from './ports.ts';
import { sanitizeOutput, stripAnsi } from './scrub.ts';

async function startBridge() {
  const stop = await startCliBridgeServer();
  onTestFinished(() => void stop('will-quit'));
}

test('control sequences are removed at any depth', () => {
  const cases = [
    ['\x1b[2J\x1b[1;31mabc\x1b[0m', 'abc'],
    ['a\x1b]0;ti\ntle\x07b\x1b]0;title\x1b\\c', 'abc'],
    ['\x1b]0;unterminated', '0;unterminated'],
    ['\t\n\r\0\x7f\x1bMé', '\t\n\ré'],
    ['\x1b]'.repeat(500_000), ''],
  ] as const;
  for (const [text, scrubbed] of cases) expect(stripAnsi(text)).toBe(scrubbed);
  const nest = (text: string) =>
    Array(30)
      .fill(0)
      .reduce((inner) => ({ list: [inner, 1, null] }), text);
  expect(sanitizeOutput(nest('\x1b[2Jdeep'))).toEqual(nest('deep'));
});

test('the memory snapshot takes shallow notes first and follows no link', async () => {
  const root = await useTemporaryUserData();
  writeFiles(root, {
    'secret.md': 'no',
    'memory/z.md': 'z',
    'memory/a/b.txt': '',
    'memory/a/c.md': 'c',
    'memory/a/d.md': '',
  });
  symlinkSync(join(root, 'secret.md'), join(root, 'memory', 'a', 'a.md'));
  expect(await readAppMemorySnapshot(join(root, 'memory'), 2)).toEqual({
    files: ['a/c.md', 'z.md'],
    content: { 'a/c.md': 'c', 'z.md': 'z' },
  });
});

test('only a real folder below the staging base can be mounted, and only once', async () => {
  const outside = await useTemporaryUserData();
  const base = getStagingBase();
  mkdirSync(join(base, 'one'), { recursive: true });
  symlinkSync(outside, join(base, 'link'));
  for (const root of [outside, base, join(base, 'link')]) {
    expect(() => registerMount('probe', root)).toThrow('containment violation');
  }
  expect(resolveMount('probe')).toBeNull();
  registerMount('probe', join(base, 'one'));
  expect(() => registerMount('probe', join(base, 'one'))).toThrow('already mounted');
});

test('a request that runs as the desktop quits is still answered', async () => {
  await useTemporaryUserData();
  const stop = await startCliBridgeServer();
  const isRunning = Promise.withResolvers<void>();
  const result = Promise.withResolvers<{ ok: true }>();
  const runDebugCheck = () => {
    isRunning.resolve();
    return result.promise;
  };
  onTestFinished(connectPorts(cliBridgePorts, { runDebugCheck }));
  const call = callBridge('debugCheck', { appId: 'a', input: {} });
  await isRunning.promise;
  await stop('before-quit');
  result.resolve({ ok: true });
  expect(await call).toMatchObject({ ok: true });
});

test('the debug routes reach their runner, and an oversized body does not', async () => {
  await useTemporaryUserData();
  await startBridge();
  const error = { errorCode: 'RATE_LIMITED', msg: 'slow down' };
  const runDebugCheck = vi.fn(async () => ({ ok: false, error }));
  onTestFinished(connectPorts(cliBridgePorts, { runDebugCheck }));
  const input = { run_id: 'r1' };
  const result = await callBridge('debugCheck', { appId: 'my app', input, leaseId: 'lease' });
  expect(result).toMatchObject({ ok: false, error: 'RATE_LIMITED: slow down', json: { error } });
  const huge = await callBridge('debugCheck', {
    appId: 'a',
    input: { text: 'x'.repeat(MAX_BODY_BYTES) },
  });
  expect(huge.ok).toBe(false);
  expect(runDebugCheck.mock.calls).toEqual([
    ['my_app', input, { caller: 'http', leaseId: 'lease' }],
  ]);
});

test('live streams are capped, and a consumer that stops reading loses its place', async () => {
  await useTemporaryUserData();
  await startBridge();
  const open = (appId: string) =>
    new Promise((resolve) => {
      void followLogs({ appId }, ({ event }) => resolve(event)).then(
        (end) => end.ok || resolve(end.status),
      );
    });
  const { port, token } = readDiscovery();
  const stalled = connect(port, '127.0.0.1').on('error', () => {});
  onTestFinished(() => void stalled.destroy());
  const headers = `Host: 127.0.0.1:${port}\r\nAuthorization: Bearer ${token}`;
  stalled.write(`GET ${bridgePath('logStream', 'stalled')} HTTP/1.1\r\n${headers}\r\n\r\n`);
  await once(stalled, 'readable');

  for (let index = 0; index < 31; index++) {
    expect(await open(`app${index % 7}`)).toBe('hello');
    if (index === 6) expect(await open('ninth')).toBe(429);
  }
  expect(await open('app0')).toBe(503);
  getLogFacade().runtimeError('stalled', {
    kind: 'js_error',
    message: 'x',
    url: 'x'.repeat(20_000_000),
  });
  await expect.poll(() => open('ninth')).toBe('hello');
});

test('an update reaches an app that an older version installed under a short id', async () => {
  await useInstallFolders();
  await startBridge();
  await installService.installLegacy({ html: 'v1.0.0', manifest: { id: 'notes' } }, 'import');
  const { artifactPath, checksum } = requestFor(
    zipOf(sampleFiles({ id: 'app.local.notes', version: '1.1.0' })),
  );
  const input = { kivoPackage: { artifactPath, checksum, appId: 'notes' } };
  expect(await callBridge('update', { appId: 'notes', input })).toMatchObject({
    ok: true,
    json: { appId: 'notes' },
  });
  expect(readFiles(resolveAppDir('notes', 'main'))['index.html']).toBe('v1.1.0');
});

test('a new app of an outside agent never gets the data of a deleted one that had its id', async () => {
  await useInstallFolders();
  await startBridge();
  const create = (name: string) => {
    // Each package that an agent makes can have a lineage of its own.
    const files = sampleFiles({ name, meta: { dna_id: randomUUID() } });
    const { artifactPath, checksum } = requestFor(zipOf(files));
    return callBridge('install', { input: { kivoPackage: { artifactPath, checksum } } });
  };
  expect(await create('Diary')).toMatchObject({ ok: true });
  onTestFinished(connectPorts(appLifecyclePorts, { markDeleted: markDeletedAppTombstone }));
  await deleteApp(sampleAppId);
  expect(await create('Weather')).toMatchObject({ ok: false, status: 422 });
  expect(await create('Diary')).toMatchObject({ ok: true });
});

test('an app whose author has read texts by others goes offline, unless the user has decided', async () => {
  await useInstallFolders();
  await startBridge();
  const release = requestFor(zipOf(sampleFiles()));
  await installService.installArtifact(release);
  const { artifactPath, checksum } = release;
  const isOffAfter = async (hasReadOthers: boolean) => {
    const input = { kivoPackage: { artifactPath, checksum }, hasReadOthers };
    expect(await callBridge('update', { appId: sampleAppId, input })).toMatchObject({ ok: true });
    return isNetworkOff(sampleAppId);
  };
  expect(await isOffAfter(false)).toBe(false);
  expect(await isOffAfter(true)).toBe(true);
  getAppPermissions().set(sampleAppId, 'network', true);
  expect(await isOffAfter(true)).toBe(false);
  getAppPermissions().reset(sampleAppId);
  expect(isNetworkOff(sampleAppId)).toBe(true);
});

test('the first edit of an imported app can be discarded', async () => {
  await useInstallFolders();
  await startBridge();
  const packageOf = (version: string) => requestFor(zipOf(sampleFiles({ version })));
  await installService.installArtifact(packageOf('1.0.0'));
  const { artifactPath, checksum } = packageOf('1.1.0');
  const input = { kivoPackage: { artifactPath, checksum, installMode: 'branch' as const } };
  expect(await callBridge('update', { appId: sampleAppId, input })).toMatchObject({ ok: true });
  const pages = (['main', 'branch'] as const).map(
    (copy) => readFiles(resolveAppDir(sampleAppId, copy))['index.html'],
  );
  expect(pages).toEqual(['v1.0.0', 'v1.1.0']);
});

test('an app is described as it was when asked, not as others change it during its archiving', async () => {
  await useInstallFolders();
  await installService.installArtifact(requestFor(zipOf(sampleFiles())));
  const { contentHash } = await describeApp(sampleAppId);
  archiveInBackground(sampleAppId, () =>
    withContainerLock(sampleAppId, () =>
      writeFiles(resolveAppDir(sampleAppId, 'branch'), { 'index.html': 'by others' }),
    ),
  );
  expect(await describeApp(sampleAppId)).toMatchObject({ contentHash });
  expect(await describeApp(sampleAppId)).not.toMatchObject({ contentHash });
});

test('an outside agent changes the version that runs, and what waits in the branch stays', async () => {
  const { userData } = await useInstallFolders();
  await startBridge();
  const release = (version: string, origin: 'marketplace' | 'update') =>
    installService.installArtifact(requestFor(zipOf(sampleFiles({ version })), { origin }));
  const kivoapp = async (...args: string[]) =>
    dataOf(
      await runKivoapp(userData, [...args, '--json'], {
        KIVOSTRELL_DISCOVERY_PATH: join(userData, 'cli-bridge.json'),
      }),
    );
  const change = async (dir: string) => {
    await kivoapp('edit', 'prepare', '--app-id', sampleAppId, '--dir', dir);
    const page = `${readFiles(join(userData, dir))['index.html']}, ${dir}`;
    writeFiles(join(userData, dir), { 'index.html': page });
    const { rev } = await describeApp(sampleAppId);
    await kivoapp('update', dir, '--if-match', `rev:${rev}`);
  };
  const pages = () =>
    (['main', 'branch'] as const).map(
      (copy) => readFiles(resolveAppDir(sampleAppId, copy))['index.html'],
    );

  await release('1.0.1', 'marketplace');
  await change('first');
  expect(pages()).toEqual(['v1.0.1, first', 'v1.0.1, first']);
  await release('1.0.2', 'update');
  await change('second');
  expect(pages()).toEqual(['v1.0.2, second', 'v1.0.1, first']);
  expect(await getAppBranchState(sampleAppId)).toMatchObject({ mergeReplacesWork: true });
});
