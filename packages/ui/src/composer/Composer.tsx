// The message field that every chat uses, with the controls around it.
import { Paperclip, X } from 'lucide-react';
import {
  type ClipboardEvent,
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { cx } from '../class-names.ts';
import { IconButton, type IconButtonProps } from '../controls/Button.tsx';
import { Textarea, type TextareaProps } from '../controls/Input.tsx';
import { Composition, isComposing } from '../input-method.ts';
import { forgetEdits } from '../undo.ts';
import { pasteListeners } from './pasted-texts.ts';

const focusFieldIn = (composer: Element | null) => composer?.querySelector('textarea')?.focus();

/** The frame around it all. It looks like one field, so a click on its empty area focuses the text. */
export function Composer({ className, ...rest }: ComponentProps<'div'>) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the text itself
    <div
      {...rest}
      className={cx('ui-composer', className)}
      onMouseDown={(event) => {
        const target = event.target as Element;
        // Events from popups and dialogs bubble here too, through their React portals.
        if (!event.currentTarget.contains(target) || target.closest('button, textarea, li')) return;
        event.preventDefault();
        focusFieldIn(event.currentTarget);
      }}
    />
  );
}

export interface MessageFieldProps extends Omit<TextareaProps, 'onChange' | 'onKeyDown'> {
  value: string;
  /** The accessible name, and the placeholder unless another is given. */
  label: string;
  onChange(text: string): void;
  /** The user has pressed Enter without Shift. */
  onSend(): void;
  /** Returns true for a key that belongs to a list of suggestions above the field. */
  takeKey?(event: KeyboardEvent): boolean;
  /** Returns false to have the text of the paste inserted instead. */
  onPasteFiles?(files: File[]): unknown;
}

export function MessageField(props: MessageFieldProps) {
  const { ref, label, onChange, onSend, takeKey, onPasteFiles, className, ...rest } = props;
  const [composition] = useState(() => new Composition());
  const field = useRef<HTMLTextAreaElement>(null);
  useImperativeHandle(ref, () => field.current as HTMLTextAreaElement, []);
  const typedText = useRef(rest.value);
  useLayoutEffect(() => {
    if (rest.value !== typedText.current && field.current) forgetEdits(field.current);
    typedText.current = rest.value;
  }, [rest.value]);
  useLayoutEffect(() => {
    const input = field.current;
    // A draft is continued at its end.
    input?.setSelectionRange(input.value.length, input.value.length);
  }, []);
  const handleKeyDown = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey;
    if (composition.ownsKey(event.nativeEvent)) {
      // A late Enter confirmed the composition and must not also insert a line break.
      if (isEnter && !isComposing(event.nativeEvent)) event.preventDefault();
      return;
    }
    const isTaken = takeKey?.(event);
    if (isTaken || isEnter) event.preventDefault();
    if (isEnter && !isTaken) onSend();
  };
  const handlePaste = (event: ClipboardEvent) => {
    const { files, types } = event.clipboardData;
    // Office programs put an image of the copied text on the clipboard too.
    const isText = types.includes('text/plain') && types.includes('text/html');
    if (files.length > 0 && !isText && onPasteFiles?.([...files]) !== false) event.preventDefault();
    else pasteListeners.onPaste(event);
  };
  return (
    <Textarea
      tone="plain"
      rows={1}
      aria-label={label}
      placeholder={label}
      {...rest}
      ref={field}
      className={cx('ui-message-field', className)}
      onChange={({ target }) => {
        typedText.current = target.value;
        onChange(target.value);
      }}
      onKeyDown={handleKeyDown}
      onCompositionStart={() => composition.start()}
      onCompositionEnd={() => composition.end()}
      {...pasteListeners}
      onPaste={handlePaste}
    />
  );
}

/** Leaves the keyboard to the text, for which the next key is meant. */
export function ComposerButton({ className, onClick, ...rest }: IconButtonProps) {
  return (
    <IconButton
      {...rest}
      className={cx('ui-composer-button', className)}
      onClick={(event) => {
        focusFieldIn(event.currentTarget.closest('.ui-composer'));
        onClick?.(event);
      }}
    />
  );
}

interface AttachButtonProps extends Omit<IconButtonProps, 'icon' | 'onClick'> {
  inputId?: string;
  onFiles(files: File[]): void;
}

export function AttachButton({ inputId, onFiles, ...rest }: AttachButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <ComposerButton {...rest} icon={Paperclip} onClick={() => input.current?.click()} />
      <input
        ref={input}
        id={inputId}
        type="file"
        multiple
        hidden
        disabled={rest.disabled}
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          // Reset, so that choosing the same file again fires a change event.
          target.value = '';
        }}
      />
    </>
  );
}

export interface Chip {
  id: string;
  name: string;
  detail?: string | undefined;
  /** Stands before the name. */
  icon?: ReactNode;
  onRemove(): void;
}

interface ChipsProps extends ComponentProps<'ul'> {
  chips: readonly Chip[];
  removeLabel(chip: { name: string }): string;
}

/** What goes along with the message. */
export function Chips({ chips, removeLabel, ...rest }: ChipsProps) {
  if (chips.length === 0) return null;
  return (
    <ul
      {...rest}
      className="flex max-h-[min(9rem,20vh)] flex-wrap gap-1.5 overflow-y-auto px-3 pt-3"
    >
      {chips.map(({ id, name, detail, icon, onRemove }) => (
        <li
          key={id}
          title={name}
          className="flex max-w-52 items-center gap-2 rounded-lg border border-line bg-panel py-1 pr-1 pl-2 text-[13px]"
        >
          {icon}
          <span className="min-w-0 flex-1 truncate">{name}</span>
          {detail && <span className="shrink-0 text-xs text-muted">{detail}</span>}
          <ComposerButton icon={X} size="sm" label={removeLabel({ name })} onClick={onRemove} />
        </li>
      ))}
    </ul>
  );
}
