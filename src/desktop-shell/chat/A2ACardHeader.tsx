import { Button, cx } from '@kivostrell/ui';
import { isTerminalStatus } from '../../../contracts/a2a/records.ts';
import type { A2ASource, A2AStatus } from '../../store/chat/message.ts';
import { useT } from '../../store/translate.ts';
import { withdrawA2A } from '../a2a/a2a-client.ts';

const statusColors: Partial<Record<A2AStatus, string>> = {
  queued: 'text-warn-text',
  needs_user_input: 'text-warn-text',
  completed: 'text-done-text',
  failed: 'text-danger-text',
  cancelled: 'text-danger-text',
};

/** Heads the card of a task between the main chat and an app's agent. */
export function A2ACardHeader({ source }: { source: A2ASource }) {
  const t = useT();
  const { appId, appName, messageId, status, isOutgoing } = source;
  return (
    <div className="mb-2 flex items-start justify-between gap-3 text-[11px] leading-snug">
      <div className="min-w-0">
        <p className="truncate text-xs font-bold">
          {t('a2a.task')} · {appName || appId || t('a2a.mainChat')}
        </p>
        <p className="truncate text-muted">{messageId}</p>
      </div>
      {isOutgoing && !isTerminalStatus(status) && (
        <Button size="sm" className="ml-auto" onClick={() => withdrawA2A(messageId)}>
          {t('a2a.stop')}
        </Button>
      )}
      <p
        className={cx(
          'flex shrink-0 items-center gap-1.5 font-bold',
          statusColors[status] ?? 'text-accent-text',
        )}
      >
        <span className="size-[7px] rounded-full bg-current" />
        {t(`a2aStatus.${status}`)}
      </p>
    </div>
  );
}
