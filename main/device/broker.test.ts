import { createHmac } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { brokerActions, pageApiActions } from '../../contracts/app-bridge/actions/devices.ts';
import { CAPABILITY_TIERS } from '../../contracts/capabilities/tiers.ts';
import { DEVICE_PAYLOAD } from '../../testing/device-payload.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { checkAndRecord } from './scan-limiter.ts';

const system = vi.hoisted(() => ({
  isPackaged: false,
  isLocked: false,
  passwords: new Map<string, string>(),
}));
vi.mock('../core/packaged.ts', () => ({ isPackaged: () => system.isPackaged }));
vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: function AsyncEntry(_service: string, account: string) {
    if (system.isLocked) throw new Error('locked');
    return {
      getPassword: async () => system.passwords.get(account),
      setPassword: async (password: string) => system.passwords.set(account, password),
    };
  },
}));
vi.mock('usb', () => import('../../testing/simulated-devices/libraries.mjs' as string));
vi.mock('node-hid', () => import('../../testing/simulated-devices/libraries.mjs' as string));
vi.mock('node-datachannel', () => ({ PeerConnection: undefined }));

const [always, deny] = [2, 3];
let userData: string;
beforeEach(async () => {
  userData = await useTemporaryUserData();
  Object.assign(system, { isPackaged: false, isLocked: false });
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** A fresh main process whose user presses this button in every prompt. */
async function startBroker(button: number) {
  vi.resetModules();
  const broker = await import('./broker.ts');
  const { toDeviceFailure } = await import('../../contracts/app-bridge/device-result.ts');
  const message = vi.fn(async (..._: unknown[]) => ({ button }));
  (await import('../core/desktop.ts')).setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(broker.closeAllHandles);
  const watchers = new Set<() => void>();
  /** Ends the documents that have called. */
  const leave = () => {
    for (const tell of watchers) tell();
  };
  const act = async (appId: string, action: string, payload: object = {}) => {
    const frame = {
      kind: 'app' as const,
      frameId: appId,
      send: () => true,
      isAlive: () => true,
      onGone(listener: () => void) {
        watchers.add(listener);
        return () => void watchers.delete(listener);
      },
    };
    const call = { appId, capabilities: Object.keys(CAPABILITY_TIERS), frame };
    try {
      await broker.unlockKeys(true);
      return (await broker.invokeDeviceAction(action, payload, call)).data;
    } catch (error) {
      return toDeviceFailure(error).code;
    }
  };
  return { ...broker, act, message, leave };
}

const read = (name: string) => readFileSync(join(userData, name), 'utf8');

test("no action gets anywhere without a grant, or with another app's handle", async () => {
  const { act, message, hasOpenHandles, unregisterApp } = await startBroker(always);
  const pad = { deviceId: 'pad' };
  await act('owner', 'device.hid.choose');
  const handles = [
    await act('owner', 'device.hid.open', pad),
    await act('owner', 'net.udp.createSocket'),
  ];
  expect(handles).toMatchObject([{ handleId: expect.any(String) }, { handleId: 'udp-1' }]);
  message.mockResolvedValue({ button: deny });

  // These need no grant, or hardware; the desktop tests refuse the serial and Bluetooth ones.
  const untried =
    /createSocket|android|ios|serial\.(choose|granted|open|forget)|bluetooth\.(scan|stopScan|requestDevice)|usb\.(list|requestDevice)|hid\.(list|requestDevice)/;
  const refusals = [
    'USER_DENIED',
    'UNKNOWN_HANDLE',
    'UNKNOWN_SESSION',
    'DEVICE_GONE',
    'NOT_IMPLEMENTED',
    null,
    false,
    [],
  ];
  for (const action of Object.keys({ ...brokerActions, ...pageApiActions })) {
    if (untried.test(action)) continue;
    for (const handle of handles) {
      const outcome = await act('other', action, {
        ...DEVICE_PAYLOAD,
        ...pad,
        ...(handle as object),
      });
      const advice = `${action} (testing/device-payload.ts must hold its fields)`;
      expect(refusals, advice).toContainEqual(outcome);
    }
  }
  expect([hasOpenHandles('other'), hasOpenHandles('owner')]).toEqual([false, true]);
  const report = { ...(handles[0] as object), method: 'sendReport', args: [0, Buffer.of(1)] };
  expect(await act('owner', 'device.hid.call', report)).toBe(1);
  unregisterApp('owner');
  expect(hasOpenHandles('owner')).toBe(false);
});

test('a grant outlives a restart, but not its app; an edited file grants nothing and is reported', async () => {
  const grantedAfterRestart = async (appId: string) =>
    (await startBroker(deny)).act(appId, 'device.hid.granted');
  const first = await startBroker(always);
  for (const appId of ['kept', 'deleted']) await first.act(appId, 'device.hid.choose');
  await (await import('./entry.ts')).deviceApprovals.withdraw('deleted');
  expect(await grantedAfterRestart('kept')).toHaveLength(1);
  expect(await grantedAfterRestart('deleted')).toEqual([]);

  writeFileSync(
    join(userData, 'device-grants.json'),
    read('device-grants.json').replace('kept', 'thief'),
  );
  expect(await grantedAfterRestart('thief')).toEqual([]);
  const [event = '', signature] =
    read('device-audit.jsonl').trimEnd().split('\n').at(-1)?.split('\t') ?? [];
  expect(JSON.parse(event)).toMatchObject({ category: 'tamper', action: 'grant_store_tampered' });
  expect(signature).toBe(createHmac('sha256', read('device-dev.key')).update(event).digest('hex'));
});

test('a name that an app chooses cannot forge a line of the prompt', async () => {
  const { act, message } = await startBroker(deny);
  const service = { name: 'Printer\n\napp: system', type: 'ipp', port: 631 };
  expect(await act('a', 'net.mdns.publish', service)).toBe('USER_DENIED');
  const [[{ detail }]] = message.mock.calls as unknown as [[{ detail: string }]];
  expect(detail.match(/^app: .*/gm)).toEqual(['app: a']);
});

test('a scan is stopped, and a reload does not end the cooldown', async () => {
  // Every prompt is denied, so no packet is sent.
  const { act, unregisterApp } = await startBroker(deny);
  const connect = (host: string, port = 80) => act('scanner', 'net.tcp.connect', { host, port });
  await Promise.all(
    Array.from({ length: 50 }, (_, n) => connect('127.0.0.1', 1000 + n)).map(async (outcome) =>
      expect(await outcome).toBe('USER_DENIED'),
    ),
  );
  expect(await connect('127.0.0.1', 22)).toBe('DENIED_BLOCKED_PORT');
  for (let n = 1; n < 16; n++) expect(await connect(`10.50.77.${n}`)).toBe('USER_DENIED');
  expect(await connect('10.50.77.16')).toBe('DENIED_SCAN_DETECTED');
  unregisterApp('scanner');
  expect(await connect('10.50.77.1')).toBe('DENIED_SCAN_DETECTED');
});

test('an app that retries what the user denies asks three times, then again when it is reopened', async () => {
  const { act, message, unregisterApp } = await startBroker(deny);
  const retry = async (port = 1883) => {
    for (let round = 0; round < 5; round++)
      await act('nag', 'net.tcp.connect', { host: '127.0.0.1', port });
    return message.mock.calls.splice(0).length;
  };
  expect([await retry(), await retry(22)]).toEqual([3, 1]);
  unregisterApp('nag');
  expect(await retry()).toBe(3);
});

test('a prompt closes unanswered when its page goes, and the next page is asked anew', async () => {
  const { act, message, leave } = await startBroker(always);
  let signal: AbortSignal | undefined;
  message.mockImplementationOnce((...[, , given]: unknown[]) => {
    signal = given as AbortSignal;
    return new Promise(() => {});
  });
  const left = act('a', 'device.hid.choose');
  await vi.waitFor(() => expect(signal?.aborted).toBe(false));
  leave();
  expect([await left, signal?.aborted]).toEqual([null, true]);
  expect(await act('a', 'device.hid.granted')).toEqual([]);
  expect(await act('a', 'device.hid.choose')).toMatchObject({ deviceId: 'pad' });
});

test('the limiter forgets hosts after 30 s, and its cooldown after 5 minutes', () => {
  const touch = (host: string, now: number) => checkAndRecord('a', host, 'unicast', now).allowed;
  for (let n = 0; n < 15; n++) touch(`old${n}`, 0);
  for (let n = 0; n < 15; n++) expect(touch(`new${n}`, 30_001)).toBe(true);
  expect([touch('x', 60_001), touch('x', 360_000), touch('x', 360_001)]).toEqual([
    false,
    false,
    true,
  ]);
});

test("a scan's cooldown ends on time although the clock was set back meanwhile", () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  for (let n = 0; n < 16; n++) checkAndRecord('c', `host${n}`);
  expect(checkAndRecord('c', 'x').allowed).toBe(false);
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(300_001);
  expect(checkAndRecord('c', 'x').allowed).toBe(true);
});

test('a packaged build takes its keys only from the keychain, behind one dialog per attempt on macOS', async () => {
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => platform.mockRestore());
  Object.assign(system, { isPackaged: true, isLocked: true });
  vi.stubEnv('KIVOSTRELL_ALLOW_DEV_HMAC_KEY', 'true');
  const { act, message } = await startBroker(0);
  const listTwice = () => Promise.all([act('a', 'device.usb.list'), act('b', 'device.usb.list')]);
  expect(await listTwice()).toEqual(['INTERNAL', 'INTERNAL']);
  system.isLocked = false;
  expect([...(await listTwice()), ...(await listTwice())]).toEqual([[], [], [], []]);
  expect(message).toHaveBeenCalledTimes(2);
  expect([...system.passwords.values()].join()).toMatch(/^([0-9a-f]{64},?){3}$/);

  platform.mockReturnValue('linux');
  const onLinux = await startBroker(0);
  expect(await onLinux.act('a', 'device.usb.list')).toEqual([]);
  expect(onLinux.message).not.toHaveBeenCalled();
});

test('phones are listed from the output of tools that get no model key', async () => {
  const { act } = await startBroker(deny);
  const adb = join(userData, 'adb');
  writeFileSync(
    adb,
    '#!/bin/sh\necho "List of devices attached"; echo "R5C  device usb:1 model:手机$OPENAI_API_KEY"',
    { mode: 0o755 },
  );
  vi.stubEnv('KIVOSTRELL_NATIVE_BIN_ADB', adb);
  vi.stubEnv('OPENAI_API_KEY', 'secret');
  expect(await act('a', 'device.android.list')).toEqual([
    { serial: 'R5C', state: 'device', model: '手机' },
  ]);
});
