import { call } from './rows.ts';

export interface DeviceIdentity {
  deviceId: string;
  /** Six pairs of upper-case hexadecimal digits; empty on a machine without a network card. */
  macAddress: string;
  macHash: string;
  hostname: string;
  appVersion: string;
  /** For example "linux-x64". */
  platform: string;
}

export interface AnalyticsCalls {
  'analytics:track': (eventType: string, eventData?: Record<string, unknown>) => { ok: true };
  'analytics:device-identity': () => DeviceIdentity;
}

declare module './index.ts' {
  interface Calls extends AnalyticsCalls {}
}

export const analyticsApi = {
  trackEvent: call('analytics:track'),
  getDeviceIdentity: call('analytics:device-identity'),
};
