// USB, HID and serial: the chooser, the permission check and the I/O behind the page's device APIs.
import { randomUUID } from 'node:crypto';
import {
  type DeviceDriver,
  type DeviceInfo,
  type DeviceKind,
  matchesFilters,
  type OpenDevice,
} from '@kivostrell/desktop-runtime/devices/driver';
import { loadDriver } from '@kivostrell/desktop-runtime/devices/load-driver';
import type {
  deviceListActions,
  PageApiOperations,
} from '../../../contracts/app-bridge/actions/devices.ts';
import { DeviceError } from '../../../contracts/app-bridge/device-result.ts';
import { ownValue } from '../../../contracts/records.ts';
import type { Caller } from '../../ipc/registry.ts';
import { audit } from '../audit-log.ts';
import { type DeviceCall, type DeviceHandlers, loadLibrary } from '../device-call.ts';
import { getGrantStore } from '../grant-store.ts';
import { Handles } from '../handles.ts';
import { askForGrant } from '../permission-prompt.ts';
import { DEVICE_KINDS } from './device-kinds.ts';

class AttachedDevices {
  readonly #kind: DeviceKind;
  readonly #seenByApp = new Map<string, Map<string, DeviceInfo>>();
  /** The targets allowed "once", per document. */
  readonly #allowedOnce = new Map<string, Set<string>>();
  /** The devices that the user has refused to each document. */
  readonly #refused = new Map<string, Set<string>>();
  readonly #open = new Handles<{ handleId: string; deviceId: string; device: OpenDevice }>();

  constructor(kind: DeviceKind) {
    this.#kind = kind;
  }

  readonly pageApi: DeviceHandlers<PageApiOperations> = {
    choose: async ({ filters }, call) => {
      const candidates = (await this.#attached()).filter((one) => matchesFilters(one, filters));
      const seen = this.#seenByApp.get(call.appId) ?? new Map();
      for (const device of candidates) seen.set(device.deviceId, device);
      this.#seenByApp.set(call.appId, seen);
      const device = this.#pick(call, candidates);
      return device && (await this.#ask(call, device)) ? device : null;
    },
    granted: async (_, call) =>
      (await this.#attached()).filter((one) => this.#isAllowed(call, one)),
    forget: async ({ deviceId }, { appId, frame }) => {
      const target = this.#targetOf(await this.#find(deviceId));
      getGrantStore().revoke(appId, target);
      this.#allowedOnce.get(frame.frameId)?.delete(target);
      for (const open of this.#open.listOf(appId)) {
        if (open.deviceId === deviceId) this.#open.close(appId, open.handleId);
      }
      return null;
    },
    open: async ({ deviceId, options = {} }, call) => {
      const info = await this.#find(deviceId);
      const { appId } = call;
      const target = this.#targetOf(info);
      const mode = getGrantStore().get(appId, target)?.mode;
      if (!this.#isAllowed(call, info))
        throw new DeviceError('USER_DENIED', `No access to ${target}`);
      if (mode && this.#kind === 'usb') {
        audit({
          category: 'device',
          action: 'device.usb.permission.reuse',
          appId,
          target,
          outcome: 'ok',
          meta: { mode },
        });
      }
      const device = await (await this.#driver()).open(deviceId, options);
      const handleId = randomUUID();
      this.#open.add(call, handleId, { handleId, deviceId, device }, device.close);
      return { handleId };
    },
    call: async ({ handleId, method, args = [] }, { appId }) => {
      const { device, deviceId } = this.#open.get(appId, handleId);
      const run = ownValue(device.methods, method);
      if (!run) throw new DeviceError('INVALID_ARGS', `Unknown method: ${method}`);
      try {
        return (await run(...args)) ?? null;
      } catch (error) {
        // Throws another error if the device has gone.
        await this.#find(deviceId).catch((gone) => {
          this.#open.close(appId, handleId);
          throw gone;
        });
        throw error;
      }
    },
    close: async ({ handleId }, { appId }) => {
      await this.#open.closeAndWait(appId, handleId);
      return null;
    },
  };

  seen(appId: string): DeviceInfo[] {
    return [...(this.#seenByApp.get(appId)?.values() ?? [])];
  }

  list(appId: string) {
    return this.seen(appId).map((device) => {
      const target = this.#targetOf(device);
      const status = getGrantStore().get(appId, target) ? ('granted' as const) : ('seen' as const);
      const { vendorId: vid, productId: pid } = device;
      return { target, vid, pid, ...DEVICE_KINDS[this.#kind].listed(device), status };
    });
  }

  preferGranted(appId: string) {
    const entries = this.list(appId);
    return entries.find(({ status }) => status === 'granted') ?? entries[0] ?? null;
  }

  /** There is no chooser, so a page that asks again gets to the devices after the first. */
  #pick(call: DeviceCall, candidates: DeviceInfo[]): DeviceInfo | undefined {
    const inUse = new Set(this.#open.listOf(call.appId).map(({ deviceId }) => deviceId));
    const refused = this.#refused.get(call.frame.frameId);
    const free = candidates.filter(({ deviceId }) => !inUse.has(deviceId));
    return (
      free.find((one) => this.#isAllowed(call, one)) ??
      free.find(({ deviceId }) => !refused?.has(deviceId)) ??
      free[0] ??
      candidates[0]
    );
  }

  async #ask(call: DeviceCall, device: DeviceInfo): Promise<boolean> {
    if (this.#isAllowed(call, device)) return true;
    const { appId, frame } = call;
    const { title, request, describe, snapshot } = DEVICE_KINDS[this.#kind];
    const target = this.#targetOf(device);
    const about = describe(device);
    const deviceSnapshot = snapshot(device);
    const asked = { category: 'device', target, title, request, about, deviceSnapshot } as const;
    if (!(await askForGrant(call, asked))) {
      const action = 'device.serial.select.denied';
      if (this.#kind === 'serial')
        audit({ category: 'device', action, appId, target, outcome: 'deny' });
      remember(this.#refused, frame, device.deviceId);
      return false;
    }
    remember(this.#allowedOnce, frame, target);
    return true;
  }

  #isAllowed({ appId, frame }: DeviceCall, device: DeviceInfo): boolean {
    const target = this.#targetOf(device);
    return Boolean(
      getGrantStore().get(appId, target) ?? this.#allowedOnce.get(frame.frameId)?.has(target),
    );
  }

  #targetOf(device: DeviceInfo): string {
    return DEVICE_KINDS[this.#kind].targetOf(device);
  }

  async #find(deviceId: string): Promise<DeviceInfo> {
    const device = (await this.#attached()).find((one) => one.deviceId === deviceId);
    if (!device) throw new DeviceError('DEVICE_GONE', 'The device was disconnected');
    return device;
  }

  async #attached(): Promise<DeviceInfo[]> {
    return (await this.#driver()).list();
  }

  #driver(): Promise<DeviceDriver> {
    return loadLibrary(this.#kind, () =>
      loadDriver(this.#kind, process.env.KIVOSTRELL_SERIAL_PORTS),
    );
  }
}

/** Until the document is gone. */
function remember(byFrame: Map<string, Set<string>>, frame: Caller, value: string): void {
  const values = byFrame.get(frame.frameId) ?? new Set();
  if (values.size === 0) frame.onGone(() => byFrame.delete(frame.frameId));
  byFrame.set(frame.frameId, values.add(value));
}

const usb = new AttachedDevices('usb');
const hid = new AttachedDevices('hid');
const serial = new AttachedDevices('serial');

export const pageApiHandlers = Object.fromEntries(
  Object.entries({ usb, hid, serial }).flatMap(([kind, { pageApi }]) =>
    Object.entries(pageApi).map(([name, handler]) => [`device.${kind}.${name}`, handler]),
  ),
);

export const deviceListHandlers: DeviceHandlers<typeof deviceListActions> = {
  'device.usb.list'(_, { appId }) {
    const seen = usb.list(appId);
    const grantedEarlier = getGrantStore()
      .list(appId)
      .filter(
        ({ target }) => target.startsWith('usb:') && !seen.some((one) => one.target === target),
      )
      .map(
        ({
          target,
          device_snapshot: { vendorId: vid = 0, productId: pid = 0, ...names } = {},
        }) => ({
          target,
          vid,
          pid,
          ...names,
          status: 'granted' as const,
        }),
      );
    return [...seen, ...grantedEarlier];
  },
  'device.usb.requestDevice'({ filters }, { appId }) {
    const entry = usb.list(appId)[usb.seen(appId).findIndex((one) => matchesFilters(one, filters))];
    if (!entry) return null;
    const { target, status, ...snapshot } = entry;
    return status === 'granted' ? { target, snapshot } : null;
  },
  'device.hid.list': (_, { appId }) => hid.list(appId),
  'device.hid.requestDevice': (_, { appId }) => hid.preferGranted(appId),
  'device.serial.list': (_, { appId }) => serial.list(appId),
  'device.serial.requestPort': (_, { appId }) => serial.preferGranted(appId),
};
