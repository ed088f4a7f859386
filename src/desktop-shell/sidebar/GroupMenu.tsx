import { MenuItem, MenuSeparator } from '@kivostrell/ui';
import { Pencil, Trash2 } from 'lucide-react';
import { useT } from '../../store/translate.ts';
import { RowMenu } from '../list-rows/RowMenu.tsx';
import type { RowMenuState } from '../list-rows/RowMenuButton.tsx';

export function GroupMenu(props: { menu: RowMenuState; onRename(): void; onDelete(): void }) {
  const t = useT();
  return (
    <RowMenu menu={props.menu}>
      <MenuItem icon={Pencil} onClick={props.onRename}>
        {t('sidebar.rename')}
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} tone="danger" onClick={props.onDelete}>
        {t('sidebar.deleteGroup')}
      </MenuItem>
    </RowMenu>
  );
}
