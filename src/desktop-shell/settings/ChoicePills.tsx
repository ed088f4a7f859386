import { Button } from '@kivostrell/ui';

interface ChoicePillsProps<Value extends string> {
  label: string;
  choices: readonly { value: Value; label: string }[];
  value: Value;
  onChange(value: Value): void;
}

/** Two or three choices side by side. */
export function ChoicePills<Value extends string>(props: ChoicePillsProps<Value>) {
  return (
    <fieldset aria-label={props.label} className="flex gap-1.5">
      {props.choices.map(({ value, label }) => (
        <Button
          key={value}
          size="sm"
          aria-pressed={value === props.value}
          className="min-h-7.5 min-w-16 rounded-full px-3 text-muted aria-pressed:border-accent aria-pressed:bg-accent/10 aria-pressed:font-semibold aria-pressed:text-done-text"
          onClick={() => props.onChange(value)}
        >
          {label}
        </Button>
      ))}
    </fieldset>
  );
}
