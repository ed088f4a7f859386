// The decision that the agent is waiting for. The user goes on writing below it, and enters it by a click or F6.
import { Button, Input, trackQuestion, useSeen } from '@kivostrell/ui';
import { pasteListeners } from '@kivostrell/ui/composer/pasted-texts';
import { isComposing } from '@kivostrell/ui/input-method';
import {
  type FocusEvent,
  type KeyboardEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useT } from '../../../store/translate.ts';
import type { ActiveGateData, ActiveGateOption } from '../../../store/ui/gate-slice.ts';
import { answerGate } from './answer-gate.ts';
import { optionOnTimeout } from './gate-data.ts';

export function BottomDecisionCard({ gate }: { gate: ActiveGateData | null }) {
  return gate && <Decision key={gate.id} gate={gate} />;
}

function Decision({ gate }: { gate: ActiveGateData }) {
  const { title, detail = [], options, defaultIndex = 0 } = gate;
  const toolName = gate.meta?.toolName;
  const t = useT();
  const [selected, select] = useState(defaultIndex);
  const [text, setText] = useState('');
  const ids = useId();
  const card = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => trackQuestion(card.current), []);
  const isSeen = useSeen(card);
  const isAnswered = useRef(false);

  const answer = (option: ActiveGateOption | undefined, label: string) => {
    if (!option || isAnswered.current) return;
    isAnswered.current = true;
    answerGate(gate, option.id, text, label);
  };
  const submit = () => {
    const option = options[selected];
    const typed = option?.hasInput && text ? ` — "${text}"` : '';
    answer(option, `✓ ${option?.label}${typed}`);
  };
  const secondsLeft = useCountdown(gate, () => {
    const option = optionOnTimeout(gate);
    answer(option, t('gates.answeredOnTimeout', { option: option?.label ?? '' }));
  });
  const isDanger = options[selected]?.variant === 'danger';
  const handleKeyDown = (event: KeyboardEvent<HTMLFormElement>) => {
    if (isComposing(event.nativeEvent)) return;
    chooseByNumber(event);
    if (event.key !== 'Escape') return;
    // Escape only dismisses gates that have a cancel option.
    const cancel = options.find(({ id }) => id === 'cancel');
    answer(cancel, `✓ ${cancel?.label}`);
  };

  return (
    <form
      ref={card}
      tabIndex={-1}
      data-decision=""
      aria-labelledby={`${ids}title`}
      className="group/decision relative max-h-[60vh] overflow-y-auto rounded-2xl border border-line bg-card p-4 shadow-card outline-none focus-visible:border-accent focus-visible:inset-ring focus-visible:inset-ring-accent"
      onFocus={focusSelectedOption}
      onKeyDown={handleKeyDown}
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <div className="flex items-baseline justify-between gap-3">
        <p id={`${ids}title`} className="font-semibold">
          {title}
        </p>
        {typeof toolName === 'string' && (
          <span className="shrink-0 text-xs text-muted">{t('gates.tool', { name: toolName })}</span>
        )}
      </div>
      {/* Above a long detail, which can push the answers out of sight. */}
      <p data-question-hint className="text-xs text-muted group-focus-within/decision:invisible">
        {t('shell.enterQuestion')}
      </p>
      {detail.length > 0 && (
        <pre
          id={`${ids}detail`}
          // All of it stands above the answers, so that nobody allows a command whose end is out of sight.
          // biome-ignore lint/a11y/noNoninteractiveTabindex: long details scroll by keyboard too
          tabIndex={0}
          className="mt-2 rounded-lg bg-primary/5 px-3 py-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap text-muted"
        >
          {detail.join('\n')}
        </pre>
      )}
      {/* A screen reader reads the detail as the user enters the options. */}
      <fieldset
        aria-describedby={detail.length > 0 ? `${ids}detail` : undefined}
        className="mt-3 flex flex-col gap-1"
      >
        <legend className="sr-only">{title}</legend>
        {options.map((option, position) => (
          <div key={option.id}>
            <Option
              option={option}
              number={position + 1}
              name={ids}
              isSelected={position === selected}
              onSelect={() => select(position)}
            />
            {option.hasInput && position === selected && (
              <Input
                {...pasteListeners}
                size="sm"
                autoFocus
                value={text}
                aria-label={option.label}
                placeholder={option.inputPlaceholder ?? t('gates.inputPlaceholder')}
                onChange={(event) => setText(event.target.value)}
                onKeyDown={(event) => {
                  if (event.key === 'Enter' && isComposing(event.nativeEvent)) {
                    event.preventDefault();
                  }
                }}
                className="mt-1 ml-11 w-[calc(100%-2.75rem)]"
              />
            )}
          </div>
        ))}
      </fieldset>
      <div className="mt-3 flex items-center gap-2">
        <span className="flex-1 text-xs text-muted tabular-nums">
          {secondsLeft > 0 && `${secondsLeft}s`}
        </span>
        <Button type="submit" tone={isDanger ? 'danger' : 'primary'} disabled={!isSeen}>
          {t('gates.submit')} <span aria-hidden="true">⏎</span>
        </Button>
      </div>
    </form>
  );
}

function Option(props: {
  option: ActiveGateOption;
  number: number;
  name: string;
  isSelected: boolean;
  onSelect(): void;
}) {
  const { option, number, name, isSelected, onSelect } = props;
  const isDanger = option.variant === 'danger';
  const badge = isDanger ? 'bg-danger-fill text-on-color' : 'bg-accent text-on-accent';
  return (
    <label
      className={`relative flex cursor-pointer items-center gap-3 rounded-lg px-2.5 py-1.5 hover:bg-hover has-focus-visible:ring-2 has-focus-visible:ring-accent ${
        isSelected ? 'bg-hover font-semibold' : ''
      } ${isDanger ? 'text-danger-text' : ''}`}
      // It would focus the card, which then scrolls to its selected option, away from under the mouse.
      onMouseDown={(event) => event.preventDefault()}
    >
      <input
        type="radio"
        name={name}
        checked={isSelected}
        onChange={onSelect}
        className="sr-only"
      />
      <span
        aria-hidden="true"
        className={`flex size-6 shrink-0 items-center justify-center rounded-full text-xs ${
          isSelected ? badge : 'bg-primary/8 text-muted'
        }`}
      >
        {number}
      </span>
      <span className="flex-1">{option.label}</span>
      {isSelected && (
        <span aria-hidden="true" className="text-xs font-normal text-muted">
          ↑ ↓
        </span>
      )}
    </label>
  );
}

/** After a click on the card's text, the arrow keys choose and Enter submits. */
function focusSelectedOption({ target, currentTarget }: FocusEvent<HTMLFormElement>): void {
  if (target !== currentTarget) return;
  currentTarget.querySelector<HTMLInputElement>('input:checked')?.focus();
}

/** The options show their numbers: who types 2 and presses Enter must not send the first. */
function chooseByNumber({ key, target, currentTarget }: KeyboardEvent<HTMLFormElement>): void {
  if (target instanceof HTMLInputElement && target.type !== 'radio') return;
  if (!/^[1-9]$/.test(key)) return;
  const option = currentTarget.querySelectorAll<HTMLInputElement>('input[type=radio]')[+key - 1];
  option?.focus();
  option?.click();
}

/** Seconds until the gate answers itself, 0 without a countdown. */
function useCountdown({ countdown = 0 }: ActiveGateData, onEnd: () => void): number {
  const [secondsLeft, setSecondsLeft] = useState(countdown);
  const end = useRef(onEnd);
  end.current = onEnd;
  useEffect(() => {
    if (countdown <= 0) return;
    const deadline = Date.now() + countdown * 1000;
    const timer = setInterval(() => {
      const left = Math.max(0, Math.ceil((deadline - Date.now()) / 1000));
      setSecondsLeft(left);
      if (left > 0) return;
      clearInterval(timer);
      end.current();
    }, 1000);
    return () => clearInterval(timer);
  }, [countdown]);
  return secondsLeft;
}
