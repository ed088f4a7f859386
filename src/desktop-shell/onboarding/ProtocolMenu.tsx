// One line that names the protocol in use, with a list of the others behind "Change".
import { Button, Menu, MenuItem } from '@kivostrell/ui';
import type { ReactNode } from 'react';
import { useT } from '../../store/translate.ts';

interface ProtocolOption {
  id: string;
  name: string;
  isSelected: boolean;
  /** Shown after the name. */
  details?: ReactNode;
  url?: string | undefined;
  onChoose(): void;
}

export function ProtocolMenu(props: {
  title: string;
  shown: string;
  isGuess?: boolean;
  options: readonly ProtocolOption[];
}) {
  const { title, shown, isGuess, options } = props;
  const t = useT();
  return (
    <div className="flex flex-wrap items-center gap-x-2 text-xs text-muted">
      <span>{title}</span>
      <span className="font-mono text-accent-text">{shown}</span>
      {isGuess && <span className="text-warn-text">{t('setup.protocolGuessed')}</span>}
      <Menu
        trigger={<Button tone="link">{t('setup.change')}</Button>}
        className="max-w-md min-w-70"
      >
        {options.map(({ id, name, isSelected, details, url, onChoose }) => (
          <MenuItem key={id} isSelected={isSelected} onClick={onChoose}>
            <span className="flex items-center gap-2">
              <span className="font-mono">{name}</span>
              {details}
            </span>
            {url && <span className="block text-xs wrap-anywhere text-muted">{url}</span>}
          </MenuItem>
        ))}
      </Menu>
    </div>
  );
}
