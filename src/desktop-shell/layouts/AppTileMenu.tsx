import { Button, Dialog, Input, trackPopup } from '@kivostrell/ui';
import { isComposing } from '@kivostrell/ui/input-method';
import { useEffect, useRef, useState } from 'react';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useRowMenu } from '../list-rows/RowMenuButton.tsx';
import { AppMenu } from '../sidebar/AppMenu.tsx';
import { focusAppRow } from '../sidebar/app-actions.ts';
import { type ListedApp, splitIntoSections } from '../sidebar/app-sections.ts';
import { hasOfficialId } from '../sidebar/built-in-apps.ts';
import { DeleteAppDialog } from '../sidebar/DeleteAppDialog.tsx';
import { FailedDeletions } from '../sidebar/FailedDeletions.tsx';
import { watchRunningApps } from '../sidebar/sidebar-store.ts';

/** The default layout's app menu, for layouts whose apps are plain buttons with `data-app`. */
export function AppTileMenu() {
  const menu = useRowMenu();
  const [appId, setAppId] = useState<string>();
  const [isRenaming, setRenaming] = useState(false);
  const listed = useListedApp(appId);
  const { anchor, setOpenedBy } = menu;
  useEffect(watchRunningApps, []);
  useEffect(() => {
    const findTile = ({ target }: Event) =>
      (target as Element).closest<HTMLButtonElement>('button[data-app]');
    const openMenu = (event: MouseEvent) => {
      const tile = findTile(event);
      if (!tile) return;
      event.preventDefault();
      anchor.current = tile;
      setAppId(tile.dataset.app);
      setOpenedBy(event.button === 2 ? 'mouse' : 'keyboard');
    };
    const renameByKey = (event: KeyboardEvent) => {
      const tile = event.key === 'F2' && findTile(event);
      if (!tile) return;
      setAppId(tile.dataset.app);
      setRenaming(true);
    };
    addEventListener('contextmenu', openMenu);
    addEventListener('keydown', renameByKey);
    return () => {
      removeEventListener('contextmenu', openMenu);
      removeEventListener('keydown', renameByKey);
    };
  }, [anchor, setOpenedBy]);
  const canRename = listed && listed.app.status !== 'corrupted' && !hasOfficialId(listed.appId);
  const rename = () => {
    // The closing menu would otherwise take the focus from the name.
    anchor.current = null;
    // The click on the menu's item would otherwise close the dialog, as one beside it.
    setTimeout(() => setRenaming(true));
  };
  return (
    <>
      {listed && menu.openedBy && (
        <AppMenu
          {...listed}
          menu={menu}
          // These layouts show neither the user's order nor the groups.
          previousId={undefined}
          nextId={undefined}
          canDrag={false}
          isTabStop
          onRename={canRename ? rename : undefined}
        />
      )}
      {canRename && isRenaming && <RenameDialog {...listed} onClose={() => setRenaming(false)} />}
      <DeleteAppDialog />
      <DeletionNotices />
    </>
  );
}

/** These layouts' sidebars have no room for them. */
function DeletionNotices() {
  const hasFailures = useAppStore((state) => state.failedDeletions.length > 0);
  if (!hasFailures) return null;
  return (
    <div
      ref={trackPopup}
      className="fixed top-14 right-4 z-toast w-80 space-y-2 rounded-lg border border-line-strong bg-raised text-primary"
    >
      <FailedDeletions />
    </div>
  );
}

function useListedApp(appId: string | undefined): ListedApp | undefined {
  const apps = useAppStore((state) => state.apps);
  const locale = useUIStore((state) => state.locale);
  if (!appId) return undefined;
  const lists = { apps, appOrder: [], customGroups: [], appGroupMap: {} };
  const { builtIn, myApps } = splitIntoSections(lists, '', locale);
  return [...builtIn, ...myApps].find((app) => app.appId === appId);
}

function RenameDialog({ appId, name, onClose }: ListedApp & { onClose(): void }) {
  const t = useT();
  const [text, setText] = useState(name);
  const input = useRef<HTMLInputElement>(null);
  const close = () => {
    onClose();
    focusAppRow(appId);
  };
  const save = () => {
    // Empty names are ignored.
    if (text !== name) useAppStore.getState().renameApp(appId, text, useUIStore.getState().locale);
    close();
  };
  return (
    <Dialog
      open
      size="sm"
      title={t('sidebar.rename')}
      initialFocus={input}
      onClose={close}
      actions={
        <>
          <Button onClick={close}>{t('sidebar.cancel')}</Button>
          <Button tone="primary" onClick={save}>
            {t('sidebar.rename')}
          </Button>
        </>
      }
    >
      <Input
        ref={input}
        value={text}
        aria-label={t('sidebar.appName')}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return;
          // The key would go on to press the tile, which gets the focus.
          event.preventDefault();
          save();
        }}
      />
    </Dialog>
  );
}
