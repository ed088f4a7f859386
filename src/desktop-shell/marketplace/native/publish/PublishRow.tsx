import { useEffect } from 'react';
import { dnaIdOf } from '../../../../store/apps/app-entry.ts';
import { useT } from '../../../../store/translate.ts';
import { Pill } from '../layout.tsx';
import { AppCard, type AppCardProps, ReleaseFields } from './card-parts.tsx';

/** The card of an app that has not been published, or whose latest release was rejected. */
export function PublishRow(props: AppCardProps) {
  const { app, state, release, session } = props;
  const t = useT();
  const published = release?.version;
  useEffect(() => void session.propose(app, published), [session, app, published]);
  const dnaId = dnaIdOf(app);
  const isPublishing = state.status?.kind === 'publishing';
  return (
    <AppCard
      {...props}
      facts={
        <>
          v{app.package.manifest.version ?? '?'} ·{' '}
          {dnaId ? (
            `DNA ${dnaId.slice(0, 8)}…`
          ) : (
            <span className="text-warn-text">{t('marketPublish.noDna')}</span>
          )}
        </>
      }
      actions={
        <Pill tone="primary" isBusy={isPublishing} onClick={() => session.publish(app)}>
          {t(`marketPublish.${isPublishing ? 'publishing' : release ? 'update' : 'publish'}`)}
        </Pill>
      }
    >
      <ReleaseFields {...props} />
    </AppCard>
  );
}
