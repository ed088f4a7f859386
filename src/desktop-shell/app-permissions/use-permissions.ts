import { useCallback, useEffect, useRef, useState } from 'react';
import type { AppApproval, AppPermissionEntry } from '../../../contracts/ipc/app-permissions.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import type { KivoAppManifest } from '../../store/apps/app-entry.ts';
import {
  APP_PERMISSIONS_CHANGED_EVENT,
  dispatchAppEvent,
  onAppEvent,
} from '../../store/apps/app-events.ts';
import { declaredPermissions, permissionRows } from './permission-rules.ts';

/** An app's permissions as the main process holds them. Every user of the hook sees each change. */
export function usePermissions(manifest: KivoAppManifest) {
  const appId = manifest.id;
  const [entries, setEntries] = useState<AppPermissionEntry[]>();
  const [approvals, setApprovals] = useState<AppApproval[]>([]);
  const [error, setError] = useState<string>();
  const lastRequest = useRef(0);

  const reload = useCallback(async () => {
    const request = ++lastRequest.current;
    try {
      const declared = declaredPermissions(manifest);
      const reply = await desktopAPI()?.appPermissionsList?.(manifest.id, declared);
      if (!reply?.ok) throw new Error('load permissions failed');
      if (request !== lastRequest.current) return;
      setEntries(reply.permissions);
      setApprovals((await desktopAPI()?.appPermissionsApprovals?.(manifest.id))?.approvals ?? []);
      setError(undefined);
    } catch (failure) {
      setError(messageOf(failure));
    }
  }, [manifest]);
  useEffect(() => {
    void reload();
    return onAppEvent(APP_PERMISSIONS_CHANGED_EVENT, appId, reload);
  }, [appId, reload]);

  /** The switch moves at once, and moves back if the decision could not be stored. */
  async function setGrant(capability: string, granted: boolean): Promise<boolean> {
    lastRequest.current++;
    setError(undefined);
    setEntries(
      entries?.map((entry) =>
        entry.capability === capability ? { ...entry, granted, source: 'stored' } : entry,
      ),
    );
    try {
      const reply = await desktopAPI()?.appPermissionsSet?.(appId, capability, granted);
      if (!reply?.ok) throw new Error('update permission failed');
      dispatchAppEvent(APP_PERMISSIONS_CHANGED_EVENT, appId, { capability, granted });
      return true;
    } catch (failure) {
      setEntries(entries);
      setError(messageOf(failure));
      return false;
    }
  }

  /** Without an approval, all of the user's decisions. */
  async function withdraw(approvalId?: string): Promise<void> {
    setError(undefined);
    try {
      if (approvalId) await desktopAPI()?.appPermissionsWithdraw?.(appId, approvalId);
      else await desktopAPI()?.appPermissionsReset?.(appId);
      dispatchAppEvent(APP_PERMISSIONS_CHANGED_EVENT, appId);
    } catch (failure) {
      setError(messageOf(failure));
    }
  }

  const rows = entries && permissionRows(entries, manifest);
  return { rows, approvals, error, setGrant, withdraw };
}
