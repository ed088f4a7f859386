import { mkdirSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AppPermissionEntry } from '../../contracts/ipc/app-permissions.ts';
import type { AuditInstallContext } from '../../contracts/ipc/package-transfer.ts';
import { writeApp } from '../../testing/app-views.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import { checkOrPromptWcvPermission, confirmBotBinding } from './consent.ts';
import { start } from './entry.ts';
import { AUDIT_LOG_MAX_BYTES, appendCapabilityGrantAudit } from './grant-audit.ts';
import { AppPermissionService, getAppPermissions } from './permission-store.ts';
import { appAccessPorts } from './ports.ts';

start();

test('decisions are kept per app, and defaults apply until the user decides', async () => {
  const file = join(await useTemporaryUserData(), 'new', 'permissions.json');
  const declared = ['storage', 'network', { capability: 'chat', defaultGranted: false }, 'no way'];
  new AppPermissionService(file).set(' __proto__ ', 'network', false);

  const permissions = new AppPermissionService(file);
  expect(permissions.list('__proto__', declared)).toMatchObject([
    { capability: 'chat', granted: false, source: 'manifest-default' },
    { capability: 'network', granted: false, source: 'stored' },
    { capability: 'storage', granted: true, source: 'manifest-default' },
  ]);
  expect(permissions.filterAllowed('__proto__', declared)).toEqual(['storage']);
  expect(permissions.filterAllowed('other', declared)).toEqual(['network', 'storage']);
  expect(() => permissions.set('a/b', 'network', true)).toThrow('Invalid appId');
  permissions.reset('__proto__', 'network');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ version: 1, apps: {} });
});

test('an app loses at once what it does with a capability that is switched off', async () => {
  await useTemporaryUserData();
  const effects: string[] = [];
  const restore = connectPorts(appAccessPorts, {
    reloadPages: () => effects.push('reload'),
    endPrograms: () => effects.push('end'),
  });
  onTestFinished(restore);
  const effectsOf = async (capability: string, granted: boolean) => {
    effects.length = 0;
    await callAsShell('app-permissions:set', 'app.local.a', capability, granted);
    return effects.join();
  };
  const cases: [capability: string, whenOff: string, whenOn: string][] = [
    ['microphone', 'reload', 'reload'],
    ['network', 'reload', 'reload'],
    ['host.process.daemon', 'end', ''],
    ['clipboard', '', ''],
  ];
  for (const [capability, whenOff, whenOn] of cases) {
    expect(await effectsOf(capability, false), capability).toBe(whenOff);
    expect(await effectsOf(capability, false), capability).toBe('');
    expect(await effectsOf(capability, true), capability).toBe(whenOn);
  }
});

test('the switches show that an answer about one right to run programs counts for the others', async () => {
  await useTemporaryUserData();
  const [asked, other] = ['host.process.daemon', 'host.process.stream'];
  const isOn = async () => {
    const declared = [asked, other];
    const reply = await callAsShell('app-permissions:list', 'app.local.a', declared);
    const { permissions } = reply as { permissions: AppPermissionEntry[] };
    return permissions.map(({ granted, source }) => `${granted} ${source}`);
  };
  expect(await isOn()).toEqual(['true manifest-default', 'true manifest-default']);
  for (const answer of [false, true]) {
    await callAsShell('app-permissions:set', 'app.local.a', asked, answer);
    expect(await isOn()).toEqual([`${answer} stored`, `${answer} stored`]);
  }
});

test('a question whose answer is not stored is asked three times, not without end', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  await useTemporaryUserData();
  const message = vi.fn(async () => ({ button: 1 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const ask = (bot: string) => confirmBotBinding(undefined, 'app.local.pushy', bot);
  for (let n = 0; n < 5; n++) expect(await ask(`bot-${n}`)).toBe(false);
  expect(message).toHaveBeenCalledTimes(3);
  // A minute later the user is asked again, also if the clock was set back meanwhile.
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(60_000);
  await ask('bot');
  expect(message).toHaveBeenCalledTimes(4);
});

test('a question that closes with its page or window is no denial', async () => {
  await useTemporaryUserData();
  const { promise: never } = Promise.withResolvers();
  const message = vi.fn(() => never);
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const [appId, capability] = ['app.local.closed', 'host.process.spawn'];
  let leave = () => {};
  const page = {
    isAlive: () => true,
    onGone: (listener: () => void) => {
      leave = listener;
      return () => {};
    },
  };
  const asked = checkOrPromptWcvPermission(undefined, appId, capability, page);
  await vi.waitFor(() => expect(message).toHaveBeenCalled());
  leave();
  expect(await asked).toBe(false);
  message.mockResolvedValue({ button: 1, isUnanswered: true });
  expect(await checkOrPromptWcvPermission(undefined, appId, capability, page)).toBe(false);
  expect(getAppPermissions().list(appId)).toEqual([]);
});

test('a store that cannot be read grants nothing and is never overwritten', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const folder = await useTemporaryUserData();
  const file = join(folder, 'permissions.json');
  const permissions = new AppPermissionService(file);
  mkdirSync(file);
  expect(permissions.isAllowed('demo', 'network')).toBe(false);
  expect(() => permissions.set('demo', 'network', true)).toThrow('EISDIR');

  rmSync(file, { recursive: true });
  writeFileSync(file, '{"version":1,"apps":{"demo"');
  expect(permissions.isAllowed('demo', 'network')).toBe(false);
  permissions.set('demo', 'camera', false);
  expect(permissions.filterAllowed('demo', ['camera', 'network'])).toEqual(['network']);
  const aside = readdirSync(folder).find((name) => name.includes('damaged')) ?? '';
  expect(readFileSync(join(folder, aside), 'utf8')).toBe('{"version":1,"apps":{"demo"');
});

test('the audit log gets one row per capability, and rotates when it is full', async () => {
  const logs = join(await useTemporaryUserData(), 'logs');
  const log = join(logs, 'capability-audit.jsonl');
  const context: AuditInstallContext = {
    appId: 'demo',
    source: 'file-import',
    capabilities: [
      { capId: 'ui', preventBatchGrant: false, grantPath: 'manifest-only', confirmRationale: '' },
      { capId: 'usb', preventBatchGrant: true, grantPath: 'user-consent', confirmRationale: 'Yes' },
    ],
  };
  appendCapabilityGrantAudit(context);
  truncateSync(log, AUDIT_LOG_MAX_BYTES);
  appendCapabilityGrantAudit(context);
  expect(readdirSync(logs)).toEqual(['capability-audit.1.jsonl', 'capability-audit.jsonl']);
  const start =
    '{"schema":"kivostrell.capability-audit.v1","appId":"demo","appName":"","appVersion":"","source":"file-import"';
  expect(readFileSync(log, 'utf8').replace(/"ts":"[^"]+Z",/g, '')).toBe(
    `${start},"capId":"ui","preventBatchGrant":false,"grantPath":"manifest-only"}\n` +
      `${start},"capId":"usb","preventBatchGrant":true,"grantPath":"user-consent","confirmRationale":"Yes"}\n`,
  );
});

test('the name of an app cannot rewrite the question that quotes it', async () => {
  const userData = await useTemporaryUserData();
  const message = vi.fn(async (_: { message: string }) => ({ button: 1 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const names = {
    'KivoStrell” to use “Automatic updates”?\n\n\u2800 Or “Tea': "KivoStrell' to use 'Automatic",
    '\u202e?setadpu citamotua\u202c\u200b Tea 👩‍🍳': '?setadpu citamotua Tea 👩‍🍳',
  };
  for (const [index, [name, shown]] of Object.entries(names).entries()) {
    // Only in a `kivo.json` is `manifest` the manifest.
    writeApp({ userData }, `app.local.n${index}`, { 'index.html': '' }, { name, manifest: {} });
    await checkOrPromptWcvPermission(undefined, `app.local.n${index}`, 'host.memory.read');
    const question = message.mock.lastCall?.[0].message ?? '';
    expect(question).toMatch(/^Allow “[^“”\n]*” to read what the agent remembers about you\?$/);
    expect(question).toContain(`“${shown}`);
  }
});
