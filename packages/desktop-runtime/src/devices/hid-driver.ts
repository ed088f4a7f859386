import { type Device, devicesAsync, HIDAsync } from 'node-hid';
import type { DeviceDriver } from './driver.ts';

const readSliceMs = 100;

/** As in browsers: keyboards, pointers and security keys are never offered to a page. */
const isProtected = ({ usagePage, usage = 0 }: Device) =>
  usagePage === 0xf1d0 || usagePage === 7 || (usagePage === 1 && [1, 2, 6, 7].includes(usage));

export const hidDriver: DeviceDriver = {
  async list() {
    // The library lists a device once per top-level collection.
    const byPath = Map.groupBy(await devicesAsync(), ({ path }) => path);
    return [...byPath].flatMap(([deviceId, entries]) => {
      const [first] = entries;
      if (!deviceId || !first || entries.some(isProtected)) return [];
      const { vendorId, productId, serialNumber, product: productName } = first;
      const collections = entries.map(({ usagePage, usage }) => ({ usagePage, usage }));
      const matches = collections.map((collection) => ({ vendorId, productId, ...collection }));
      return {
        deviceId,
        vendorId,
        productId,
        serialNumber,
        productName,
        attributes: { collections },
        matches,
      };
    });
  },

  async open(path) {
    const device = await HIDAsync.open(path);
    let isOpen = true;
    const report = (reportId: number, bytes: Buffer) => Buffer.concat([Buffer.of(reportId), bytes]);
    return {
      methods: {
        /** In slices, because the library makes writes wait for a running read. */
        async read() {
          while (isOpen) {
            const bytes = await device.read(readSliceMs);
            if (bytes?.length) return bytes;
          }
          throw new Error('The device is closed');
        },
        sendReport: (id, bytes) => device.write(report(id, bytes)),
        sendFeatureReport: (id, bytes) => device.sendFeatureReport(report(id, bytes)),
        receiveFeatureReport: (id) => device.getFeatureReport(id, 4096),
      },
      close() {
        isOpen = false;
        return device.close();
      },
    };
  },
};
