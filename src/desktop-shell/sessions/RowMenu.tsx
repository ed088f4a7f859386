import { Menu, MenuItem } from '@kivostrell/ui';
import { Archive, Pencil, Trash2 } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import { useT } from '../../store/translate.ts';

interface RowMenuProps {
  anchor: RefObject<HTMLButtonElement | null>;
  isOpenedByKeyboard: boolean;
  onRename(): void;
  /** Absent for a conversation that is already archived. */
  onArchive: (() => void) | undefined;
  onDelete(): void;
  onClose(): void;
}

/** A conversation's actions. Mounted only while open, because the list can have hundreds of rows. */
export function RowMenu(props: RowMenuProps) {
  const { anchor, isOpenedByKeyboard, onRename, onArchive, onDelete, onClose } = props;
  const t = useT();
  const firstItem = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!isOpenedByKeyboard) return;
    // Wait until the menu has focused its own popup.
    const timer = setTimeout(() => firstItem.current?.focus(), 50);
    return () => clearTimeout(timer);
  }, [isOpenedByKeyboard]);
  return (
    <Menu open anchor={anchor} finalFocus={anchor} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <MenuItem ref={firstItem} icon={Pencil} onClick={onRename}>
        {t('sessions.renameSession')}
      </MenuItem>
      {onArchive && (
        <MenuItem icon={Archive} onClick={onArchive}>
          {t('sessions.archiveSession')}
        </MenuItem>
      )}
      <MenuItem icon={Trash2} tone="danger" onClick={onDelete}>
        {t('sessions.deleteSession')}
      </MenuItem>
    </Menu>
  );
}
