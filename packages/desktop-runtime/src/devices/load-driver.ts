import type { DeviceDriver, DeviceKind } from './driver.ts';

/** Rejects if the native library of that kind is missing. */
export async function loadDriver(
  kind: DeviceKind,
  extraSerialPorts?: string,
): Promise<DeviceDriver> {
  if (kind === 'usb') return (await import('./usb-driver.ts')).usbDriver;
  if (kind === 'hid') return (await import('./hid-driver.ts')).hidDriver;
  return (await import('./serial-driver.ts')).createSerialDriver(extraSerialPorts);
}
