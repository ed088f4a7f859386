// Usage events and this device's identity. There is no analytics service yet, so events are
// dropped.
import { createHash } from 'node:crypto';
import { hostname, networkInterfaces } from 'node:os';
import type { DeviceIdentity } from '../../contracts/ipc/analytics.ts';
import { getAppVersion } from '../core/app-version.ts';
import { getUserDataDir } from '../core/paths.ts';
import { handleOrReject } from '../ipc/registry.ts';

let deviceId: string | undefined;

export function trackEvent(_eventType: string, _eventData?: Record<string, unknown>): void {}

export async function flushAnalytics(): Promise<void> {}

export function getDeviceIdentity(): DeviceIdentity {
  deviceId ??= shortHash(`${hostname()}:${getUserDataDir()}`);
  const macAddress = firstHardwareAddress();
  return {
    deviceId,
    macAddress,
    macHash: macAddress && shortHash(macAddress),
    hostname: hostname(),
    appVersion: getAppVersion(),
    platform: `${process.platform}-${process.arch}`,
  };
}

export function registerAnalyticsIPC(): void {
  handleOrReject('analytics:track', (eventType, eventData) => {
    if (typeof eventType === 'string') trackEvent(eventType, eventData);
    return { ok: true as const };
  });
  handleOrReject('analytics:device-identity', getDeviceIdentity);
}

function firstHardwareAddress(): string {
  for (const { internal, mac } of Object.values(networkInterfaces()).flatMap(
    (list) => list ?? [],
  )) {
    const address = mac.trim().toUpperCase();
    if (!internal && address && address !== '00:00:00:00:00:00') return address;
  }
  return '';
}

function shortHash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}
