// The pieces that all native marketplace pages are built from.
import { Button, type ButtonProps, cx } from '@kivostrell/ui';
import type { ComponentProps, ReactNode } from 'react';
import './styles.css';

export const CARD = 'overflow-hidden rounded-2xl border border-line bg-card';

export function Page({ isNarrow, children }: { isNarrow?: boolean; children: ReactNode }) {
  return (
    <div
      className={cx(
        'market-page @container mx-auto flex w-full flex-col gap-6 px-8 py-7',
        isNarrow ? 'max-w-190' : 'max-w-270',
      )}
    >
      {children}
    </div>
  );
}

export function PageHeader(props: { eyebrow?: string; title: string; subtitle?: string }) {
  return (
    <div className="flex flex-col gap-1">
      {props.eyebrow && (
        <p className="text-xs font-semibold tracking-wider text-accent-text uppercase">
          {props.eyebrow}
        </p>
      )}
      <h1 className="text-2xl font-bold tracking-tight">{props.title}</h1>
      {props.subtitle && <p className="text-muted">{props.subtitle}</p>}
    </div>
  );
}

export function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-2">
      <h2 className="text-xs font-semibold tracking-wider text-muted uppercase">{label}</h2>
      {children}
    </div>
  );
}

export function Card({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={cx(CARD, className)} />;
}

export const EmptyCard = ({ message }: { message: string }) => (
  <Card className="px-6 py-10 text-center text-muted">{message}</Card>
);

export const TINTED_PILL =
  'min-w-16 rounded-full bg-(--market-blue)/12 px-3 text-[12.5px] font-semibold text-accent-text';

/** The `quiet` tone is the accent on a tint of itself. */
export function Pill({ className, ...button }: ButtonProps) {
  return (
    <Button
      {...button}
      className={cx(
        button.tone === 'quiet'
          ? `${TINTED_PILL} hover:bg-(--market-blue)/20`
          : 'min-w-20 rounded-full font-semibold',
        button.isBusy && 'cursor-wait',
        className,
      )}
    />
  );
}

/** Always rendered, so that screen readers announce a text when it appears. */
export function Messages({ error, success }: { error?: string; success?: string }) {
  return (
    <div role="status" className="text-[13px] wrap-anywhere empty:absolute">
      {success && <p className="market-success">{success}</p>}
      {error && <p className="text-danger-text">{error}</p>}
    </div>
  );
}
