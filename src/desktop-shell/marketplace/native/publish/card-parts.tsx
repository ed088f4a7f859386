// What the card of an unpublished app and that of a published one have in common.
import { Button, cx, Input, Textarea } from '@kivostrell/ui';
import { type ReactNode, useId } from 'react';
import type { PublisherReleaseRow } from '../../../../../contracts/marketplace/records.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../../../store/apps/app-entry.ts';
import { isTokenError } from '../../../../store/marketplace-store.ts';
import { useT } from '../../../../store/translate.ts';
import { useUIStore } from '../../../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../../../app-icon/AppIcon.tsx';
import { CARD } from '../layout.tsx';
import { reviewStateOf } from './publish-rules.ts';
import type { AppPublishState, PublishSession } from './publish-session.ts';

export interface AppCardProps {
  app: KivoAppEntry;
  state: AppPublishState;
  /** The publisher's latest release of this app. */
  release: PublisherReleaseRow | undefined;
  session: PublishSession;
  onGoToSettings?(): void;
}

export function AppCard(
  props: AppCardProps & { facts: ReactNode; actions: ReactNode; children: ReactNode },
) {
  const { app, release } = props;
  const t = useT();
  const name = appNameOf(
    app,
    useUIStore((state) => state.locale),
  );
  return (
    <li aria-label={name} className={CARD}>
      {reviewStateOf(release?.review_status) === 'reviewRejected' && (
        <p className="bg-danger/10 px-5 py-2.5 text-[13px] wrap-anywhere text-danger-text">
          <strong className="font-semibold">{t('marketPublish.reviewRejectedTip')}</strong>{' '}
          {release?.review_notes}
        </p>
      )}
      <div className="flex flex-col gap-4 p-5">
        <div className="flex flex-wrap items-center gap-x-3.5 gap-y-3">
          <AppIcon {...iconOf(app)} size={48} />
          <div className="min-w-44 flex-1">
            <p className="truncate">
              <span className="text-[15px] font-semibold">{name}</span>{' '}
              <span className="ml-1 font-mono text-xs text-muted">{appIdOf(app)}</span>
            </p>
            <p className="mt-0.5 text-xs text-muted">{props.facts}</p>
          </div>
          <div className="flex gap-2">{props.actions}</div>
        </div>
        {props.children}
        <Outcome {...props} />
      </div>
    </li>
  );
}

export function ReleaseFields({
  app,
  state,
  session,
  isUpdate,
}: AppCardProps & { isUpdate?: boolean }) {
  const t = useT();
  const id = useId();
  const appId = appIdOf(app);
  return (
    <div className="grid grid-cols-[auto_1fr] items-baseline gap-x-5 gap-y-2.5 text-[13px]">
      <label htmlFor={`${id}-version`} className="text-muted">
        {t(isUpdate ? 'marketPublish.newVersion' : 'marketPublish.versionLabel')}
      </label>
      <Input
        id={`${id}-version`}
        size="sm"
        placeholder="1.0.0"
        className="w-28 text-center font-mono"
        value={state.version ?? app.package.manifest.version ?? ''}
        onChange={(event) => session.update(appId, { version: event.target.value })}
      />
      <label htmlFor={`${id}-changelog`} className="text-muted">
        {t('marketPublish.changelogLabel')}
      </label>
      <Textarea
        id={`${id}-changelog`}
        rows={4}
        placeholder={t(
          isUpdate ? 'marketPublish.changelogDesc' : 'marketPublish.changelogPlaceholder',
        )}
        className="resize-y"
        value={state.changelog ?? ''}
        onChange={(event) => session.update(appId, { changelog: event.target.value })}
      />
    </div>
  );
}

function Outcome({ state: { status }, onGoToSettings }: AppCardProps) {
  const t = useT();
  const error = status?.kind === 'error' ? status.error : undefined;
  return (
    <div role="status" className="text-[13px] wrap-anywhere empty:absolute">
      {status?.kind === 'success' && <p className="market-success">{status.message}</p>}
      {error !== undefined &&
        (isTokenError(error) ? (
          <p className="text-warn-text">
            {t('marketPublish.tokenExpiredDesc')}{' '}
            {onGoToSettings && (
              <Button tone="link" onClick={onGoToSettings}>
                {t('marketPublish.goToSettings')}
              </Button>
            )}
          </p>
        ) : (
          <p className="text-danger-text">{t('marketPublish.failed', { error })}</p>
        ))}
    </div>
  );
}

const BADGE_COLORS = {
  reviewPending: 'bg-warn/12 text-warn-text',
  reviewApproved: 'market-success bg-[#34c759]/12',
  reviewRejected: 'bg-danger/12 text-danger-text',
};

export function ReviewBadge({ status }: { status: string }) {
  const t = useT();
  const state = reviewStateOf(status);
  return (
    <span
      className={cx(
        'mr-2 inline-flex items-center gap-1.5 rounded-full px-2 py-0.5 text-[11px] font-semibold whitespace-nowrap',
        state && BADGE_COLORS[state],
      )}
    >
      {state === 'reviewPending' && (
        <span className="size-1.5 rounded-full bg-current motion-safe:animate-pulse" />
      )}
      {state ? t(`marketPublish.${state}`) : status}
    </span>
  );
}
