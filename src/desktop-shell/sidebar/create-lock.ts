// One creation at a time: the lock holds while an app is being created or built.
import { useAppStore } from '../../store/apps/app-store.ts';
import type { PendingApp, PendingAppStatus } from '../../store/apps/pending-slice.ts';
import { useBuildProgress } from '../../store/build-progress.ts';
import { isBuildSessionBlockingNewTask } from '../../store/build-session.ts';

const PENDING_CREATE_LOCK_STATUSES: PendingAppStatus[] = ['creating', 'pushing', 'configuring'];
/** A record that never leaves the store, or is from a wrong clock, must not lock for good. */
const PENDING_CREATE_LOCK_TTL_MS = 600_000;

const holdsLock = ({ status, created_at }: PendingApp) =>
  PENDING_CREATE_LOCK_STATUSES.includes(status) &&
  Math.abs(Date.now() - created_at) < PENDING_CREATE_LOCK_TTL_MS;

export function useIsTaskLocked(): boolean {
  const isCreating = useAppStore(({ pendingApps }) => pendingApps.some(holdsLock));
  const isBuilding = useBuildProgress(({ sessions: { kivoagent } }) =>
    kivoagent ? isBuildSessionBlockingNewTask(kivoagent, Date.now()) : false,
  );
  return isCreating || isBuilding;
}
