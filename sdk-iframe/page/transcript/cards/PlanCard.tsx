import { Button, Textarea } from '@kivostrell/ui';
import { pasteListeners } from '@kivostrell/ui/composer/pasted-texts';
import { Sparkles } from 'lucide-react';
import { use, useState } from 'react';
import { isRecord, listOf } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import { ActionContext } from './contexts.ts';
import { type CardProps, sanitizeList } from './payload.ts';
import { Actions, BulletSection, Header, Summary, Tip, Title } from './pieces.tsx';

const maxSteps = 6;

export function PlanCard({ cardId, payload }: CardProps) {
  const { status, capabilityPlan } = payload;
  const capabilities = listOf(isRecord(capabilityPlan) && capabilityPlan.manifestCapabilities);
  const isDecided = status === 'approved' || status === 'rejected';
  return (
    <div className="card">
      <Header icon={Sparkles} tone="accent" status={status} />
      <Title text={payload.title || t('cards.planTitle')} />
      <Summary text={payload.summary} />
      <BulletSection
        caption={t('cards.planSteps')}
        items={sanitizeList(listOf(payload.steps).slice(0, maxSteps))}
      />
      {capabilities.length > 0 && (
        <Tip tone="info" caption={t('cards.planCapabilities')} text={capabilities.join(', ')} />
      )}
      {!isDecided && (
        <PlanActions cardId={cardId} planId={String(payload.planId || payload.id || cardId)} />
      )}
    </div>
  );
}

function PlanActions(ids: { cardId: string; planId: string }) {
  const act = use(ActionContext);
  const [mode, setMode] = useState<'fresh' | 'revising' | 'returned'>('fresh');
  const [feedback, setFeedback] = useState('');

  function submit(): void {
    if (!feedback.trim()) return;
    setMode('fresh');
    act({ type: 'plan_feedback', ...ids, feedback });
  }

  if (mode === 'revising') {
    return (
      <>
        <Textarea
          {...pasteListeners}
          autoFocus
          rows={3}
          aria-label={t('cards.planFeedback')}
          placeholder={t('cards.planFeedback')}
          value={feedback}
          onChange={(event) => setFeedback(event.target.value)}
        />
        <Actions>
          <Button tone="primary" onClick={submit}>
            {t('cards.planSubmit')}
          </Button>
          <Button onClick={() => setMode('returned')}>{t('cards.planCollapse')}</Button>
        </Actions>
      </>
    );
  }
  return (
    <Actions>
      <Button tone="primary" onClick={() => act({ type: 'plan_approve', ...ids })}>
        {t('cards.planApprove')}
      </Button>
      <Button autoFocus={mode === 'returned'} onClick={() => setMode('revising')}>
        {t('cards.planRevise')}
      </Button>
      <Button onClick={() => act({ type: 'plan_regenerate', ...ids })}>
        {t('cards.planRegenerate')}
      </Button>
      <Button tone="quiet" onClick={() => act({ type: 'plan_reject', ...ids })}>
        {t('cards.cancel')}
      </Button>
    </Actions>
  );
}
