// How each kind of attached device is named in grants, prompts and lists.
import type { DeviceInfo, DeviceKind } from '@kivostrell/desktop-runtime/devices/driver';
import type { LocalizedText } from '../permission-prompt.ts';
import { hidTargetKey, serialTargetKey, usbTargetKey } from '../target-keys.ts';

interface KindRules {
  title: LocalizedText;
  /** Completes the sentence "The app asks to …". */
  request: LocalizedText;
  targetOf(device: DeviceInfo): string;
  describe(device: DeviceInfo): string[];
  snapshot(device: DeviceInfo): Record<string, unknown>;
  listed(device: DeviceInfo): Record<string, unknown>;
}

const idLine = ({ vendorId, productId }: DeviceInfo) =>
  `VID:PID = ${vendorId?.toString(16) ?? '-'}:${productId?.toString(16) ?? '-'}`;
const ids = ({ vendorId, productId }: DeviceInfo) => ({ vendorId, productId });
const usbNames = ({ serialNumber, productName, manufacturerName }: DeviceInfo) => ({
  serialNumber,
  productName,
  manufacturerName,
});
const hidNames = ({ productName: name, serialNumber }: DeviceInfo) => ({ name, serialNumber });
const portNames = ({ deviceId, manufacturerName }: DeviceInfo) => ({
  portName: deviceId,
  displayName: manufacturerName && `${manufacturerName} (${deviceId})`,
  portId: deviceId,
});

export const DEVICE_KINDS: Record<DeviceKind, KindRules> = {
  usb: {
    title: { en: 'Allow access to a USB device?', zh: '授权 USB 设备访问' },
    request: { en: 'use a USB device', zh: '访问 USB 设备' },
    targetOf: (device) => usbTargetKey(device.vendorId, device.productId, device.serialNumber),
    describe: (device) => [
      device.productName || '(no name)',
      ...(device.manufacturerName ? [device.manufacturerName] : []),
      idLine(device),
    ],
    snapshot: (device) => ({ ...ids(device), ...usbNames(device) }),
    listed: usbNames,
  },
  hid: {
    title: { en: 'Allow access to an HID device?', zh: '授权 HID 设备访问' },
    request: { en: 'use an HID device', zh: '访问 HID 设备' },
    targetOf: (device) => hidTargetKey(device.vendorId, device.productId),
    describe: (device) => [device.productName || '(no name)', idLine(device)],
    snapshot: (device) => ({ ...ids(device), ...hidNames(device) }),
    listed: (device) => ({ deviceId: device.deviceId, ...hidNames(device) }),
  },
  serial: {
    title: { en: 'Allow access to a serial port?', zh: '授权串口访问' },
    request: { en: 'open a serial port', zh: '打开串口' },
    targetOf: (device) => serialTargetKey(device.vendorId, device.productId, device.deviceId),
    describe: (device) => [portNames(device).displayName || device.deviceId, idLine(device)],
    snapshot: (device) => ({ ...ids(device), ...portNames(device) }),
    listed: portNames,
  },
};
