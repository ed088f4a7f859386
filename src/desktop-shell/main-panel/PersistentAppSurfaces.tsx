import { useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { appViewAPI } from '../../hooks/app-view-api.ts';
import { appIdOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer } from '../chat/composer/focus.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { showChat } from '../sessions/change-session.ts';
import { AppHtmlView } from './AppHtmlView.tsx';
import { useMountedApps } from './mounted-apps.ts';

/** Every app that was opened stays mounted until it is closed, so that returning costs no reload. */
export function PersistentAppSurfaces({ visibleAppId }: { visibleAppId: string | null }) {
  const [mountedAppIds, setMountedAppIds] = useState<readonly string[]>([]);
  if (visibleAppId && !mountedAppIds.includes(visibleAppId)) {
    setMountedAppIds([...mountedAppIds, visibleAppId]);
  }
  useEffect(() => useMountedApps.setState({ mountedAppIds }), [mountedAppIds]);
  const apps = useAppStore(
    useShallow((state) =>
      mountedAppIds.flatMap((appId) => state.getApp(appId) ?? []).filter((app) => app.package.html),
    ),
  );

  const closeToMainChat = async (appId: string) => {
    try {
      await appViewAPI.closeFullscreenWindow(appId).catch(() => {});
      await appViewAPI.destroy(appId);
    } finally {
      const { selectedKivoId, editingAppId, setEditingAppId } = useUIStore.getState();
      if (editingAppId === appId) setEditingAppId(null);
      if (selectedKivoId === appId) showChat();
      setMountedAppIds((ids) => ids.filter((id) => id !== appId));
      setTimeout(focusComposer);
    }
  };

  return (
    <div data-kivo-persistent-app-surfaces className="contents">
      {apps.map((app) => {
        const appId = appIdOf(app);
        const isVisible = appId === visibleAppId;
        return (
          <div key={appId} hidden={!isVisible} className="flex min-h-0 flex-1 flex-col">
            <ErrorBoundary label={appId}>
              <AppHtmlView app={app} isVisible={isVisible} onClose={() => closeToMainChat(appId)} />
            </ErrorBoundary>
          </div>
        );
      })}
    </div>
  );
}
