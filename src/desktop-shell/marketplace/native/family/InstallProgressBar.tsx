import { cx } from '@kivostrell/ui';
import type { MarketplaceInstallProgress } from '../../../../../contracts/marketplace/records.ts';
import { useT } from '../../../../store/translate.ts';
import { ProgressBar } from '../../../ProgressBar.tsx';
import { formatInstallProgressMetrics } from '../format.ts';

/** How much of the bar is filled while the total size is unknown. */
const UNKNOWN_PERCENT = 18;

export function InstallProgressBar(props: {
  progress: MarketplaceInstallProgress;
  isCompact?: boolean;
}) {
  const { progress, isCompact } = props;
  const t = useT();
  const metrics = formatInstallProgressMetrics(progress, t);
  const percent =
    progress.percent === null ? null : Math.min(100, Math.max(0, Math.round(progress.percent)));
  return (
    <div
      title={[progress.message, metrics].filter(Boolean).join(' · ')}
      className={cx('text-muted tabular-nums', isCompact ? 'w-44 text-[11px]' : 'w-56 text-xs')}
    >
      <div className="grid grid-cols-[1fr_auto] items-center gap-2">
        <ProgressBar label={t('marketBrowse.installing')} percent={percent ?? UNKNOWN_PERCENT} />
        {percent === null ? '…' : `${percent}%`}
      </div>
      {metrics && <p className="truncate">{metrics}</p>}
    </div>
  );
}
