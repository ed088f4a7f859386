// The texts under which grants name a device or a destination. They are stored: keep them stable.
import { createHash } from 'node:crypto';
import type { NetworkSegment } from '@kivostrell/node-kit/address-guard';

const hex = (id: number | undefined) => id?.toString(16).padStart(4, '0') ?? '-';

export const usbTargetKey = (vendorId = 0, productId = 0, serialNumber = '') =>
  `usb:${hex(vendorId)}:${hex(productId)}:${serialNumber.trim() || '-'}:0`;

/** Without a serial number, any device of the same model would inherit the grant. */
export const usbIsWeakTarget = (target: string) => /^usb:[^:]*:[^:]*:-:/.test(target);

export const serialTargetKey = (
  vendorId: number | undefined,
  productId: number | undefined,
  portName: string,
) => `serial:${hex(vendorId)}:${hex(productId)}:${portName}`;

export const hidTargetKey = (vendorId = 0, productId = 0) =>
  `hid:${hex(vendorId)}:${hex(productId)}:0:0`;

export const netTargetKey = (
  protocol: 'tcp' | 'udp',
  host: string,
  port: number,
  segment: NetworkSegment,
) => `net:${protocol}:${host}:${port}:${segment}`;

export function bluetoothTargetKey(device: {
  name: string;
  serviceUuids: readonly string[];
  address?: string;
}): string {
  const slug = (device.name || 'unknown')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 24);
  const services = device.serviceUuids.map((uuid) => uuid.toLowerCase()).sort();
  if (services.length === 0)
    return `bluetooth:${slug}:addr:${device.address?.toLowerCase() ?? '-'}`;
  const hash = createHash('sha256').update(services.join(',')).digest('hex');
  return `bluetooth:${slug}:${hash.slice(0, 12)}`;
}
