import { Button, cx, Spinner } from '@kivostrell/ui';
import {
  type DragEvent,
  type KeyboardEvent,
  lazy,
  memo,
  Suspense,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useActiveRuns } from '../../store/authoring/active-run.ts';
import { useBuildProgress } from '../../store/build-progress.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { AppIcon, iconOf } from '../app-icon/AppIcon.tsx';
import { NameInput } from '../list-rows/NameInput.tsx';
import { RowMenuButton, useRowMenu } from '../list-rows/RowMenuButton.tsx';
import { focusAppRow, moveApp, openClickedApp } from './app-actions.ts';
import type { ListedApp } from './app-sections.ts';
import { hasOfficialId } from './built-in-apps.ts';
import { askToDeleteApp } from './DeleteAppDialog.tsx';
import { RowBadge } from './RowBadge.tsx';
import { endDrag, useSidebar } from './sidebar-store.ts';

const AppMenu = lazy(async () => ({ default: (await import('./AppMenu.tsx')).AppMenu }));

const corruptionTexts = {
  'page-missing': 'sidebar.pageMissing',
  'manifest-unreadable': 'sidebar.manifestUnreadable',
} as const;

export interface AppRowProps extends ListedApp {
  /** The neighbours with which it can trade places. */
  previousId: string | undefined;
  nextId: string | undefined;
  canDrag: boolean;
  isTabStop: boolean;
}

/** Enter opens the app, F2 renames it, Delete deletes it and Alt with an arrow key moves it. */
export const AppRow = memo(function AppRow(props: AppRowProps) {
  const { app, appId, name, previousId, nextId, canDrag, isTabStop } = props;
  const t = useT();
  const menu = useRowMenu();
  const [isRenaming, setRenaming] = useState(false);
  const isSelected = useUIStore((state) => state.selectedAppId === appId);
  const dragRole = useSidebar(({ dragFromId, dragOverId }) => {
    if (dragFromId === appId) return 'source';
    return dragOverId === appId ? 'target' : undefined;
  });
  const canRename = app.status !== 'corrupted' && !hasOfficialId(appId);
  const row = useRef<HTMLLIElement>(null);
  // An app that was just imported may stand below the others.
  useEffect(() => {
    if (isSelected) row.current?.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);

  if (isRenaming) {
    const finish = (renamed: string) => {
      setRenaming(false);
      useAppStore.getState().renameApp(appId, renamed, useUIStore.getState().locale);
      focusAppRow(appId);
    };
    return (
      <li className="flex min-h-9.5 items-center">
        <NameInput label={t('sidebar.appName')} name={name} onDone={finish} />
      </li>
    );
  }

  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'F2') setRenaming(canRename);
    else if (event.key === 'Delete') askToDeleteApp(appId, nextId ?? previousId);
    else if (event.altKey && event.key === 'ArrowUp' && previousId) moveApp(appId, previousId);
    else if (event.altKey && event.key === 'ArrowDown' && nextId) moveApp(appId, nextId);
    else return;
    event.preventDefault();
  };
  return (
    <li
      ref={row}
      className={cx(
        'group relative rounded-lg bg-sidebar',
        dragRole === 'source' && 'opacity-40',
        dragRole === 'target' && 'outline-1 -outline-offset-1 outline-accent',
      )}
      onContextMenu={menu.onContextMenu}
      {...(canDrag && dragHandlers(appId))}
    >
      <Button
        tone="row"
        data-app={appId}
        title={app.corruption ? `${name}\n${t(corruptionTexts[app.corruption])}` : name}
        aria-current={isSelected ? 'page' : undefined}
        tabIndex={isTabStop ? 0 : -1}
        className="min-h-9.5 gap-2.5 pl-2 text-primary group-focus-within:pr-8 group-hover:pr-8 group-has-aria-expanded:pr-8"
        onFocus={() => useSidebar.setState({ focusedId: appId })}
        onKeyDown={handleKey}
        onClick={(event) => openClickedApp(appId, event)}
      >
        <AppIcon
          {...iconOf(app)}
          size={24}
          className={cx(app.status !== 'active' && 'grayscale')}
        />
        <span className="min-w-0 flex-1 truncate">{name}</span>
        <AppMark appId={appId} status={app.status} />
      </Button>
      <RowMenuButton menu={menu} label={t('sidebar.appActions', { name })} isTabStop={isTabStop} />
      {menu.openedBy && (
        <Suspense>
          <AppMenu
            {...props}
            menu={menu}
            onRename={canRename ? () => setRenaming(true) : undefined}
          />
        </Suspense>
      )}
    </li>
  );
});

/** The one thing that is most worth knowing about the app. */
function AppMark({ appId, status }: { appId: string; status: ListedApp['app']['status'] }) {
  const t = useT();
  const isNew = useAppStore((state) => state.newBadges.has(appId));
  const isUpdated = useAppStore((state) => state.updateBadges.has(appId));
  const isRunning = useSidebar((state) => state.runningIds.has(appId));
  const isEdited = useActiveRuns(({ appIds }) => appIds.includes(appId));
  const isBuilding = useBuildProgress(
    ({ sessions: { kivoagent: build } }) =>
      build?.appId === appId && !['idle', 'done', 'error'].includes(build.phase),
  );
  if (status === 'corrupted')
    return <RowBadge tone="danger">{t('sidebar.corruptedBadge')}</RowBadge>;
  if (isBuilding || isEdited)
    return <Spinner label={t('sidebar.building')} className="size-3.5 text-muted" />;
  if (status === 'draft') return <RowBadge tone="neutral">{t('sidebar.draftBadge')}</RowBadge>;
  if (isNew) return <RowBadge tone="accent">{t('sidebar.newBadge')}</RowBadge>;
  if (isUpdated) return <RowBadge tone="accent">{t('sidebar.updateBadge')}</RowBadge>;
  if (!isRunning) return null;
  const label = t('sidebar.running');
  return <span role="img" aria-label={label} className="size-1.5 shrink-0 rounded-full bg-done" />;
}

/** A drop on a row reorders, then bubbles up to its section, which takes the app into its group. */
function dragHandlers(appId: string) {
  return {
    draggable: true,
    onDragStart(event: DragEvent) {
      event.dataTransfer.effectAllowed = 'move';
      event.dataTransfer.setData('application/x-kivostrell-app', appId);
      useSidebar.setState({ dragFromId: appId });
    },
    onDragOver(event: DragEvent) {
      const { dragFromId, dragOverId } = useSidebar.getState();
      if (!dragFromId) return;
      event.preventDefault();
      if (dragOverId !== appId) useSidebar.setState({ dragOverId: appId });
    },
    onDragLeave: () => useSidebar.setState({ dragOverId: null }),
    onDrop() {
      const { dragFromId } = useSidebar.getState();
      if (dragFromId) useAppStore.getState().reorderApp(dragFromId, appId);
    },
    onDragEnd: endDrag,
  };
}
