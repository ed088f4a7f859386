import { definePorts } from '../core/ports.ts';

export const appAccessPorts = definePorts<{
  /** An app's pages are bound to the network rights that they were loaded with. */
  reloadPages(appId: string): unknown;
}>({ reloadPages: () => {} });
