import type { AppUpdateState, UpdateSource } from '../../contracts/install/update-state.ts';
import { definePorts } from '../core/ports.ts';

export const marketplacePorts = definePorts<{
  /** The update subscriptions of installed apps. */
  subscriptions: {
    list(): Record<string, AppUpdateState>;
    read(appId: string): AppUpdateState | null;
    recordInstall(appId: string, version: string, source: UpdateSource): void;
    remove(appId: string): void;
  };
}>({
  subscriptions: { list: () => ({}), read: () => null, recordInstall: () => {}, remove: () => {} },
});
