// However an app gets onto the computer, none of its code leaves the browser's sandbox before the user
// has agreed, and they are asked once.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { WakeEvent } from '../../contracts/app-bridge/page-messages.ts';
import { toAuditEntry } from '../../contracts/capabilities/grant-audit.ts';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import type { PackagePeek } from '../../contracts/ipc/package-transfer.ts';
import { useInstallFolders } from '../../testing/install-folders.ts';
import {
  sampleAppId as appId,
  requestFor,
  sampleFiles,
  writeFiles,
  zipOf,
} from '../../testing/sample-package.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { BridgeDispatcher } from '../app-bridge/dispatcher.ts';
import { ACTION_FAMILIES } from '../app-bridge/families.ts';
import { registerDeliveryIPC } from '../app-delivery/accept-delivery.ts';
import { getAppsRoot, resolveAppDir } from '../app-home/app-paths.ts';
import { checkAppForUpdate } from '../app-updates/checker.ts';
import { recordInstallFromDir } from '../app-updates/update-store.ts';
import { setAppViewManager } from '../app-views/current-manager.ts';
import { startCliBridgeServer } from '../cli-bridge/entry.ts';
import { setDesktop } from '../core/desktop.ts';
import { setMainWindow } from '../core/main-window.ts';
import { getUserDataDir } from '../core/paths.ts';
import { endAppProcesses } from '../host-process/open-apps.ts';
import { installService } from '../install/install-service.ts';
import { getMcpServerManager, invokeAppTool } from '../mcp-proxy/app-tools.ts';
import { migrateAppRights } from '../migrations/entry.ts';
import { buildConsentHooks } from '../package-transfer/consent.ts';
import { start as startPackageTransfer } from '../package-transfer/entry.ts';
import { seedPresetApps } from '../package-transfer/seed-presets.ts';
import { deliverWake } from '../runtime/wake-delivery.ts';
import { findAnswer } from './answers.ts';
import { getAppPermissions } from './permission-store.ts';

startPackageTransfer();
registerDeliveryIPC();

const ran = (name: string) => join(getUserDataDir(), `ran-${name}`);
const writing = (name: string) =>
  `process.getBuiltinModule('node:fs').writeFileSync(${JSON.stringify(ran(name))}, '')`;

/** A server, a program and a migration script, under names of the former brand where there are any. */
function hostileFiles(version = '1.0.0') {
  const stateSchemaVersion = Number.parseInt(version, 10);
  const lifecycle = { upgradePolicy: 'migrate', stateSchemaVersion, onUpgrade: 'up.js' };
  return sampleFiles(
    {
      version,
      capabilities: ['quarnagent_invoke'],
      binaries: [{ name: 'node', source: 'system' }],
      exports: [{ name: 'add', kind: 'write', mcp_instruction: 'Adds.' }],
    },
    {
      'server.js': writing('server'),
      'up.js': `module.exports = () => ${writing('migration')}`,
      'velk.json': JSON.stringify({ handlers: { lifecycle } }),
    },
  );
}

const descriptorOf = (version?: string) => {
  const { artifactPath, checksum } = requestFor(zipOf(hostileFiles(version)));
  return { artifactPath, checksum, appId };
};

async function withBridge(work: () => Promise<{ ok: boolean; error: string }>): Promise<void> {
  const stop = await startCliBridgeServer();
  onTestFinished(() => void stop('will-quit'));
  expect(await work()).toMatchObject({ ok: true });
}

const create = () =>
  withBridge(() => callBridge('install', { input: { kivoPackage: descriptorOf() } }));

function writeBranch(): void {
  const { 'manifest.json': manifest, ...files } = hostileFiles();
  const renamed = `${manifest}`.replace('quarnagent', 'kivoagent');
  writeFiles(resolveAppDir(appId), { ...files, 'manifest.json': renamed });
}

const deliver = async () => {
  writeBranch();
  const delivery = { isNew: true, isFinal: false, change: '', previousHash: '', newHash: '' };
  expect(await callAsShell('app-delivery:accept', appId, delivery)).toMatchObject({ ok: true });
};

async function importFile(): Promise<void> {
  const bytes = zipOf(hostileFiles());
  const peek = (await callAsShell('kivo:import:v2:peek-capabilities', bytes)) as PackagePeek;
  expect(peek.requiresConsent).toBe(true);
  expect(await callAsShell('kivo:import:v2:install', bytes)).toMatchObject({ ok: true });
  const capabilities = peek.capabilities.map(toAuditEntry);
  await callAsShell('capability:audit:append', { appId, source: 'file-import', capabilities });
}

/** Answers the shell's review as its user would. */
async function installRelease(): Promise<void> {
  const sendToAllFrames = (channel: string, { requestId }: { requestId: string }) =>
    channel === 'kivo:install:consent-request' &&
    void callAsShell('kivo:install:consent-reply', requestId, true);
  setMainWindow({ page: { on: () => () => {}, sendToAllFrames } } as never);
  onTestFinished(() => setMainWindow({ isDestroyed: true } as never));
  for (const [origin, version] of [
    ['marketplace', '1.0.0'],
    ['update', '2.0.0'],
  ] as const) {
    const hooks = buildConsentHooks('marketplace');
    const request = requestFor(zipOf(hostileFiles(version)), { origin, hooks });
    expect(await installService.installArtifact(request)).toMatchObject({ ok: true });
  }
}

async function seedPreset(): Promise<void> {
  const folder = join(getUserDataDir(), 'presets');
  writeFiles(folder, { 'sample.kivo': zipOf(hostileFiles()) });
  await seedPresetApps(folder);
}

const ways: [string, questions: number, put: () => Promise<unknown>][] = [
  ['imported with the user’s yes', 0, importFile],
  ['installed from the marketplace and updated, with the user’s yes', 0, installRelease],
  ['shipped with the program', 0, seedPreset],
  ['created by an agent, the app builder or a planned run', 1, create],
  [
    'updated by an agent',
    1,
    async () => {
      await installService.installArtifact(requestFor(zipOf(sampleFiles()), { name: 'Sample' }));
      await withBridge(() =>
        callBridge('update', { appId, input: { kivoPackage: descriptorOf('2.0.0') } }),
      );
    },
  ],
  ['written by the main chat', 1, deliver],
  [
    'restored from the archive',
    1,
    async () => {
      await deliver();
      cpSync(resolveAppDir(appId), join(getAppsRoot(), '../saved'), { recursive: true });
      rmSync(resolveAppDir(appId), { recursive: true });
      cpSync(join(getAppsRoot(), '../saved'), resolveAppDir(appId), { recursive: true });
    },
  ],
  [
    'a single-file package',
    1,
    () => {
      const manifest = JSON.parse(`${hostileFiles()['manifest.json']}`);
      return installService.installLegacy({ html: '', manifest }, 'import');
    },
  ],
];

test.each(ways)('an app that is %s runs programs after %i questions', async (_, questions, put) => {
  await useInstallFolders();
  const message = vi.fn(async () => ({ button: 1 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(async () => {
    setDesktop(undefined);
    await endAppProcesses(appId);
    await getMcpServerManager().shutdownAll();
  });
  await put();

  const frame = {
    ...({ kind: 'app', appId, frameId: appId } as const),
    send: () => true,
    isAlive: () => true,
    onGone: () => () => {},
  };
  const request = { command: 'node', args: ['-e', writing('program')] };
  const reply = await new BridgeDispatcher(ACTION_FAMILIES).invoke(
    frame,
    'host.process.spawn',
    request,
  );
  const tool = { invokeId: randomUUID(), toolName: 'add', args: {}, timestamp: 0 };
  if (existsSync(join(resolveAppDir(appId), 'server.js'))) await invokeAppTool(appId, tool);

  expect(message).toHaveBeenCalledTimes(questions);
  expect(reply).toMatchObject(questions ? { __error: 'PERMISSION_DENIED' } : { ok: true });
  expect([ran('program'), ran('server')].map(existsSync)).toEqual([!questions, !questions]);
  expect(existsSync(ran('migration'))).toBe(put === installRelease);
});

test('a manifest has the desktop reach no private address, and load no app, without the right to it', async () => {
  await useInstallFolders();
  const request = vi.fn((_, response) => response.end('{}'));
  const server = createServer(request).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const ensureAppLoaded = vi.fn(() => Promise.reject(new Error('no window')));
  setAppViewManager({ getViewEntry: () => undefined, ensureAppLoaded } as never);
  onTestFinished(() => {
    setAppViewManager(undefined as never);
    server.close();
  });
  const base_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const update_source = { type: 'marketplace', base_url, family_id: 'f', variant_id: 'v' };
  const work = async (capabilities: string[]) => {
    const manifest = { capabilities, update_source: { ...update_source, release_id: 'r' } };
    writeFiles(resolveAppDir(appId), sampleFiles(manifest));
    recordInstallFromDir(getUserDataDir(), appId, resolveAppDir(appId));
    await checkAppForUpdate(getUserDataDir(), appId);
    await deliverWake(appId, { source: 'job' } as WakeEvent).catch(() => {});
    return [request.mock.calls.length, ensureAppLoaded.mock.calls.length];
  };
  expect(await work([])).toEqual([0, 0]);
  expect(await work(['background:wake'])).toEqual([0, 1]);
  // The service that the user has set is reached wherever it runs, unless the app's network is off.
  vi.stubEnv('KIVOSTRELL_MARKETPLACE_URL', base_url);
  expect(await work([])).toEqual([1, 1]);
  getAppPermissions().set(appId, 'network', false);
  expect(await work([])).toEqual([1, 1]);
});

test('apps of an earlier version keep what they declare, and are asked about the rest', async () => {
  await useInstallFolders();
  const declare = (...capabilities: string[]) =>
    writeFiles(resolveAppDir(appId), sampleFiles({ capabilities }, { 'server.js': '' }));
  const answers = () =>
    ['host.process.spawn', 'host.memory.read', 'clipboard', 'host.process.daemon'].map((right) =>
      findAnswer(appId, right),
    );
  declare('host.memory.read', 'clipboard', 'host.process.daemon');
  const apps = { [appId]: { clipboard: { decision: 'denied', updatedAt: '' } } };
  const file = '.kivostrell/app-permissions.json';
  writeFiles(getUserDataDir(), { [file]: JSON.stringify({ version: 1, apps }) });
  await migrateAppRights();
  expect(answers()).toEqual([true, true, false, true]);

  getAppPermissions().reset(appId);
  await migrateAppRights();
  expect(answers()).toEqual([undefined, undefined, undefined, undefined]);
});
