// A USB board and a HID pad that answer with the reversed bytes, and a keyboard.
import { setTimeout as sleep } from 'node:timers/promises';

const interfaces = [0xff, 0x08].map((interfaceClass, interfaceNumber) => ({
  interfaceNumber,
  alternates: [{ interfaceClass }],
}));
let usbAnswer;
const board = {
  ...{ bus: '1', address: 4, vendorId: 0x2341, productId: 0x43, productName: 'Board' },
  configuration: { interfaces },
  configurations: [{ interfaces }],
  open: async () => {},
  close: async () => {},
  claimInterface: async () => {},
  nativeTransferIn: async () => usbAnswer,
  async nativeTransferOut(_endpoint, _timeout, bytes) {
    usbAnswer = bytes.toReversed();
    return bytes.length;
  },
};

export class WebUSB {
  getDevices = async () => [board];
}

export const devicesAsync = async () => [
  { path: 'keyboard', vendorId: 1, productId: 1, product: 'Keyboard', usagePage: 1, usage: 6 },
  { path: 'pad', vendorId: 0x46d, productId: 0xc52b, product: 'Pad', usagePage: 0xff00, usage: 1 },
];

export const HIDAsync = {
  async open() {
    const reports = [];
    return {
      write: async (bytes) => reports.push(Buffer.from(bytes).reverse()),
      read: async (timeoutMs) => reports.shift() ?? sleep(timeoutMs),
      close: async () => {},
    };
  },
};
