// The user's decisions on the capabilities of each app. An invalid id rejects the call.
import { call } from './rows.ts';

/** A name alone is granted by default. */
export type DeclaredAppPermission = string | { capability: string; defaultGranted?: boolean };

export interface AppPermissionEntry {
  appId: string;
  capability: string;
  granted: boolean;
  source: 'stored' | 'manifest-default';
  /** When the user decided; only with `stored`. */
  updatedAt?: string;
}

export interface AppPermissionCalls {
  'app-permissions:list': (
    appId: string,
    declaredCapabilities?: DeclaredAppPermission[],
  ) => { ok: true; permissions: AppPermissionEntry[] };
  'app-permissions:set': (
    appId: string,
    capability: string,
    granted: boolean,
  ) => {
    ok: true;
    permission: AppPermissionEntry;
  };
  /** Without a capability, all of the app's decisions are removed. */
  'app-permissions:reset': (appId: string, capability?: string) => { ok: true };
}

declare module './index.ts' {
  interface Calls extends AppPermissionCalls {}
}

export const appPermissionsApi = {
  appPermissionsList: call('app-permissions:list'),
  appPermissionsSet: call('app-permissions:set'),
  appPermissionsReset: call('app-permissions:reset'),
};
