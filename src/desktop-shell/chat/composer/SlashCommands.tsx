import { Button, trackPopup } from '@kivostrell/ui';
import { useT } from '../../../store/translate.ts';
import type { SlashCommandSpec } from './slash-commands.ts';

export const commandOptionId = (name: string) => `slash-command-${name}`;

/** The autocomplete list for slash commands. Focus stays in the input below it. */
export function SlashCommands(props: {
  id: string;
  commands: readonly SlashCommandSpec[];
  selectedIndex: number;
  onSelect(command: SlashCommandSpec): void;
}) {
  const { id, commands, selectedIndex, onSelect } = props;
  const t = useT();
  if (commands.length === 0) return null;
  return (
    <div
      ref={trackPopup}
      id={id}
      role="listbox"
      aria-label="Slash commands"
      data-slash-autocomplete=""
      className="absolute inset-x-0 bottom-[calc(100%+6px)] z-floating max-h-60 overflow-y-auto rounded-[10px] border border-line bg-raised p-1 shadow-raised"
    >
      {commands.map((command, index) => (
        <Button
          key={command.name}
          id={commandOptionId(command.name)}
          tone="plain"
          role="option"
          tabIndex={-1}
          aria-selected={index === selectedIndex}
          data-slash-autocomplete-option={command.name}
          className="flex w-full items-baseline gap-2.5 rounded-md px-2.5 py-1.5 text-left aria-selected:bg-pressed"
          // Select on mouse down, before the input loses focus.
          onMouseDown={(event) => {
            event.preventDefault();
            onSelect(command);
          }}
        >
          <b className="font-mono text-[12.5px]">{command.pattern}</b>
          <span className="text-[11.5px] text-muted">{t(command.description)}</span>
        </Button>
      ))}
    </div>
  );
}
