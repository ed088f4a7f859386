// How full the agent's context window is.
import { Button, Popover } from '@kivostrell/ui';
import { Fragment } from 'react';
import { useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useT } from '../../../store/translate.ts';
import { readRouteValue } from '../../../store/ui/route-values.ts';

const levels = [
  { from: 90, color: 'text-danger-text', notice: 'modelSelector.nearLimit' },
  { from: 70, color: 'text-warn-text', notice: 'modelSelector.overHalf' },
] as const;

export function ContextRingButton() {
  const t = useT();
  const percent = useKivoAgentBridge((state) => state.contextPct);
  if (!(percent > 0)) return null;
  const level = levels.find(({ from }) => percent >= from);
  const color = level?.color ?? 'text-accent-text';
  const filled = Math.min(percent, 100);
  return (
    <Popover
      label={t('modelSelector.usage')}
      side="top"
      align="center"
      className="flex w-64 flex-col gap-2 p-3.5 text-xs"
      trigger={
        <Button
          tone="quiet"
          size="sm"
          title={t('modelSelector.ring')}
          aria-label={t('modelSelector.ring')}
          className="px-1.5"
        >
          <svg
            aria-hidden="true"
            viewBox="0 0 20 20"
            className={`size-4.5 -rotate-90 fill-none stroke-2 ${color}`}
          >
            <circle cx={10} cy={10} r={8} className="stroke-primary/15" />
            <circle
              cx={10}
              cy={10}
              r={8}
              pathLength={100}
              strokeDasharray={`${filled} 100`}
              className="stroke-current duration-300 motion-safe:transition-all"
            />
          </svg>
        </Button>
      }
    >
      <p className="font-semibold tracking-wide text-muted">{t('modelSelector.usage')}</p>
      <p className={`text-2xl font-semibold tabular-nums ${color}`}>{Math.round(percent)}%</p>
      <div className={`h-1.5 overflow-hidden rounded-full bg-fill ${color}`}>
        <div className="h-full bg-current" style={{ width: `${filled}%` }} />
      </div>
      <ContextFigures percent={percent} />
      {level && <p className={color}>{t(level.notice)}</p>}
    </Popover>
  );
}

// No formatter at module level: a page's first one loads locale data, which delays the start.
const compact = (count: number) =>
  count.toLocaleString('en', { notation: 'compact', maximumFractionDigits: 1 });
const tokens = (count: number) => `${compact(count)} tokens`;

function ContextFigures({ percent }: { percent: number }) {
  const t = useT();
  const meta = useKivoAgentBridge((state) => state.contextMeta);
  const total = useKivoAgentBridge((state) => state.totalTokens);
  const { modelContextTokens: size = 0, maxContextTokens: cap = 0, maxOutputTokens } = meta ?? {};
  const used = compact(Math.round((size * percent) / 100));
  const rows = [
    [t('setup.model'), meta?.model || readRouteValue('kivoagent-model') || '—'],
    [t('modelSelector.used'), size ? `~${used} / ${tokens(size)}` : '—'],
    [t('modelSelector.compactAt'), cap > 0 && cap < size && tokens(cap)],
    [t('modelSelector.maxOutput'), maxOutputTokens && tokens(maxOutputTokens)],
    [t('modelSelector.totalUsed'), total > 0 && total.toLocaleString()],
  ] as const;
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-1">
      {rows
        .filter(([, value]) => value)
        .map(([name, value]) => (
          <Fragment key={name}>
            <dt className="text-muted">{name}</dt>
            <dd className="text-right wrap-anywhere tabular-nums">{value}</dd>
          </Fragment>
        ))}
    </dl>
  );
}
