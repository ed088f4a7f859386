import { Button, cx, Dialog } from '@kivostrell/ui';
import { useState } from 'react';
import type { ShareRegistration } from '../../../contracts/ipc/share.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { appNameOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { ErrorNote } from './ErrorNote.tsx';
import { refreshShares, useShares } from './share-store.ts';

export function SharedAppsDialog(props: { currentAppId: string; onClose(): void }) {
  const t = useT();
  const { status, registrations, loadError } = useShares();
  const [stoppingId, setStoppingId] = useState<string>();
  const [error, setError] = useState<string>();

  async function stop(appId: string) {
    setStoppingId(appId);
    setError(undefined);
    await desktopAPI()
      ?.share?.revokeApp?.(appId)
      .catch((failure) => setError(messageOf(failure) || t('share.stopFailed')));
    await refreshShares();
    setStoppingId(undefined);
  }

  const count = registrations.length;
  return (
    <Dialog
      open
      title={t('share.sharedApps')}
      description={count === 1 ? t('share.oneShared') : t('share.sharedCount', { count })}
      closeLabel={t('shell.close')}
      onClose={props.onClose}
    >
      <div className="flex flex-col gap-2">
        {count === 0 && !loadError && (
          <p className="text-muted">{t(status ? 'share.noneShared' : 'share.loading')}</p>
        )}
        <ul className="flex flex-col gap-2">
          {registrations.map((share) => (
            <SharedAppRow
              key={share.appId}
              share={share}
              isCurrent={share.appId === props.currentAppId}
              stoppingId={stoppingId}
              onStop={() => stop(share.appId)}
            />
          ))}
        </ul>
        <ErrorNote error={error ?? loadError} />
      </div>
    </Dialog>
  );
}

interface SharedAppRowProps {
  share: ShareRegistration;
  isCurrent: boolean;
  stoppingId: string | undefined;
  onStop(): void;
}

function SharedAppRow({ share, isCurrent, stoppingId, onStop }: SharedAppRowProps) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const app = useAppStore((state) => state.getApp(share.appId));
  const isStopping = stoppingId === share.appId;
  return (
    <li
      className={cx(
        'flex items-center gap-3 rounded-xl border p-3',
        isCurrent ? 'border-accent bg-accent/5' : 'border-line',
      )}
    >
      <div className="min-w-0 flex-1">
        <p className="flex items-baseline gap-2">
          <span className="truncate font-semibold">
            {app ? appNameOf(app, locale) : share.appId}
          </span>
          {isCurrent && (
            <span className="shrink-0 text-xs text-done-text">{t('share.current')}</span>
          )}
        </p>
        <p className="truncate font-mono text-xs text-muted">{share.link.wan}</p>
      </div>
      <Button
        tone="danger"
        size="sm"
        isBusy={isStopping}
        disabled={stoppingId !== undefined && !isStopping}
        onClick={onStop}
      >
        {t(isStopping ? 'share.stopping' : 'share.stopRow')}
      </Button>
    </li>
  );
}
