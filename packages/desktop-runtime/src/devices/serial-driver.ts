import { existsSync, statSync } from 'node:fs';
import { delimiter } from 'node:path';
import { SerialPort } from 'serialport';
import type { DeviceDriver } from './driver.ts';

const presenceCheckMs = 1000;

/** `extraPorts` names ports that the system doesn't list, such as pseudo-terminals, like `PATH`. */
export const createSerialDriver = (extraPorts = ''): DeviceDriver => ({
  async list() {
    const extra = extraPorts.split(delimiter).filter((path) => existsSync(path));
    // Listing needs udev on Linux, which a container lacks.
    const listed = await SerialPort.list().catch((error) => {
      if (error.code === 'ENOENT') return [];
      throw error;
    });
    // A chooser offers its first port, and the unused ones of the mainboard have no vendor.
    listed.sort((a, b) => Number(!a.vendorId) - Number(!b.vendorId));
    const ports: Partial<(typeof listed)[number]>[] = [
      ...extra.map((path) => ({ path })),
      ...listed,
    ];
    return ports.map(({ path = '', serialNumber, manufacturer, ...port }) => {
      const [vendorId, productId] = [port.vendorId, port.productId].map((id) =>
        id ? Number.parseInt(id, 16) : undefined,
      );
      const matches = [{ usbVendorId: vendorId, usbProductId: productId }];
      return {
        deviceId: path,
        vendorId,
        productId,
        serialNumber,
        manufacturerName: manufacturer,
        matches,
      };
    });
  },

  async open(path, { baudRate, dataBits = 8, stopBits = 1, parity = 'none', flowControl }) {
    const settings = {
      path,
      baudRate,
      dataBits,
      stopBits,
      parity,
      rtscts: flowControl === 'hardware',
    };
    const port = await SerialPort.binding.open(settings as never);
    // The binding sets every signal at once, so the ones that a call leaves out are remembered.
    let signals = { dtr: true, rts: true, brk: false };
    const buffer = Buffer.alloc(64 * 1024);
    // Windows has no files for its ports, and reports a lost one by itself.
    const findNode = () => statSync(path, { throwIfNoEntry: false })?.ino;
    const node = findNode();
    const close = async () => {
      if (port.isOpen) await port.close();
    };
    return {
      methods: {
        /** On an unplugged port, the binding would try again without end. */
        async read() {
          const watch = setInterval(() => {
            if (findNode() !== node) close().catch(() => {});
          }, presenceCheckMs);
          try {
            const { bytesRead } = await port.read(buffer, 0, buffer.length);
            return Buffer.from(buffer.subarray(0, bytesRead));
          } finally {
            clearInterval(watch);
          }
        },
        write: (bytes: Buffer) => port.write(bytes),
        setSignals({
          dataTerminalReady: dtr = signals.dtr,
          requestToSend: rts = signals.rts,
          break: brk = signals.brk,
        }) {
          signals = { dtr, rts, brk };
          return port.set(signals);
        },
        async getSignals() {
          const { cts, dsr, dcd } = await port.get();
          return {
            clearToSend: cts,
            dataSetReady: dsr,
            dataCarrierDetect: dcd,
            ringIndicator: false,
          };
        },
      },
      close,
    };
  },
});
