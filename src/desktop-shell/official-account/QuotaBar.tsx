import { useEffect, useReducer } from 'react';
import type { OfficialQuota } from '../../official-channel/official-api.ts';
import { useT } from '../../store/translate.ts';
import { ProgressBar } from '../ProgressBar.tsx';
import { formatTokenCount } from './format.ts';

export function QuotaBar({ quota: { used, limit, started, resetAt } }: { quota: OfficialQuota }) {
  const t = useT();
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const isCountingDown = started && resetAt !== null;
  useEffect(() => {
    if (!isCountingDown) return;
    const timer = setInterval(rerender, 60_000);
    return () => clearInterval(timer);
  }, [isCountingDown]);
  const left = Math.max(0, Math.floor(((resetAt ?? 0) - Date.now() / 1000) / 60));
  const usage = t('official.quotaUsed', {
    used: formatTokenCount(used),
    limit: formatTokenCount(limit),
  });
  return (
    <div className="flex flex-col gap-2">
      <ProgressBar label={usage} percent={limit > 0 ? Math.min(1, used / limit) * 100 : 0} />
      <p className="flex flex-wrap justify-between gap-x-3 text-xs text-muted">
        <span>{usage}</span>
        {isCountingDown
          ? t('official.resetIn', { hours: Math.floor(left / 60), minutes: left % 60 })
          : t('official.quotaNotStarted')}
      </p>
    </div>
  );
}
