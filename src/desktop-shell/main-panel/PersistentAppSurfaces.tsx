import { useCallback, useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { appViewAPI } from '../../hooks/app-view-api.ts';
import { appIdOf } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { focusComposer, isFocusLost } from '../chat/composer/focus.ts';
import { ErrorBoundary } from '../ErrorBoundary.tsx';
import { showChat } from '../sessions/change-session.ts';
import { AppHtmlView } from './AppHtmlView.tsx';
import { useMountedApps } from './mounted-apps.ts';

/**
 * Every app that was opened stays mounted until it is closed, so that returning costs no reload.
 * A closed one goes once its edit chat has finished what it was asked.
 */
export function PersistentAppSurfaces({ visibleAppId }: { visibleAppId: string | null }) {
  // One list, because a chat's frame reloads when its element is moved.
  const [surfaceIds, setSurfaceIds] = useState<readonly string[]>([]);
  const [closedIds, setClosedIds] = useState<readonly string[]>([]);
  if (visibleAppId && !surfaceIds.includes(visibleAppId)) {
    setSurfaceIds([...surfaceIds, visibleAppId]);
  }
  if (visibleAppId && closedIds.includes(visibleAppId)) {
    setClosedIds(closedIds.filter((id) => id !== visibleAppId));
  }
  useEffect(() => {
    const mountedAppIds = surfaceIds.filter((id) => !closedIds.includes(id));
    useMountedApps.setState({ mountedAppIds });
  }, [surfaceIds, closedIds]);
  const apps = useAppStore(
    useShallow((state) =>
      surfaceIds.flatMap((appId) => state.getApp(appId) ?? []).filter((app) => app.package.html),
    ),
  );

  const root = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!visibleAppId) return;
    const focusName = () => {
      // The chat of an app that is being edited takes the focus itself.
      if (visibleAppId === useUIStore.getState().editingAppId || !isFocusLost()) return;
      root.current?.querySelector<HTMLElement>(':scope > :not([hidden]) h1 button')?.focus();
    };
    if (document.hasFocus()) return focusName();
    // The marketplace's page or another app had the keyboard. This page gets it when that is hidden.
    addEventListener('focus', focusName, { once: true });
    return () => removeEventListener('focus', focusName);
  }, [visibleAppId]);

  const closeToMainChat = useCallback(async (appId: string) => {
    // What the user types while the app ends is for the chat.
    showChat();
    focusComposer();
    try {
      // At once: if the user opens the app again, that must come later.
      await appViewAPI.destroy(appId);
    } finally {
      const { editingAppId, setEditingAppId } = useUIStore.getState();
      if (editingAppId === appId) setEditingAppId(null);
      setClosedIds((ids) => [...ids, appId]);
    }
  }, []);
  const remove = useCallback((appId: string) => {
    setSurfaceIds((ids) => ids.filter((id) => id !== appId));
    setClosedIds((ids) => ids.filter((id) => id !== appId));
  }, []);

  return (
    <div ref={root} data-kivo-persistent-app-surfaces className="contents">
      {apps.map((app) => {
        const appId = appIdOf(app);
        const isVisible = appId === visibleAppId;
        return (
          <div key={appId} hidden={!isVisible} className="flex min-h-0 flex-1 flex-col">
            <ErrorBoundary label={appId}>
              <AppHtmlView
                app={app}
                isVisible={isVisible}
                isClosed={closedIds.includes(appId)}
                onClose={closeToMainChat}
                onUnneeded={remove}
              />
            </ErrorBoundary>
          </div>
        );
      })}
    </div>
  );
}
