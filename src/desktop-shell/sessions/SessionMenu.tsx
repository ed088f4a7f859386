import { MenuItem } from '@kivostrell/ui';
import { Archive, Pencil, Trash2 } from 'lucide-react';
import { useT } from '../../store/translate.ts';
import { RowMenu } from '../list-rows/RowMenu.tsx';
import type { RowMenuState } from '../list-rows/RowMenuButton.tsx';

interface SessionMenuProps {
  menu: RowMenuState;
  onRename(): void;
  /** Absent for a conversation that is already archived. */
  onArchive: (() => void) | undefined;
  onDelete(): void;
}

export function SessionMenu({ menu, onRename, onArchive, onDelete }: SessionMenuProps) {
  const t = useT();
  return (
    <RowMenu menu={menu}>
      <MenuItem icon={Pencil} onClick={onRename}>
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
    </RowMenu>
  );
}
