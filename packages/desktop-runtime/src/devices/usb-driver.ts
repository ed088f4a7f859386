import { WebUSB } from 'usb';
import type { DeviceDriver, DeviceInfo } from './driver.ts';

type UsbDevice = Awaited<ReturnType<WebUSB['getDevices']>>[number];
type UsbInterface = { interfaceNumber: number; alternates: { interfaceClass: number }[] };

/** As in browsers: audio, HID, storage, smart card, video and wireless interfaces stay with the system. */
const protectedClasses = [0x01, 0x03, 0x08, 0x0b, 0x0e, 0x10, 0xe0];
const hubClass = 0x09;
const maxTransferBytes = 32 * 1024 * 1024;
/** The library's own limit is one second. */
const transferTimeoutMs = 60_000;
/** Timers may fire that much early. */
const toleranceMs = 1000;
const usb = new WebUSB({ allowAllDevices: true });

const idOf = ({ bus, address }: UsbDevice) => `${bus}-${address}`;

export const usbDriver: DeviceDriver = {
  list: async () =>
    (await usb.getDevices()).filter((one) => one.deviceClass !== hubClass).map(describe),

  async open(deviceId) {
    const device = (await usb.getDevices()).find((one) => idOf(one) === deviceId);
    if (!device) throw new Error('The device was disconnected');
    await device.open();
    /** Replies with the configuration, which the call may have changed. */
    const changing =
      (change: (first: number, second: number) => Promise<void>) =>
      async (first: number, second: number) => {
        await change(first, second);
        return device.configuration;
      };
    const received = (bytes: Uint8Array | null) =>
      bytes ? { status: 'ok', data: Buffer.from(bytes) } : { status: 'stall' };
    const sent = (bytesWritten: number) => ({ status: 'ok', bytesWritten });
    const limited = (length: number) => Math.min(length, maxTransferBytes);
    let isOpen = true;
    /** Pages expect a read to wait for as long as the device is idle. */
    const waitForInput = async (endpoint: number, length: number) => {
      while (true) {
        const start = performance.now();
        try {
          return await device.nativeTransferIn(endpoint, transferTimeoutMs, length);
        } catch (error) {
          // The library reports a timeout like a cancelled transfer.
          const hasTimedOut = performance.now() - start >= transferTimeoutMs - toleranceMs;
          if (!isOpen || !hasTimedOut) throw error;
        }
      }
    };
    return {
      methods: {
        selectConfiguration: changing((value) => device.selectConfiguration(value)),
        claimInterface: changing((number) => {
          assertUnprotected(device, number);
          return device.claimInterface(number);
        }),
        releaseInterface: changing((number) => device.releaseInterface(number)),
        selectAlternateInterface: changing((number, setting) =>
          device.selectAlternateInterface(number, setting),
        ),
        controlTransferIn: (setup, length) =>
          device.nativeControlTransferIn(setup, transferTimeoutMs, limited(length)).then(received),
        controlTransferOut: (setup, bytes) =>
          device.nativeControlTransferOut(setup, transferTimeoutMs, bytes).then(sent),
        transferIn: (endpoint, length) => waitForInput(endpoint, limited(length)).then(received),
        transferOut: (endpoint, bytes) =>
          device.nativeTransferOut(endpoint, transferTimeoutMs, bytes).then(sent),
        clearHalt: (direction, endpoint) => device.clearHalt(direction, endpoint),
        reset: () => device.reset(),
      },
      close() {
        isOpen = false;
        return device.close();
      },
    };
  },
};

function assertUnprotected({ configuration }: UsbDevice, number: number): void {
  const interfaces: UsbInterface[] = configuration?.interfaces ?? [];
  const alternates = interfaces.find((one) => one.interfaceNumber === number)?.alternates ?? [];
  if (alternates.some(({ interfaceClass }) => protectedClasses.includes(interfaceClass))) {
    throw new Error('The requested interface implements a protected class');
  }
}

function describe(device: UsbDevice): DeviceInfo {
  // Reading a descriptor fails for a device that the user has no right to open.
  const read = <Name extends keyof UsbDevice>(name: Name) => {
    try {
      return device[name] ?? undefined;
    } catch {
      return undefined;
    }
  };
  const { vendorId, productId, deviceClass, deviceSubclass, deviceProtocol } = device;
  const identity = { vendorId, productId, serialNumber: read('serialNumber') };
  const configurations = read('configurations') ?? [];
  const alternates = configurations
    .flatMap((one) => one.interfaces)
    .flatMap((one) => one.alternates);
  const classes = [
    [deviceClass, deviceSubclass, deviceProtocol],
    ...alternates.map((one) => [one.interfaceClass, one.interfaceSubclass, one.interfaceProtocol]),
  ];
  return {
    deviceId: idOf(device),
    ...identity,
    productName: read('productName'),
    manufacturerName: read('manufacturerName'),
    attributes: {
      deviceClass,
      deviceSubclass,
      deviceProtocol,
      configurations,
      configuration: read('configuration') ?? null,
    },
    matches: classes.map(([classCode, subclassCode, protocolCode]) => ({
      ...identity,
      classCode,
      subclassCode,
      protocolCode,
    })),
  };
}
