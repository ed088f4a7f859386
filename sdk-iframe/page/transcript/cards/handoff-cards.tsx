// Cards that hand a result, or the next move, to the user.
import { cx } from '@kivostrell/ui';
import { Check, History, Lock } from 'lucide-react';
import { Children, use } from 'react';
import { gateCounts } from '../../../../contracts/authoring/delivery-ledger.ts';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { listOf } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import { ProgressContext } from './contexts.ts';
import { type CardProps, sanitizeList } from './payload.ts';
import {
  Actions,
  BulletSection,
  FollowupButton,
  Header,
  Note,
  Pill,
  Section,
  Summary,
  Tip,
  Title,
} from './pieces.tsx';

export const doneFeedbacks = () => [
  t('cards.feedbackUgly'),
  t('cards.feedbackMessy'),
  t('cards.feedbackBroken'),
];

export function DoneCard({ runId, payload }: CardProps) {
  const progress = use(ProgressContext);
  const { passed, total } = gateCounts(progress.ledgerSnapshot ?? {});
  // The ledger only describes the current run. A restored card has nothing left to wait for.
  const isWaiting = runId === progress.runId && passed < total;
  return (
    <div className={cx('card', isWaiting && 'border-dashed bg-transparent text-muted')}>
      <Header
        icon={Check}
        tone={isWaiting ? 'neutral' : 'success'}
        name={redactForDisplay(payload.appName) || t('cards.doneName')}
        subtitle={t(isWaiting ? 'cards.doneWaitingSubtitle' : 'cards.statusDone')}
        status={isWaiting ? 'finalizing' : 'done'}
      />
      <Title
        text={isWaiting ? t('cards.doneWaitingTitle') : payload.readyText || t('cards.doneTitle')}
      />
      <Summary text={isWaiting ? t('cards.doneWaitingTip') : payload.tip || t('cards.doneTip')} />
      <BulletSection
        caption={t('cards.doneFeatures')}
        items={sanitizeList(payload.features)}
        isChecked
      />
      <Actions>
        {doneFeedbacks().map((text) => (
          <FollowupButton
            key={text}
            size="sm"
            text={text}
            title={t('cards.sendFeedback', { text })}
          />
        ))}
      </Actions>
    </div>
  );
}

/** The page has no sign-in flow of its own, so the buttons answer the agent. */
export function CredentialCard({ payload }: CardProps) {
  const provider = redactForDisplay(payload.provider) || t('cards.credentialService');
  return (
    <div className="card">
      <Header
        icon={Lock}
        tone="info"
        name={t('cards.credentialTitle', { provider })}
        subtitle={t('cards.credentialSubtitle')}
        status="ask"
      />
      <Summary text={payload.reason} />
      <BulletSection
        caption={t('cards.credentialScope')}
        items={sanitizeList(payload.scope)}
        isChecked
      />
      <Actions>
        <FollowupButton tone="primary" text={t('cards.credentialOpen')} />
        <FollowupButton text={t('cards.credentialLater')} />
      </Actions>
    </div>
  );
}

export function ResumeCard({ payload }: CardProps) {
  const stoppedAt = redactForDisplay(payload.stoppedAt);
  const preserved = listOf(payload.preserved).map(redactForDisplay);
  const action = payload.needsAction ? String(payload.needsAction) : '';
  return (
    <div className="card">
      <Header icon={History} tone="info" name={t('cards.resumeTitle')} />
      {stoppedAt && (
        <p className="text-muted">
          {t('cards.resumeStoppedAt')}
          <strong className="font-medium text-primary">{stoppedAt}</strong>
        </p>
      )}
      {preserved.length > 0 && (
        <Section caption={t('cards.resumePreserved')}>
          <div className="flex flex-wrap gap-1.5">
            {Children.map(preserved, (text) => (
              <Pill>{text}</Pill>
            ))}
          </div>
        </Section>
      )}
      {action ? (
        <Tip tone="warning" text={t('cards.resumeNeedsAction', { action })} />
      ) : (
        <Note>{t('cards.resumeNoAction')}</Note>
      )}
    </div>
  );
}
