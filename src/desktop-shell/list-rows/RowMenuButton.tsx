// A row mounts its menu only while it is open, because a list can have hundreds of rows.
import { IconButton } from '@kivostrell/ui';
import { Ellipsis } from 'lucide-react';
import { type MouseEvent, useRef, useState } from 'react';

export type RowMenuState = ReturnType<typeof useRowMenu>;

export function useRowMenu() {
  const anchor = useRef<HTMLButtonElement>(null);
  const [openedBy, setOpenedBy] = useState<'mouse' | 'keyboard' | null>(null);
  const onContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    setOpenedBy(event.button === 2 ? 'mouse' : 'keyboard');
  };
  return { anchor, openedBy, setOpenedBy, onContextMenu };
}

/** Shows while its row, a positioned `group`, is hovered or focused. */
export function RowMenuButton(props: { menu: RowMenuState; label: string; isTabStop?: boolean }) {
  const { menu, label, isTabStop = true } = props;
  return (
    <IconButton
      ref={menu.anchor}
      icon={Ellipsis}
      label={label}
      aria-haspopup="menu"
      aria-expanded={menu.openedBy !== null}
      tabIndex={isTabStop ? 0 : -1}
      className="absolute inset-y-0 right-0.5 my-auto opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 aria-expanded:opacity-100"
      onClick={({ detail }) => menu.setOpenedBy(detail > 0 ? 'mouse' : 'keyboard')}
    />
  );
}
