import { Button, cx } from '@kivostrell/ui';
import { Check, CircleHelp } from 'lucide-react';
import { use, useState } from 'react';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { t } from '../../texts/catalog.ts';
import type { Fields } from '../store/messages.ts';
import { ActionContext } from './contexts.ts';
import { type CardProps, recordsOf } from './payload.ts';
import { Header, Note, Pill, Summary, Title } from './pieces.tsx';

const maxOptions = 3;

export function AskCard({ cardId, payload }: CardProps) {
  const act = use(ActionContext);
  const [chosenIndex, setChosenIndex] = useState<number>();
  const options = recordsOf(payload.options, 'options').slice(0, maxOptions);
  const isOneRow = payload.variant === 'create-confirm';
  const isSettled = chosenIndex !== undefined || Boolean(payload.resolved);
  const seconds = Math.max(0, Number(payload.autoContinueIn) || 0);

  const choose = (option: Fields, index: number) => {
    if (isSettled) return;
    setChosenIndex(index);
    const label = String(option.label ?? '');
    const optionId = String(option.id || label);
    if (option.focusInput && !option.prompt) act({ type: 'ask_focus_input', cardId, optionId });
    else
      act({ type: 'ask_option', cardId, optionId, label, prompt: String(option.prompt || label) });
  };

  return (
    <div className="card">
      {payload.hideHeader !== true && (
        <Header icon={CircleHelp} tone="accent" status={!payload.hideStatus && 'ask'} />
      )}
      <Title text={payload.title} />
      <Summary text={payload.rationale} />
      <div className={cx('flex gap-2', isOneRow ? 'flex-wrap *:flex-1' : 'flex-col')}>
        {options.map((option, index) => (
          <Button
            // biome-ignore lint/suspicious/noArrayIndexKey: the model may repeat or omit ids
            key={index}
            tone={option.primary ? 'primary' : 'secondary'}
            // Not `disabled`, which would drop the keyboard focus.
            aria-disabled={isSettled}
            className={cx(
              'py-1.5',
              option.center ? 'text-center' : 'justify-start text-left',
              isSettled && 'pointer-events-none',
              isSettled && (index === chosenIndex ? 'border-accent' : 'opacity-50'),
            )}
            onClick={() => choose(option, index)}
          >
            <span className={cx(!option.center && 'flex-1')}>{redactForDisplay(option.label)}</span>
            {/* A screen reader would say the button again each second. */}
            {Boolean(option.countdown) && (
              <span aria-hidden="true">{String(option.countdown)}</span>
            )}
            {Boolean(option.recommended) && option.showRecommended !== false && (
              <Pill tone="accent">{t('cards.askRecommended')}</Pill>
            )}
            {Boolean(option.letme) && <Pill>{t('cards.askLeaveToAgent')}</Pill>}
            {index === chosenIndex && option.showCheck !== false && <Check />}
          </Button>
        ))}
      </div>
      {payload.autoContinueIn != null && (
        // A screen reader must not announce every second.
        <div aria-live="off">
          <Note>{t('cards.askCountdown', { seconds })}</Note>
        </div>
      )}
    </div>
  );
}
