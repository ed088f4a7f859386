import { definePorts } from '../core/ports.ts';

export const packageTransferPorts = definePorts<{
  /** The workspace that stands in for an app while it is tested before its install. */
  resolveStagingMount(appId: string): string | null | undefined;
  /** Subscribes the app to the update source that the manifest in this folder declares. */
  recordInstallFromDir(appId: string, folder: string): unknown;
}>({ resolveStagingMount: () => undefined, recordInstallFromDir: () => {} });
