import { Button } from '@kivostrell/ui';
import { GitMerge } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AppMode } from '../../../contracts/ipc/branch.ts';
import { desktopAPI } from '../../desktop-api.ts';
import {
  APP_BRANCH_SWITCHED_EVENT,
  APP_CONTENT_UPDATED_EVENT,
  onAppEvent,
} from '../../store/apps/app-events.ts';
import { useT } from '../../store/translate.ts';

/**
 * Outside its editor an app shows its stable copy, in which a fix may still be missing. It shows the
 * branch copy after a change by the main chat that could not become the stable one.
 */
export function WaitingChangeButton({ appId, onClick }: { appId: string; onClick(): void }) {
  const t = useT();
  const [shown, setShown] = useState<AppMode>();
  useEffect(() => {
    let isWanted = true;
    const read = async () => {
      const copies = await desktopAPI()
        ?.appBranch?.getMode?.(appId)
        .catch(() => null);
      const isWaiting = copies?.hasMain && copies.hasBranchChanges;
      if (isWanted) setShown(isWaiting ? copies.mode : undefined);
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
  if (!shown) return null;
  const hint = t(shown === 'main' ? 'branch.changeWaitingHint' : 'branch.changeShownHint');
  return (
    <Button size="sm" icon={GitMerge} title={hint} onClick={onClick}>
      {t('branch.changeWaiting')}
    </Button>
  );
}
