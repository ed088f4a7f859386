import { Button } from '@kivostrell/ui';
import { FileWarning } from 'lucide-react';
import { useState } from 'react';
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
  const checkAgain = async () => {
    setCheck('running');
    await useAppStore.getState().refreshAppFromDisk(appIdOf(app));
    // A repaired app takes this pane's place.
    setCheck('failed');
  };
  const reason = app.corruption === 'manifest-unreadable' ? 'manifestUnreadable' : 'pageMissing';
  return (
    <PaneMessage
      icon={FileWarning}
      title={t('appPanel.corrupted', { name: appNameOf(app, locale) })}
      description={`${t(`sidebar.${reason}`)}\n${t('appPanel.corruptedAdvice')}`}
    >
      <Button isBusy={check === 'running'} onClick={checkAgain}>
        {t('appPanel.checkAgain')}
      </Button>
      <Button tone="danger" onClick={() => askToDeleteApp(appIdOf(app))}>
        {t('appPanel.deleteApp')}
      </Button>
      <p role="status" className="min-h-4 w-full text-xs text-muted">
        {check === 'failed' && t('appPanel.stillCorrupted')}
      </p>
    </PaneMessage>
  );
}
