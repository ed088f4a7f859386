import { definePorts } from '../core/ports.ts';

export const officePorts = definePorts<{
  /** Whether one of the outside folders granted to the app allows this access to a real path. */
  isInGrantedFolder(appId: string, path: string, use: 'read' | 'write'): Promise<boolean>;
}>({ isInGrantedFolder: async () => false });
