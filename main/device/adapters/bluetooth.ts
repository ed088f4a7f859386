// Bluetooth LE. A device belongs to one app at a time, from its request until that page goes.
import { randomUUID } from 'node:crypto';
import type { BluetoothPeripheral, BluetoothStep } from '@kivostrell/desktop-runtime/interface';
import type { bluetoothActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { POP_UP_REFUSAL } from '../../../contracts/review/trial-errors.ts';
import { isUnattended } from '../../app-access/unattended.ts';
import { getDesktop } from '../../core/desktop.ts';
import { readMainWindowLocale } from '../../core/page-locale.ts';
import { type DeviceCall, type DeviceHandlers, toBuffer } from '../device-call.ts';
import { EventQueue } from '../event-queue.ts';
import { getGrantStore } from '../grant-store.ts';
import { Handles } from '../handles.ts';
import { describeRequest, noteAnswer, requireGrant, showDialog } from '../permission-prompt.ts';
import { bluetoothTargetKey } from '../target-keys.ts';

const searchMs = 10_000;
/** How long the search goes on after its first find, so that the user can choose among several. */
const settleMs = 1500;
const scanMs = 30_000;
const maxChoices = 5;
const title = { en: 'Allow access to a Bluetooth device?', zh: '授权蓝牙设备访问' };

const devices = new Handles<true>();
const scans = new Handles<true>();
const queues = new Map<string, EventQueue>();

export const bluetoothHandlers: DeviceHandlers<typeof bluetoothActions> = {
  async 'device.bluetooth.requestDevice'({ filters, optionalServices, acceptAllDevices }, call) {
    const { appId } = call;
    const options = { ...toSearch(acceptAllDevices ? [] : filters), optionalServices };
    const { deviceId } = await choose(call, await search(call, options));
    const { bluetooth } = getDesktop();
    assertFree(appId, deviceId);
    // A search may not know the name that the prompt needs. The app can't use the device until it holds it.
    const name = await bluetooth.select(deviceId, options).catch(throwTranslated);
    await requireGrant(call, {
      category: 'device',
      target: bluetoothTargetKey({ name, serviceUuids: [], address: deviceId }),
      title,
      request: { en: 'use a Bluetooth device', zh: '访问蓝牙设备' },
      about: [name || '(no name)'],
      deviceSnapshot: { name, deviceId },
    });
    assertFree(appId, deviceId);
    if (!devices.find(appId, deviceId)) hold(call, deviceId);
    return toScanned({ deviceId, name });
  },
  'device.bluetooth.scan'({ filters }, call) {
    assertAttended(call);
    const scanId = randomUUID();
    const stop = new AbortController();
    const reported = new Set<string>();
    const report = (found: BluetoothPeripheral[]) => {
      for (const device of found.filter(({ deviceId }) => !reported.has(deviceId))) {
        reported.add(device.deviceId);
        queueOf(call).emit('scan', { scanId, ...toScanned(device) });
      }
    };
    scans.add(call, scanId, true, () => stop.abort());
    const timer = setTimeout(() => stop.abort(), scanMs);
    void getDesktop()
      .bluetooth.scan(toSearch(filters), report, stop.signal)
      .then(() => 'stopped', messageOf)
      .then((reason) => {
        clearTimeout(timer);
        scans.close(call.appId, scanId);
        if (call.frame.isAlive()) queueOf(call).emit('scanStop', { scanId, reason });
      });
    return { scanId };
  },
  'device.bluetooth.stopScan'({ scanId }, { appId }) {
    scans.close(appId, scanId);
    return { stopped: true };
  },
  'device.bluetooth.connect': (args, call) =>
    run('connect', args, call).then(() => ({ connected: true })),
  'device.bluetooth.disconnect': (args, call) =>
    run('disconnect', args, call).then(() => ({ disconnected: true })),
  'device.bluetooth.gatt.getPrimaryService': (args, call) =>
    run('getPrimaryService', args, call).then(() => ({ serviceUUID: args.serviceUUID })),
  'device.bluetooth.gatt.read': async (args, call) => ({
    data: (await run('read', args, call)) as number[],
  }),
  async 'device.bluetooth.gatt.write'({ data, withResponse = true, ...target }, call) {
    const args = { ...target, data: [...toBuffer(data)], withResponse };
    await run('write', args, call);
    return { written: args.data.length };
  },
  'device.bluetooth.gatt.startNotifications': (args, call) =>
    run('startNotifications', args, call).then(() => ({ subscribed: true })),
  'device.bluetooth.gatt.stopNotifications': (args, call) =>
    run('stopNotifications', args, call).then(() => ({ unsubscribed: true })),
  'device.bluetooth.drain': (_, call) => queueOf(call).drain(),
};

const toSearch = (filters: object[] = []) =>
  filters.length > 0 ? { filters } : { acceptAllDevices: true };
/** The browser's chooser doesn't tell a device's services. */
const toScanned = (device: BluetoothPeripheral) => ({
  ...device,
  serviceUuids: [],
  addressIsRandom: false,
});

function assertFree(appId: string, deviceId: string): void {
  if ((devices.ownerOf(deviceId) ?? appId) === appId) return;
  throw new DeviceError('DEVICE_BUSY', 'Another app is using this device', { retryable: true });
}

/** A search shows the browser's chooser. */
function assertAttended({ appId }: DeviceCall): void {
  if (isUnattended(appId)) throw new DeviceError('USER_DENIED', POP_UP_REFUSAL);
}

async function search(call: DeviceCall, options: object): Promise<BluetoothPeripheral[]> {
  assertAttended(call);
  const stop = new AbortController();
  let timer = setTimeout(() => stop.abort(), searchMs);
  let candidates: BluetoothPeripheral[] = [];
  const onFound = (found: BluetoothPeripheral[]) => {
    if (candidates.length === 0 && found.length > 0) {
      clearTimeout(timer);
      timer = setTimeout(() => stop.abort(), settleMs);
    }
    candidates = found;
  };
  await getDesktop()
    .bluetooth.scan(options, onFound, stop.signal)
    .catch(throwTranslated)
    .finally(() => clearTimeout(timer));
  return candidates;
}

async function choose(call: DeviceCall, candidates: BluetoothPeripheral[]) {
  const { appId } = call;
  const [first, second] = candidates;
  if (!first)
    throw new DeviceError('DEVICE_GONE', 'No matching device was found', { retryable: true });
  const grants = getGrantStore().list(appId);
  const granted = candidates.find(({ deviceId }) =>
    grants.some((one) => one.device_snapshot?.deviceId === deviceId),
  );
  if (granted || !second) return granted ?? first;
  const offered = candidates.slice(0, maxChoices);
  const locale = await readMainWindowLocale();
  const cancel = { en: 'Cancel', zh: '取消' }[locale];
  const buttons = [...offered.map(({ name, deviceId }) => name || deviceId), cancel];
  const message = { en: 'Choose a Bluetooth device', zh: '选择蓝牙设备' }[locale];
  const request = { en: 'use one of these devices', zh: '使用以下设备之一' };
  const detail = describeRequest(appId, request, locale);
  const question = { message, detail, buttons, cancelButton: offered.length };
  const button = await showDialog(call, question);
  const chosen = button === undefined ? undefined : offered[button];
  if (button !== undefined && !chosen) noteAnswer(appId, false);
  if (!chosen) throw new DeviceError('USER_CANCELLED', 'The user cancelled the chooser');
  return chosen;
}

function hold(call: DeviceCall, deviceId: string): void {
  const { bluetooth } = getDesktop();
  const stopListening = bluetooth.on('device-event', ({ event, ...data }) => {
    if (data.deviceId === deviceId) queueOf(call).emit(event, data);
  });
  devices.add(call, deviceId, true, () => {
    stopListening();
    return bluetooth.run('release', { deviceId }).catch(() => {});
  });
}

function queueOf({ frame }: DeviceCall): EventQueue {
  const known = queues.get(frame.frameId);
  if (known) return known;
  const queue = new EventQueue('bluetooth', frame);
  queues.set(frame.frameId, queue);
  frame.onGone(() => queues.delete(frame.frameId));
  return queue;
}

async function run(step: BluetoothStep, args: { deviceId: string }, { appId }: DeviceCall) {
  devices.get(appId, args.deviceId);
  return getDesktop().bluetooth.run(step, args).catch(throwTranslated);
}

function throwTranslated(error: unknown): never {
  const hint = messageOf(error);
  if (/cancel/i.test(hint)) throw new DeviceError('USER_CANCELLED', hint);
  throw new DeviceError(/disconnect/i.test(hint) ? 'GATT_DISCONNECTED' : 'INTERNAL', hint, {
    retryable: true,
  });
}
