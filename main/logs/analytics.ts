// Usage events and this device's identity. Events leave in batches; a batch that fails is dropped.
import { createHash } from 'node:crypto';
import { hostname, networkInterfaces } from 'node:os';
import type { DeviceIdentity } from '../../contracts/ipc/analytics.ts';
import { getAppVersion } from '../core/app-version.ts';
import { proxiedFetch } from '../core/network.ts';
import { getUserDataDir } from '../core/paths.ts';
import { handleOrReject } from '../ipc/registry.ts';

const BATCH_SIZE = 20;
const SEND_SOON_MS = 1_000;
const SEND_INTERVAL_MS = 30_000;
const REQUEST_TIMEOUT_MS = 5_000;
/** Without a service nothing empties the queue. */
const MAX_QUEUED_EVENTS = 200;

interface AnalyticsEvent {
  event_type: string;
  event_data: Record<string, unknown> | undefined;
  timestamp: string;
}

const queue: AnalyticsEvent[] = [];
let serviceUrl: string | undefined;
let deviceId: string | undefined;
let periodicTimer: NodeJS.Timeout | undefined;
let soonTimer: NodeJS.Timeout | undefined;

export function initAnalytics(baseUrl: string): void {
  serviceUrl = baseUrl;
  periodicTimer ??= setInterval(sendQueued, SEND_INTERVAL_MS).unref();
}

export function trackEvent(eventType: string, eventData?: Record<string, unknown>): void {
  queue.push({ event_type: eventType, event_data: eventData, timestamp: new Date().toISOString() });
  if (queue.length > MAX_QUEUED_EVENTS) queue.shift();
  if (queue.length >= BATCH_SIZE) return void sendQueued();
  soonTimer ??= setTimeout(() => {
    soonTimer = undefined;
    void sendQueued();
  }, SEND_SOON_MS).unref();
}

export function flushAnalytics(): Promise<void> {
  clearInterval(periodicTimer);
  clearTimeout(soonTimer);
  periodicTimer = undefined;
  soonTimer = undefined;
  return sendQueued();
}

async function sendQueued(): Promise<void> {
  if (!serviceUrl || queue.length === 0) return;
  const events = queue.splice(0);
  try {
    const identity = getDeviceIdentity();
    const response = await proxiedFetch(new URL('/api/analytics/events', serviceUrl).href, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        device_id: identity.deviceId,
        device_mac: identity.macAddress,
        device_mac_hash: identity.macHash,
        app_version: identity.appVersion,
        platform: identity.platform,
        events,
      }),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    if (!response.ok) console.warn(`[analytics] flush failed: ${response.status}`);
  } catch {
    // Being offline is normal, and no caller depends on these events.
  }
}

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
