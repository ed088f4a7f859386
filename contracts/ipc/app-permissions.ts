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

/** What the user has allowed for good in answer to a question, apart from the capabilities. */
export interface AppApproval {
  /** Withdraws it. */
  id: string;
  kind:
    | 'toolForChat'
    | 'toolForAgent'
    | 'toolForApp'
    | 'toolForPrograms'
    | 'publicTools'
    | 'scheduledTool'
    | 'device'
    | 'chat'
    | 'file';
  /** The tool, the device, the chat or the file. Without a tool, all those that only read. */
  subject?: string | undefined;
  /** The app that offers the tool. */
  appId: string;
  /** The app whose page may call it. */
  callerAppId?: string | undefined;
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
  'app-permissions:approvals': (appId: string) => { ok: true; approvals: AppApproval[] };
  'app-permissions:withdraw': (appId: string, approvalId: string) => { ok: true };
  /** Without a capability, all of the app's decisions and approvals are removed. */
  'app-permissions:reset': (appId: string, capability?: string) => { ok: true };
}

declare module './index.ts' {
  interface Calls extends AppPermissionCalls {}
}

export const appPermissionsApi = {
  appPermissionsList: call('app-permissions:list'),
  appPermissionsSet: call('app-permissions:set'),
  appPermissionsReset: call('app-permissions:reset'),
  appPermissionsApprovals: call('app-permissions:approvals'),
  appPermissionsWithdraw: call('app-permissions:withdraw'),
};
