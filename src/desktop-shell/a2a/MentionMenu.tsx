import { Button, trackPopup } from '@kivostrell/ui';
import type { A2AMentionOption } from './mention-resolver.ts';

export const mentionOptionId = (option: A2AMentionOption) => `mention-${option.id}`;

/** The suggestions for a mention, above an input that keeps the focus. See `useMentions`. */
export function MentionMenu(props: {
  id: string;
  label: string;
  suggestions: readonly A2AMentionOption[];
  selected: A2AMentionOption | undefined;
  pick(option: A2AMentionOption): void;
}) {
  const { id, label, suggestions, selected, pick } = props;
  if (suggestions.length === 0) return null;
  return (
    <div
      ref={trackPopup}
      id={id}
      role="listbox"
      aria-label={label}
      className="absolute inset-x-0 bottom-[calc(100%+6px)] z-floating rounded-[10px] border border-line bg-raised p-1 shadow-raised"
    >
      {suggestions.map((option) => (
        <Button
          key={option.id}
          id={mentionOptionId(option)}
          tone="plain"
          role="option"
          tabIndex={-1}
          aria-selected={option === selected}
          aria-disabled={option.disabled}
          className="flex w-full items-baseline gap-2.5 rounded-md px-2.5 py-1.5 text-left aria-disabled:cursor-default aria-disabled:opacity-50 aria-selected:bg-pressed"
          // Select on mouse down, before the input loses focus.
          onMouseDown={(event) => {
            event.preventDefault();
            if (!option.disabled) pick(option);
          }}
        >
          <b className="truncate text-[13px]">@{option.label}</b>
          <span className="shrink-0 text-[11.5px] text-muted">{option.description}</span>
        </Button>
      ))}
    </div>
  );
}
