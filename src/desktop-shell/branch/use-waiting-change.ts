import { useEffect, useState } from 'react';
import type { AppBranchState } from '../../../contracts/ipc/branch.ts';
import { desktopAPI } from '../../desktop-api.ts';
import {
  APP_BRANCH_SWITCHED_EVENT,
  APP_CONTENT_UPDATED_EVENT,
  onAppEvent,
} from '../../store/apps/app-events.ts';

/** The app's copies, while the branch copy holds a change that the stable one doesn't. */
export function useWaitingChange(appId: string): AppBranchState | undefined {
  const [copies, setCopies] = useState<AppBranchState>();
  useEffect(() => {
    let isWanted = true;
    const read = async () => {
      const found = await desktopAPI()
        ?.appBranch?.getMode?.(appId)
        .catch(() => null);
      if (isWanted) setCopies(found?.hasMain && found.hasBranchChanges ? found : undefined);
    };
    void read();
    const stops = [
      onAppEvent(APP_CONTENT_UPDATED_EVENT, appId, read),
      onAppEvent(APP_BRANCH_SWITCHED_EVENT, appId, read),
    ];
    return () => {
      isWanted = false;
      for (const stop of stops) stop();
    };
  }, [appId]);
  return copies;
}
