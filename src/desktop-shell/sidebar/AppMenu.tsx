import { MenuItem, MenuSeparator, Submenu } from '@kivostrell/ui';
import {
  AppWindow,
  ArrowDown,
  ArrowUp,
  Download,
  FolderInput,
  Pencil,
  Power,
  TextCursorInput,
  Trash2,
} from 'lucide-react';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { focusChat } from '../authoring/focus-chat.ts';
import { RowMenu } from '../list-rows/RowMenu.tsx';
import type { RowMenuState } from '../list-rows/RowMenuButton.tsx';
import { exportFromMenu } from '../share/export-package.ts';
import type { AppRowProps } from './AppRow.tsx';
import { closeApp, editApp, moveApp, moveAppToGroup, openAppInWindow } from './app-actions.ts';
import { askToDeleteApp } from './DeleteAppDialog.tsx';
import { useSidebar } from './sidebar-store.ts';

interface AppMenuProps extends AppRowProps {
  menu: RowMenuState;
  /** Absent for an app that cannot be renamed. */
  onRename: (() => void) | undefined;
}

export function AppMenu({ app, appId, rank, previousId, nextId, menu, onRename }: AppMenuProps) {
  const t = useT();
  const isRunning = useSidebar((state) => state.runningIds.has(appId));
  const isActive = app.status === 'active';
  return (
    <RowMenu menu={menu}>
      {isActive && (
        <>
          {/* Its view reloads in the other window, and again on the way back. */}
          <MenuItem
            icon={AppWindow}
            hint={isRunning && t('sidebar.restartsApp')}
            onClick={() => openAppInWindow(appId)}
          >
            {t('sidebar.openInWindow')}
          </MenuItem>
          <MenuItem
            icon={Pencil}
            onClick={() => {
              editApp(appId);
              focusChat(appId);
            }}
          >
            {t('sidebar.edit')}
          </MenuItem>
        </>
      )}
      {onRename && (
        <MenuItem icon={TextCursorInput} hint="F2" onClick={onRename}>
          {t('sidebar.rename')}
        </MenuItem>
      )}
      {previousId && (
        <MenuItem icon={ArrowUp} hint="Alt+↑" onClick={() => moveApp(appId, previousId)}>
          {t('sidebar.moveUp')}
        </MenuItem>
      )}
      {nextId && (
        <MenuItem icon={ArrowDown} hint="Alt+↓" onClick={() => moveApp(appId, nextId)}>
          {t('sidebar.moveDown')}
        </MenuItem>
      )}
      {rank === undefined && <GroupSubmenu appId={appId} />}
      {isActive && (
        <MenuItem icon={Download} onClick={() => void exportFromMenu(app)}>
          {t('sidebar.exportApp')}
        </MenuItem>
      )}
      {isActive && <MenuSeparator />}
      {isRunning && (
        <MenuItem icon={Power} onClick={() => void closeApp(appId)}>
          {t('sidebar.closeApp')}
        </MenuItem>
      )}
      <MenuItem
        icon={Trash2}
        tone="danger"
        onClick={() => askToDeleteApp(appId, nextId ?? previousId)}
      >
        {t('sidebar.delete')}
      </MenuItem>
    </RowMenu>
  );
}

function GroupSubmenu({ appId }: { appId: string }) {
  const t = useT();
  const groups = useAppStore((state) => state.customGroups);
  const currentId = useAppStore((state) => state.appGroupMap[appId] ?? null);
  if (groups.length === 0) return null;
  return (
    <Submenu icon={FolderInput} label={t('sidebar.moveToGroup')}>
      {[...groups, { id: null, name: t('sidebar.myApps') }].map(({ id, name }) => (
        <MenuItem key={id} isSelected={id === currentId} onClick={() => moveAppToGroup(appId, id)}>
          <span className="block max-w-56 truncate">{name}</span>
        </MenuItem>
      ))}
    </Submenu>
  );
}
