import { Input } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { useRef, useState } from 'react';

interface NameInputProps {
  label: string;
  name?: string;
  /** Gets the new name, or an empty string when nothing is to change. */
  onDone(name: string): void;
}

/** Edits a name in place. Enter or leaving the field commits, Escape cancels. */
export function NameInput({ label, name = '', onDone }: NameInputProps) {
  const [text, setText] = useState(name);
  const isDone = useRef(false);
  const finish = (result: string) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(result === name ? '' : result);
  };
  return (
    <Input
      size="sm"
      autoFocus
      value={text}
      aria-label={label}
      placeholder={label}
      className="my-0.5"
      onFocus={(event) => event.target.select()}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => finish(text.trim())}
      onKeyDown={(event) => {
        if (isComposing(event.nativeEvent)) return;
        if (event.key === 'Enter') {
          // The key would go on to press the row, which gets the focus.
          event.preventDefault();
          finish(text.trim());
        }
        if (event.key === 'Escape') finish('');
      }}
    />
  );
}
