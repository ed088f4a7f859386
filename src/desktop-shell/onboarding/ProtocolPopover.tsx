// One line that names the protocol in use, with a list of the others behind "Change".
import { type ReactNode, useId } from 'react';
import { useT } from '../../store/ui/ui-store.ts';
import { Icon } from '../Icon.tsx';

interface ProtocolOption {
  id: string;
  name: string;
  isShown: boolean;
  /** After the name. */
  details?: ReactNode;
  url?: string | undefined;
  onChoose(): void;
}

export function ProtocolPopover(props: {
  title: string;
  shown: string;
  isGuess?: boolean;
  options: readonly ProtocolOption[];
}) {
  const { title, shown, isGuess, options } = props;
  const t = useT();
  const id = useId();
  return (
    <div className="flex flex-wrap items-center gap-x-2 text-xs text-muted">
      <span>{title}</span>
      <span className="font-mono text-accent-text">{shown}</span>
      {isGuess && <span className="text-warn-text">{t.protocolGuessed}</span>}
      <button type="button" popoverTarget={id} className="link-button">
        {t.change}
      </button>
      <div id={id} popover="auto" className="anchored-popover min-w-70 text-sm">
        {options.map(({ id: key, name, isShown, details, url, onChoose }) => (
          <button
            key={key}
            type="button"
            aria-pressed={isShown}
            popoverTarget={id}
            popoverTargetAction="hide"
            onClick={onChoose}
            className={`flex w-full cursor-pointer flex-col rounded-lg px-3 py-2 text-left hover:bg-(--kivo-interactive-hover) ${isShown ? 'bg-accent/12' : ''}`}
          >
            <span className="flex w-full items-center gap-2">
              <span className="font-mono">{name}</span>
              {isShown && <Icon name="check" className="size-3.5 text-accent-text" />}
              {details}
            </span>
            {url && <span className="text-xs wrap-anywhere text-muted">{url}</span>}
          </button>
        ))}
      </div>
    </div>
  );
}
