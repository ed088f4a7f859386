import { Input, type InputProps } from '@kivostrell/ui';
import { type ReactNode, useId } from 'react';

interface FieldProps extends Omit<InputProps, 'onChange' | 'children'> {
  label: string;
  help?: string;
  onChange(value: string): void;
  /** Stands beside the input. */
  children?: ReactNode;
  /** A line under the input. */
  status?: ReactNode;
}

/** One row of a form: the label and its help on the left, the input on the right. */
export function Field({ label, help, onChange, children, status, ...input }: FieldProps) {
  const id = useId();
  return (
    <div className="grid items-start gap-x-5 gap-y-1.5 @xl:grid-cols-[13rem_1fr]">
      <div className="flex min-h-9.5 flex-col justify-center">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        <p id={`${id}-help`} className="text-xs text-muted">
          {help}
        </p>
      </div>
      <div className="min-w-0">
        <div className="flex items-center gap-2">
          <Input
            spellCheck={false}
            {...input}
            id={id}
            aria-describedby={`${id}-help`}
            onChange={(event) => onChange(event.target.value)}
          />
          {children}
        </div>
        {status}
      </div>
    </div>
  );
}

/** A form that Enter submits. */
export function Form({ onSubmit, children }: { onSubmit(): unknown; children: ReactNode }) {
  return (
    <form
      noValidate
      className="flex flex-col gap-4 p-5"
      onSubmit={(event) => {
        event.preventDefault();
        void onSubmit();
      }}
    >
      {children}
    </form>
  );
}

/** The last row of a form: its messages, then its buttons. */
export function FormFooter({ messages, children }: { messages: ReactNode; children: ReactNode }) {
  return (
    <div className="flex items-center gap-2">
      <div className="min-w-0 flex-1">{messages}</div>
      {children}
    </div>
  );
}
