// The steps that the agent took in one turn.
import { Button } from '@kivostrell/ui';
import { applyNoiseBudget, type ChatActivity, STATUS_ICON } from '@kivostrell/ui/narrative';
import { useState } from 'react';
import { useT } from '../../store/translate.ts';

interface ActivityListProps {
  activities: ChatActivity[];
  budget?: number;
  /** The message has no text above the list. */
  standalone?: boolean;
}

export function ActivityList({ activities, budget = 3, standalone = false }: ActivityListProps) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  if (activities.length === 0) return null;
  const items = isOpen
    ? activities.map((activity) => ({ kind: 'single' as const, activity }))
    : applyNoiseBudget(activities, budget);
  return (
    <div className="activities" data-standalone={standalone}>
      {items.map((item) =>
        item.kind === 'single' ? (
          <ActivityRow key={item.activity.id} activity={item.activity} />
        ) : (
          <Button key="folded" tone="plain" className="activity-fold" onClick={() => setOpen(true)}>
            {t('messages.moreSteps', { count: item.count })}
          </Button>
        ),
      )}
      {isOpen && (
        <Button tone="plain" className="activity-fold" onClick={() => setOpen(false)}>
          {t('messages.fewerSteps')}
        </Button>
      )}
    </div>
  );
}

function ActivityRow({ activity }: { activity: ChatActivity }) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const { status, title, type } = activity;
  const detail = type === 'narration' ? undefined : activity.detail || activity.summary;
  const elapsedMs = elapsedTime(activity);
  const row = (
    <>
      <span
        role="img"
        aria-label={t(`activityStatus.${status}`)}
        className={`activity-icon ${status === 'running' ? 'pulsing' : ''}`}
        data-status={status}
      >
        {STATUS_ICON[status]}
      </span>
      <span className="activity-title">{title}</span>
      {detail && !isOpen && <span className="activity-preview">{previewOf(detail)}</span>}
      {elapsedMs >= 1_000 && (
        <span className="activity-time">{(elapsedMs / 1_000).toFixed(1)}s</span>
      )}
    </>
  );
  if (!detail) return <div className="activity">{row}</div>;
  return (
    <>
      <Button
        tone="plain"
        className="activity"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {row}
      </Button>
      {isOpen && <div className="activity-detail">{detail}</div>}
    </>
  );
}

/** Data, such as the result of a query, only shows in the open row. */
const previewOf = (text: string) =>
  /^\s*[[{]/.test(text) ? '' : text.trimStart().split('\n', 1)[0];

function elapsedTime({ type, elapsedMs, startedAt, endedAt }: ChatActivity): number {
  if (type === 'narration') return 0;
  if (elapsedMs) return elapsedMs;
  return startedAt && endedAt ? endedAt - startedAt : 0;
}
