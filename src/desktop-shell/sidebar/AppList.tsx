import { IconButton } from '@kivostrell/ui';
import { FolderPlus } from 'lucide-react';
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { moveFocusAmong } from '../list-rows/move-focus.ts';
import { NameInput } from '../list-rows/NameInput.tsx';
import { AppRow } from './AppRow.tsx';
import { AppSection } from './AppSection.tsx';
import { type ListedApp, splitIntoSections } from './app-sections.ts';
import { GroupSection } from './GroupSection.tsx';
import { PendingAppRow } from './PendingAppRow.tsx';
import { useSidebar } from './sidebar-store.ts';

/** A screenful per section is painted first; the rest follows in the background. */
const FIRST_PAINT_ROWS = 24;
const moveFocus = moveFocusAmong('[data-app], [data-section]');

export function AppList() {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const search = useSidebar((state) => state.search);
  const focusedId = useSidebar((state) => state.focusedId);
  const pendingApps = useAppStore((state) => state.pendingApps);
  const lists = useAppStore(
    useShallow(({ apps, appOrder, customGroups, appGroupMap }) => ({
      apps,
      appOrder,
      customGroups,
      appGroupMap,
    })),
  );
  const { builtIn, groups, myApps } = useMemo(
    () => splitIntoSections(lists, search, locale),
    [lists, search, locale],
  );
  const rowLimit = useDeferredValue(Number.POSITIVE_INFINITY, FIRST_PAINT_ROWS);
  const [isAddingGroup, setAddingGroup] = useState(false);
  const addGroupButton = useRef<HTMLButtonElement>(null);
  const isSearching = search.trim() !== '';
  useEffect(markFirstPaint, []);

  const rows = (apps: ListedApp[]) => {
    const tabStop = apps.find(({ appId }) => appId === focusedId) ?? apps[0];
    return (
      <ul>
        {apps.slice(0, rowLimit).map((listed, index) => {
          // Built-in apps have fixed places, and search results skip apps.
          const neighbourId = (other?: ListedApp) =>
            !isSearching && other?.rank === listed.rank ? other?.appId : undefined;
          return (
            <AppRow
              key={listed.appId}
              {...listed}
              previousId={neighbourId(apps[index - 1])}
              nextId={neighbourId(apps[index + 1])}
              canDrag={!isSearching}
              isTabStop={listed === tabStop}
            />
          );
        })}
      </ul>
    );
  };
  const dropInto = (groupId: string | null) => (appId: string) => {
    if (builtIn.some((listed) => listed.appId === appId)) return;
    useAppStore.getState().assignAppToGroup(appId, groupId);
  };
  const addGroup = (name: string) => {
    setAddingGroup(false);
    if (name) useAppStore.getState().createAppGroup(name);
    setTimeout(() => addGroupButton.current?.focus());
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the rows inside
    <div className="-mx-1 min-h-0 flex-1 overflow-y-auto px-1" onKeyDown={moveFocus}>
      {pendingApps.length > 0 && (
        <ul className="mb-1">
          {pendingApps.map((app) => (
            <PendingAppRow key={app.app_id} app={app} />
          ))}
        </ul>
      )}
      {builtIn.length > 0 && (
        <AppSection title={t('sidebar.builtInApps')}>{rows(builtIn)}</AppSection>
      )}
      {groups.map((group) => (
        <GroupSection
          key={group.id}
          group={group}
          isEmpty={group.apps.length === 0}
          onDropApp={dropInto(group.id)}
        >
          {rows(group.apps)}
        </GroupSection>
      ))}
      {isAddingGroup && <NameInput label={t('sidebar.groupName')} onDone={addGroup} />}
      {(!isSearching || myApps.length > 0) && (
        <AppSection
          title={t('sidebar.myApps')}
          headerRight={
            <IconButton
              ref={addGroupButton}
              icon={FolderPlus}
              size="sm"
              label={t('sidebar.newGroup')}
              className="absolute top-0.5 right-1"
              onClick={() => setAddingGroup(true)}
            />
          }
          onDropApp={dropInto(null)}
        >
          {myApps.length > 0 ? (
            rows(myApps)
          ) : (
            <p className="pr-2 pb-1.5 pl-6 text-xs text-muted">{t('sidebar.noApps')}</p>
          )}
        </AppSection>
      )}
      {isSearching && builtIn.length + groups.length + myApps.length === 0 && (
        <p role="status" className="px-2.5 py-1.5 text-xs text-muted">
          {t('sidebar.noAppFound')}
        </p>
      )}
    </div>
  );
}

/** For start-up profiles and benchmarks. A task queued from a frame callback runs after its paint. */
function markFirstPaint(): void {
  requestAnimationFrame(() => setTimeout(() => performance.mark('app-list-painted')));
}
