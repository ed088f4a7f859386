// The building blocks of all cards.
import { Button, type ButtonProps, cx } from '@kivostrell/ui';
import { Check, ChevronRight, type LucideIcon } from 'lucide-react';
import { Children, type ReactNode, use } from 'react';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { ownValue } from '../../../../contracts/records.ts';
import { type TextKey, t } from '../../texts/catalog.ts';
import { ActionContext } from './contexts.ts';

export type Tone = 'accent' | 'info' | 'success' | 'warning' | 'danger' | 'neutral';

const pulsingDot = <span className="status-dot motion-safe:animate-pulse" />;
const badges: Record<string, [label: TextKey, tone: Tone, marker: ReactNode]> = {
  working: ['cards.statusWorking', 'info', pulsingDot],
  headsup: ['cards.statusHeadsUp', 'warning', <span key="dot" className="status-dot" />],
  ask: ['cards.statusAsk', 'accent', pulsingDot],
  done: ['cards.statusDone', 'success', <Check key="check" className="size-3" />],
  finalizing: ['cards.statusFinalizing', 'success', pulsingDot],
  fallback: ['cards.statusFallback', 'neutral', pulsingDot],
};

export function Pill({ tone = 'neutral', children }: { tone?: Tone; children: ReactNode }) {
  return (
    <span
      className="toned inline-flex max-w-full shrink-0 items-center gap-1.5 rounded-full px-2 py-0.5 text-[11px] font-medium"
      data-tone={tone}
    >
      {children}
    </span>
  );
}

interface HeaderProps {
  icon: LucideIcon;
  tone: Tone;
  name?: string;
  subtitle?: string;
  /** Selects the badge; an unknown status has none. */
  status?: unknown;
}

export function Header({ icon: Icon, tone, name, subtitle, status }: HeaderProps) {
  const [label, badgeTone, marker] = ownValue(badges, String(status)) ?? [];
  return (
    <div className="flex items-center gap-2">
      <span className="toned grid size-7 shrink-0 place-items-center rounded-lg" data-tone={tone}>
        <Icon />
      </span>
      <div className="min-w-0 flex-1 leading-snug">
        <div className="text-[13px] font-semibold">{name ?? t('cards.brand')}</div>
        {subtitle && <Note>{subtitle}</Note>}
      </div>
      {label && (
        <Pill tone={badgeTone}>
          {marker}
          {t(label)}
        </Pill>
      )}
    </div>
  );
}

/** Like `Summary`, it renders nothing for an empty value. */
export function Title({ text }: { text: unknown }) {
  if (!text) return null;
  return (
    <div dir="auto" className="text-[15px] font-semibold">
      {redactForDisplay(text)}
    </div>
  );
}

export function Summary({ text }: { text: unknown }) {
  return text ? <p className="whitespace-pre-wrap text-muted">{redactForDisplay(text)}</p> : null;
}

export function Note({ children }: { children: ReactNode }) {
  return <div className="text-xs text-muted">{children}</div>;
}

export function Section({ caption, children }: { caption: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5 border-t border-line pt-2.5">
      <Note>{caption}</Note>
      {children}
    </div>
  );
}

export function Tip({ tone, caption, text }: { tone: Tone; caption?: string; text: unknown }) {
  return (
    <div className="toned rounded-[10px] px-3 py-2" data-tone={tone}>
      {caption && <div className="text-xs font-medium">{caption}</div>}
      <div className="text-primary">{redactForDisplay(text)}</div>
    </div>
  );
}

interface BulletSectionProps {
  caption: string;
  items: string[];
  isChecked?: boolean;
}

export function BulletSection({ caption, items, isChecked }: BulletSectionProps) {
  if (items.length === 0) return null;
  return (
    <Section caption={caption}>
      <ul className="flex flex-col gap-0.5">
        {Children.map(items, (item) => (
          <li className="flex gap-2">
            <Marker isChecked={isChecked} />
            {item}
          </li>
        ))}
      </ul>
    </Section>
  );
}

function Marker({ isChecked }: { isChecked: boolean | undefined }) {
  return (
    <span className="grid h-lh w-3.5 shrink-0 place-items-center">
      {isChecked ? <Check className="size-3.5 text-done-text" /> : <span className="status-dot" />}
    </span>
  );
}

export function StepTrack({ steps }: { steps: { label?: unknown; state?: unknown }[] }) {
  return (
    <Section caption={t('cards.progress')}>
      <div className="@container">
        <ol className="flex flex-col gap-1 text-xs @min-[260px]:flex-row @min-[260px]:flex-wrap">
          {steps.map(({ label, state = 'pending' }, index) => {
            const name = redactForDisplay(label);
            const isActive = state === 'active';
            return (
              <li
                // biome-ignore lint/suspicious/noArrayIndexKey: a step is known by its position
                key={index}
                data-state={state}
                className={cx('flex items-center gap-1', isActive ? 'font-semibold' : 'text-muted')}
              >
                <Marker isChecked={state === 'done'} />
                {isActive ? t('cards.activeStep', { label: name }) : name}
                {index < steps.length - 1 && (
                  <ChevronRight className="size-3 @max-[260px]:hidden" />
                )}
              </li>
            );
          })}
        </ol>
      </div>
    </Section>
  );
}

export function Actions({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap gap-2">{children}</div>;
}

/** Sends `text` as the user's next message. */
export function FollowupButton({ text, children = text, ...rest }: ButtonProps & { text: string }) {
  const act = use(ActionContext);
  return (
    <Button {...rest} onClick={() => act({ type: 'followup', text })}>
      {children}
    </Button>
  );
}
