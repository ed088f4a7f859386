import { Button, Dialog, TabPanel, Tabs } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { ExportPanel } from './ExportPanel.tsx';
import { SharedAppsDialog } from './SharedAppsDialog.tsx';
import { ShareLinkDialogPanel } from './ShareLinkDialogPanel.tsx';
import { canBeShared } from './share-rules.ts';
import { refreshShares, useRegistration, useShares } from './share-store.ts';

interface ShareCodeDialogProps {
  app: KivoAppEntry;
  onClose(): void;
  onOpenWizard(): void;
}

export default function ShareCodeDialog({ app, onClose, onOpenWizard }: ShareCodeDialogProps) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const status = useShares((state) => state.status);
  const registration = useRegistration(appIdOf(app));
  const [chosenTab, setTab] = useState<'link' | 'export'>();
  const hasLinks = !status?.unavailable && canBeShared(app);
  const tab = chosenTab ?? (hasLinks ? 'link' : 'export');
  const [showsSharedApps, setShowsSharedApps] = useState(false);
  useEffect(() => void refreshShares(), []);
  const linkActions = (
    <>
      <Button onClick={() => setShowsSharedApps(true)}>{t('share.sharedApps')}</Button>
      {!registration && (
        <Button disabled={status?.state !== 'online'} onClick={onOpenWizard}>
          {t('share.withOptions')}
        </Button>
      )}
    </>
  );
  const panel = 'mt-4 flex flex-col gap-3';
  return (
    <Dialog
      open
      title={t('share.title', { name: appNameOf(app, locale) })}
      closeLabel={t('shell.close')}
      actions={tab === 'link' && hasLinks && linkActions}
      // Anchored at the top, so that the tabs stay under the pointer when the height changes.
      className="mt-[10vh] max-h-[86vh]"
      onClose={onClose}
    >
      <Tabs<typeof tab>
        label={t('share.share')}
        tabs={[
          { value: 'link', label: t('share.linkTab') },
          { value: 'export', label: t('share.exportTab') },
        ]}
        value={tab}
        onChange={setTab}
      >
        <TabPanel value="link" className={panel}>
          <ShareLinkDialogPanel app={app} />
        </TabPanel>
        <TabPanel value="export" className={panel}>
          <ExportPanel app={app} onDone={onClose} />
        </TabPanel>
      </Tabs>
      {showsSharedApps && (
        <SharedAppsDialog currentAppId={appIdOf(app)} onClose={() => setShowsSharedApps(false)} />
      )}
    </Dialog>
  );
}
