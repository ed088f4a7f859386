import { ConfirmDialog } from '@kivostrell/ui';
import { useState } from 'react';
import { appIdOf, appNameOf } from '../../../../store/apps/app-entry.ts';
import { useT } from '../../../../store/translate.ts';
import { useUIStore } from '../../../../store/ui/ui-store.ts';
import { formatDate } from '../format.ts';
import { Pill } from '../layout.tsx';
import { AppCard, type AppCardProps, ReleaseFields, ReviewBadge } from './card-parts.tsx';

export function PublishedCard(props: AppCardProps) {
  const { app, state, release, session } = props;
  const t = useT();
  const locale = useUIStore((ui) => ui.locale);
  const [isOpen, setIsOpen] = useState(false);
  const [isAsking, setIsAsking] = useState(false);
  // The service also knows the releases that were published from another computer.
  const version = release?.version ?? state.record?.version;
  const time = release?.created_at ?? state.record?.published_at;
  const isPublishing = state.status?.kind === 'publishing';

  function toggle() {
    if (!isOpen) void session.propose(app, version);
    setIsOpen(!isOpen);
  }
  function onAnswer(isConfirmed: boolean) {
    setIsAsking(false);
    if (isConfirmed && release) void session.delist(appIdOf(app), release);
  }

  return (
    <AppCard
      {...props}
      facts={
        <>
          {release && <ReviewBadge status={release.review_status} />}v{version}
          {time && ` · ${formatDate(time, locale)}`}
          {state.hasChanges && (
            <span className="text-warn-text"> · {t('marketPublish.hasChanges')}</span>
          )}
        </>
      }
      actions={
        <>
          {release && (
            <Pill
              isBusy={state.status?.kind === 'delisting'}
              disabled={isPublishing}
              onClick={() => setIsAsking(true)}
            >
              {t('marketPublish.delist')}
            </Pill>
          )}
          <Pill tone={isOpen ? 'secondary' : 'quiet'} aria-expanded={isOpen} onClick={toggle}>
            {t(isOpen ? 'marketPublish.cancel' : 'marketPublish.update')}
          </Pill>
        </>
      }
    >
      {isOpen && (
        <>
          <ReleaseFields {...props} isUpdate />
          <Pill
            tone="primary"
            className="self-end"
            isBusy={isPublishing}
            onClick={async () => (await session.publish(app)) && setIsOpen(false)}
          >
            {t(isPublishing ? 'marketPublish.publishing' : 'marketPublish.updatePublish')}
          </Pill>
        </>
      )}
      <ConfirmDialog
        open={isAsking}
        title={t('marketPublish.delistQuestion', { title: appNameOf(app, locale) })}
        description={t('marketPublish.delistEffect')}
        confirmLabel={t('marketPublish.delist')}
        cancelLabel={t('marketPublish.cancel')}
        onAnswer={onAnswer}
      />
    </AppCard>
  );
}
