import { Button, ConfirmDialog, cx, IconButton } from '@kivostrell/ui';
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useT } from '../../store/translate.ts';
import { ActiveShareControls } from './ActiveShareControls.tsx';
import { ErrorNote } from './ErrorNote.tsx';
import { ShareWizardDialog } from './ShareWizardDialog.tsx';
import { DAY_MS } from './share-rules.ts';
import { useShares } from './share-store.ts';
import { useShareLink } from './use-share-link.ts';

const TOAST_SHOWN_MS = 4_000;

interface ShareLinkBarProps {
  app: KivoAppEntry;
  showsWizard: boolean;
  onShowWizard(isShown: boolean): void;
  /** The user is at work in the bar, so it should stay when the share ends. */
  onKeep(): void;
  onHide(): void;
}

/** The strip under the toolbar of a shared app. */
export default function ShareLinkBar(props: ShareLinkBarProps) {
  const { app, showsWizard, onShowWizard, onKeep, onHide } = props;
  const appId = appIdOf(app);
  const t = useT();
  const share = useShareLink(appId);
  const { registration, isOnline, busy } = share;
  const toggle = useRef<HTMLButtonElement>(null);
  const [asksToStop, setAsksToStop] = useState(false);
  const [toast, setToast] = useState<{ message: string }>();
  useEffect(() => {
    if (!toast) return;
    const timer = setTimeout(() => setToast(undefined), TOAST_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [toast]);
  // A renewal moves the expiry, which ends the reminder.
  const isExpiring = useShares(
    ({ reminders }) => registration && reminders[appId] === registration.expiresAt,
  );

  const report = (text: 'rotated' | 'stopped', reply?: { closedConnections: number }) =>
    reply && setToast({ message: t(`shareBar.${text}`, { count: reply.closedConnections }) });

  async function answerStop(isConfirmed: boolean) {
    if (busy) return;
    if (isConfirmed) {
      onKeep();
      report('stopped', await share.disableShare());
    }
    setAsksToStop(false);
  }

  const mode = t(`shareWizard.${registration?.shareMode ?? 'collab'}`);
  const summary = registration ? `${t('shareBar.shared')} · ${mode}` : t('share.off');
  return (
    <section
      aria-label={t('shareBar.label')}
      className="shrink-0 border-b border-line bg-panel px-2 py-1 text-xs"
    >
      <div className="flex min-h-7.5 flex-wrap items-center justify-end gap-0.5">
        <span
          className={cx(
            'mx-2 size-2 rounded-full',
            registration && isOnline ? 'bg-done' : 'bg-fill',
          )}
        />
        <span className="min-w-24 flex-1 truncate">
          {isOnline ? summary : `${summary} · ${t('share.offline')}`}
        </span>
        {registration && (
          <ActiveShareControls
            registration={registration}
            isBusy={busy}
            onRenew={() => share.renewShare(DAY_MS)}
            onRotate={async () => report('rotated', await share.rotateShareToken())}
          />
        )}
        <Button
          ref={toggle}
          size="sm"
          className={cx('ml-1', registration && 'text-danger-text')}
          isBusy={busy}
          disabled={!registration && !isOnline}
          onClick={() => (registration ? setAsksToStop(true) : onShowWizard(true))}
        >
          {t(registration ? 'share.stop' : 'shareBar.start')}
        </Button>
        {!registration && <IconButton icon={X} label={t('shareBar.hide')} onClick={onHide} />}
      </div>
      <div role="status" className="px-2 *:pb-1">
        {isExpiring && <p className="text-warn-text">{t('shareBar.reminder')}</p>}
        {toast && <p className="text-done-text italic">{toast.message}</p>}
      </div>
      <ErrorNote error={share.error} />
      {showsWizard && (
        <ShareWizardDialog
          app={app}
          finalFocus={toggle}
          onCancel={() => onShowWizard(false)}
          onConfirm={(choice) => {
            onShowWizard(false);
            void share.enableShare(choice);
          }}
        />
      )}
      <ConfirmDialog
        open={asksToStop}
        title={t('shareBar.stopTitle')}
        description={t('shareBar.stopBody')}
        cancelLabel={t('shareWizard.cancel')}
        confirmLabel={t(busy ? 'share.stopping' : 'share.stop')}
        onAnswer={answerStop}
      />
    </section>
  );
}
