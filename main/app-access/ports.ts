import { definePorts } from '../core/ports.ts';

export const appAccessPorts = definePorts<{
  /** An app's pages keep what they were loaded with, such as the servers that they may reach. */
  reloadPages(appId: string): unknown;
  endPrograms(appId: string): unknown;
  /** The user is then asked again before the app reaches a device. */
  revokeDeviceGrants(appId: string): unknown;
}>({ reloadPages: () => {}, endPrograms: () => {}, revokeDeviceGrants: () => {} });
