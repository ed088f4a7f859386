import { IconButton } from '@kivostrell/ui';
import { Share2 } from 'lucide-react';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { refreshShares, useRegistration } from './share-store.ts';

const ShareCodeDialog = lazy(() => import('./ShareCodeDialog.tsx'));
const ShareLinkBar = lazy(() => import('./ShareLinkBar.tsx'));

/** The toolbar's Share button with its dialog, and the link bar that goes under the toolbar. */
export function useSharing(app: KivoAppEntry) {
  const t = useT();
  const isShared = useRegistration(appIdOf(app)) !== undefined;
  const trigger = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState<'dialog' | 'wizard'>();
  const [keepsBar, setKeepsBar] = useState(false);
  useEffect(() => void refreshShares(), []);
  const button = (
    <span className="relative flex">
      <IconButton
        ref={trigger}
        icon={Share2}
        label={t(isShared ? 'share.shareWhileShared' : 'share.share')}
        aria-haspopup="dialog"
        onClick={() => setOpen('dialog')}
      />
      {isShared && (
        <span className="pointer-events-none absolute top-0.5 right-0.5 size-1.75 rounded-full bg-done ring-2 ring-panel" />
      )}
      <Suspense>
        {open === 'dialog' && (
          <ShareCodeDialog
            app={app}
            onClose={() => setOpen(undefined)}
            onOpenWizard={() => {
              setKeepsBar(true);
              setOpen('wizard');
            }}
          />
        )}
      </Suspense>
    </span>
  );
  const bar = (isShared || keepsBar) && (
    <Suspense>
      <ShareLinkBar
        app={app}
        showsWizard={open === 'wizard'}
        onShowWizard={(isShown) => setOpen(isShown ? 'wizard' : undefined)}
        onKeep={() => setKeepsBar(true)}
        onHide={() => {
          setKeepsBar(false);
          trigger.current?.focus();
        }}
      />
    </Suspense>
  );
  return { button, bar };
}
