import { Button } from '@kivostrell/ui';
import { FileWarning } from 'lucide-react';
import { useEffect, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { PaneMessage } from '../PaneMessage.tsx';
import { askToDeleteApp } from '../sidebar/DeleteAppDialog.tsx';

export function CorruptedAppPane({ app }: { app: KivoAppEntry }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const [check, setCheck] = useState<'running' | 'failed'>();
  const appId = appIdOf(app);
  const [hasMain, setHasMain] = useState(false);
  useEffect(() => {
    let isCurrent = true;
    desktopAPI()
      ?.appBranch?.getMode?.(appId)
      .then(
        (state) => isCurrent && setHasMain(state?.hasMain === true),
        () => {},
      );
    return () => {
      isCurrent = false;
      setHasMain(false);
    };
  }, [appId]);
  const checkAgain = async () => {
    setCheck('running');
    await useAppStore.getState().refreshAppFromDisk(appId);
    // A repaired app takes this pane's place.
    setCheck('failed');
  };
  const restore = async () => {
    setCheck('running');
    await desktopAPI()?.appBranch?.discardBranch?.(appId).catch(console.warn);
    await checkAgain();
  };
  const advice = t(hasMain ? 'appPanel.restoreAdvice' : 'appPanel.corruptedAdvice');
  const reason = app.corruption === 'manifest-unreadable' ? 'manifestUnreadable' : 'pageMissing';
  return (
    <PaneMessage
      icon={FileWarning}
      title={t('appPanel.corrupted', { name: appNameOf(app, locale) })}
      description={`${t(`sidebar.${reason}`)}\n${advice}`}
    >
      {hasMain && (
        <Button disabled={check === 'running'} onClick={restore}>
          {t('appPanel.restoreStable')}
        </Button>
      )}
      <Button isBusy={check === 'running'} onClick={checkAgain}>
        {t('appPanel.checkAgain')}
      </Button>
      <Button tone="danger" onClick={() => askToDeleteApp(appId)}>
        {t('appPanel.deleteApp')}
      </Button>
      <p role="status" className="min-h-4 w-full text-xs text-muted">
        {check === 'failed' && t('appPanel.stillCorrupted')}
      </p>
    </PaneMessage>
  );
}
