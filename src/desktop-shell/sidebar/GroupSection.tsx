import { lazy, type ReactNode, Suspense, useState } from 'react';
import { useAppStore } from '../../store/apps/app-store.ts';
import type { AppGroup } from '../../store/apps/list-slice.ts';
import { useT } from '../../store/translate.ts';
import { NameInput } from '../list-rows/NameInput.tsx';
import { RowMenuButton, useRowMenu } from '../list-rows/RowMenuButton.tsx';
import { AppSection } from './AppSection.tsx';
import { focusAppRow } from './app-actions.ts';

const GroupMenu = lazy(async () => ({ default: (await import('./GroupMenu.tsx')).GroupMenu }));

interface GroupSectionProps {
  group: AppGroup;
  isEmpty: boolean;
  onDropApp(appId: string): void;
  children: ReactNode;
}

export function GroupSection({ group, isEmpty, onDropApp, children }: GroupSectionProps) {
  const t = useT();
  const menu = useRowMenu();
  const [isRenaming, setRenaming] = useState(false);
  const rename = (name: string) => {
    setRenaming(false);
    useAppStore.getState().renameAppGroup(group.id, name);
    setTimeout(() => menu.anchor.current?.focus());
  };
  const remove = () => {
    useAppStore.getState().deleteAppGroup(group.id);
    focusAppRow(undefined);
  };
  return (
    <AppSection
      title={group.name}
      titleInput={
        isRenaming && <NameInput label={t('sidebar.groupName')} name={group.name} onDone={rename} />
      }
      headerRight={
        <>
          <RowMenuButton menu={menu} label={t('sidebar.groupMenu')} />
          {menu.openedBy && (
            <Suspense>
              <GroupMenu menu={menu} onRename={() => setRenaming(true)} onDelete={remove} />
            </Suspense>
          )}
        </>
      }
      onDropApp={onDropApp}
    >
      {isEmpty ? (
        <p className="pb-1.5 pl-6 text-xs text-muted">{t('sidebar.dragAppsHere')}</p>
      ) : (
        children
      )}
    </AppSection>
  );
}
