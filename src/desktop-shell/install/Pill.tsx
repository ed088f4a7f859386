import { cx } from '@kivostrell/ui';
import type { ReactNode } from 'react';

const tones = {
  running: 'bg-running/15 text-primary',
  done: 'bg-done/15 text-done-text',
  warn: 'bg-warn/15 text-warn-text',
  danger: 'bg-danger/15 text-danger-text',
};

type PillTone = keyof typeof tones;

export function Pill({ tone, children }: { tone: PillTone; children: ReactNode }) {
  return (
    <span className={cx('shrink-0 rounded-full px-2 py-0.5 text-xs font-medium', tones[tone])}>
      {children}
    </span>
  );
}

/** A name from a manifest, such as a capability or a tool. */
export function CodeChip({ children }: { children: string }) {
  return <code className="rounded bg-hover px-1.5 py-0.5 text-xs wrap-anywhere">{children}</code>;
}
