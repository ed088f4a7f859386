import { definePorts } from '../core/ports.ts';

/** What the scan needs to know of an app's update subscription. */
interface AppUpdateSummary {
  installed_version: string;
  update_source: { type: 'github' | 'directory' | 'marketplace' };
  last_check_error: string | null;
}

export const appIndexPorts = definePorts<{
  /** Null for an app without an update subscription. */
  readAppUpdateState(appId: string): AppUpdateSummary | null;
}>({ readAppUpdateState: () => null });
