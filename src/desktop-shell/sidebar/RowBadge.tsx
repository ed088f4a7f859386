import { cx } from '@kivostrell/ui';

const tones = {
  accent: 'bg-accent/15 text-done-text',
  neutral: 'bg-hover text-primary',
  danger: 'bg-panel text-danger-text ring-1 ring-danger/40',
};

export function RowBadge({ tone, children }: { tone: keyof typeof tones; children: string }) {
  return (
    <span className={cx('shrink-0 rounded-full px-1.5 text-[11px] font-medium', tones[tone])}>
      {children}
    </span>
  );
}
