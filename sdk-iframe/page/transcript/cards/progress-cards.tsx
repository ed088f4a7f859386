// Cards that tell how a run is going.
import { Button } from '@kivostrell/ui';
import { Box, Clock, Frame, RefreshCw, Sparkles } from 'lucide-react';
import { use, useState } from 'react';
import { gateCounts } from '../../../../contracts/authoring/delivery-ledger.ts';
import { phaseIndexOf } from '../../../../contracts/authoring/progress.ts';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { isRecord, listOf } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import { WORKING_STEPS, workingSteps } from '../store/working-card.ts';
import { AssistantBubble } from '../view/message-rows.tsx';
import { ProgressContext } from './contexts.ts';
import { type CardProps, recordsOf, sanitizeList, sanitizeUserText } from './payload.ts';
import {
  BulletSection,
  FollowupButton,
  Header,
  Note,
  Section,
  StepTrack,
  Summary,
  Tip,
  Title,
} from './pieces.tsx';

const maxRecentActions = 3;

export function KickoffCard({ payload }: CardProps) {
  const isAuto = payload.mode === 'auto';
  const question = isAuto ? '' : redactForDisplay(payload.openQuestion);
  return (
    <div className="card">
      <Header icon={Sparkles} tone="accent" status={isAuto ? 'working' : 'headsup'} />
      <Title text={t('cards.kickoffTitle')} />
      <Summary text={payload.understanding} />
      {question && <Section caption={t('cards.kickoffQuestion')}>{question}</Section>}
    </div>
  );
}

export function WorkingCard({ payload }: CardProps) {
  const { phase, terminal, ledgerSnapshot } = use(ProgressContext);
  const phaseIndex = phaseIndexOf(phase);
  const index = phaseIndex >= 0 ? phaseIndex : currentStepOf(payload.steps);
  const steps = workingSteps(
    Math.min(index, WORKING_STEPS.length - 1),
    terminal && phase === 'done',
  );
  return (
    <div className="card">
      <Header icon={Sparkles} tone="accent" status={payload.status ?? 'working'} />
      <Title text={payload.title} />
      <Summary text={payload.summary} />
      <StepTrack steps={steps} />
      <BulletSection
        caption={t('cards.recentActions')}
        items={sanitizeList(payload.recentActions).slice(0, maxRecentActions)}
      />
      {ledgerSnapshot && <Note>{t('cards.gatesPassed', gateCounts(ledgerSnapshot))}</Note>}
      <div className="active-bar" />
    </div>
  );
}

function currentStepOf(steps: unknown): number {
  const states = listOf(steps).map((step) => isRecord(step) && step.state);
  const active = states.indexOf('active');
  return active >= 0 ? active : states.filter((state) => state === 'done').length;
}

export function ProgressNotice({ payload }: CardProps) {
  const text = sanitizeUserText(payload.text) || t('cards.progressNotice');
  return <div className="assistant-message text-muted">{text}</div>;
}

export function WireframePreview() {
  return (
    <div className="card border-dashed bg-transparent">
      <div className="flex items-center gap-2 text-xs text-muted">
        <Frame />
        {t('cards.wireframeTitle')}
      </div>
      <div className="grid grid-cols-3 gap-2 *:rounded-md *:bg-fill">
        <div className="col-span-2 h-2.5" />
        <div className="col-span-3 h-2.5" />
        <div className="h-12" />
        <div className="h-12" />
        <div className="h-12" />
      </div>
      <Note>{t('cards.wireframeNote')}</Note>
    </div>
  );
}

/** An answer to the user's question, which may well be about logs or installing. */
export function ChatMessage({ payload }: CardProps) {
  return <AssistantBubble text={String(payload.text ?? '')} />;
}

export function FriendlyError({ payload }: CardProps) {
  return (
    <div className="my-3">
      <Tip tone="warning" text={sanitizeUserText(payload.text) || t('cards.friendlyError')} />
    </div>
  );
}

export function StuckError({ payload }: CardProps) {
  const prompt = typeof payload.retryPrompt === 'string' ? payload.retryPrompt.trim() : '';
  return (
    <div className="card items-start border-danger/25 bg-danger/6">
      {sanitizeUserText(payload.text) || t('cards.stuck')}
      <FollowupButton icon={RefreshCw} text={prompt || t('cards.retry')}>
        {t('cards.retry')}
      </FollowupButton>
    </div>
  );
}

export function HeadsUpCard({ payload }: CardProps) {
  return (
    <div className="card">
      <Header icon={Clock} tone="warning" status="headsup" />
      <Title text={payload.title || t('cards.headsUpTitle')} />
      <Summary text={payload.summary} />
      {Boolean(payload.upcomingQuestion) && (
        <Tip tone="warning" caption={t('cards.headsUpQuestion')} text={payload.upcomingQuestion} />
      )}
      <Note>{t('cards.headsUpNote')}</Note>
    </div>
  );
}

export function FallbackCard({ payload }: CardProps) {
  const steps = recordsOf(listOf(payload.steps), 'steps');
  return (
    <div className="card">
      <Header icon={RefreshCw} tone="neutral" status="fallback" />
      <Title text={payload.title || t('cards.fallbackTitle')} />
      {payload.message ? (
        <Summary text={payload.message} />
      ) : (
        <p className="text-muted">
          {t('cards.fallbackLead')}
          <strong className="font-medium text-primary">{t('cards.fallbackKept')}</strong>
          {t('cards.fullStop')}
        </p>
      )}
      {steps.length > 0 && <StepTrack steps={steps} />}
      <div className="active-bar" />
    </div>
  );
}

export function ContextBar({ payload }: CardProps) {
  const [isDismissed, setDismissed] = useState(false);
  if (isDismissed) return null;
  return (
    <div className="card flex-row items-center gap-2 rounded-xl py-1 pr-1 text-xs text-muted">
      <Box />
      {t('cards.contextLead')}
      <strong className="min-w-0 flex-1 truncate font-medium text-primary">
        {redactForDisplay(payload.target)}
      </strong>
      <Button tone="quiet" size="sm" onClick={() => setDismissed(true)}>
        {t('cards.cancel')}
      </Button>
    </div>
  );
}
