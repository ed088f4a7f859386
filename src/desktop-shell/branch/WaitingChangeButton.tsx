import { Button } from '@kivostrell/ui';
import { GitMerge } from 'lucide-react';
import { useEffect, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { APP_CONTENT_UPDATED_EVENT, onAppEvent } from '../../store/apps/app-events.ts';
import { useT } from '../../store/translate.ts';

/** Without its editor an app shows its stable copy, in which a fix may still be missing. */
export function WaitingChangeButton({ appId, onClick }: { appId: string; onClick(): void }) {
  const t = useT();
  const [isWaiting, setIsWaiting] = useState(false);
  useEffect(() => {
    let isWanted = true;
    const read = async () => {
      const copies = await desktopAPI()
        ?.appBranch?.getMode?.(appId)
        .catch(() => null);
      if (isWanted) setIsWaiting(Boolean(copies?.hasMain && copies.hasBranchChanges));
    };
    void read();
    const stop = onAppEvent(APP_CONTENT_UPDATED_EVENT, appId, read);
    return () => {
      isWanted = false;
      stop();
    };
  }, [appId]);
  if (!isWaiting) return null;
  return (
    <Button size="sm" icon={GitMerge} title={t('branch.changeWaitingHint')} onClick={onClick}>
      {t('branch.changeWaiting')}
    </Button>
  );
}
