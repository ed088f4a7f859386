import { Button } from '@kivostrell/ui';
import { AppWindow } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { consumePendingHighlight } from '../../bridge/install-notice.ts';
import { appViewAPI, injectScript } from '../../hooks/app-view-api.ts';
import {
  buildInjectedAppAgentFabJS,
  removeInjectedAppAgentFabJS,
} from '../../page-scripts/agent-button.ts';
import { buildEditButtonJS } from '../../page-scripts/edit-mode.ts';
import { appIdOf, type KivoAppEntry } from '../../store/apps/app-entry.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { PaneMessage } from '../PaneMessage.tsx';
import { MissingLibrariesNotice } from './MissingLibrariesNotice.tsx';
import { SurfaceCard } from './SurfaceCard.tsx';
import { SurfaceDriver } from './surface-driver.ts';
import { contentOf } from './surface-rules.ts';
import { useOverlaysAboveView } from './use-overlays-above-view.ts';

const HIGHLIGHT_DELAY_MS = 900;

interface WcvAppViewProps {
  /** Must stay the same app: key the component by its id. */
  app: KivoAppEntry;
  isVisible: boolean;
  /** Shows the in-app agent's floating button, with this label, inside the page. */
  appAgentFabLabel?: string | undefined;
  /** Layers over the app. They are seen only if they join the UI kit's overlay registry. */
  children?: ReactNode;
}

/** The slot that an app's native view covers. The view follows the slot's size by itself. */
export function WcvAppView({ app, isVisible, appAgentFabLabel, children }: WcvAppViewProps) {
  const appId = appIdOf(app);
  const slot = useRef<HTMLDivElement>(null);
  const [pageCount, setPageCount] = useState(0);
  const [driver] = useState(
    () =>
      new SurfaceDriver(appId, {
        measure() {
          const { x, y, width, height } = slot.current?.getBoundingClientRect() ?? new DOMRect();
          return width > 0 && height > 0 ? { x, y, width, height } : undefined;
        },
        content: () => contentOf(useAppStore.getState().getApp(appId) ?? app),
        refreshFromDisk: () => useAppStore.getState().refreshAppFromDisk(appId),
        onPageReady() {
          setPageCount((count) => count + 1);
          injectScript(appId, buildEditButtonJS());
          const highlight = consumePendingHighlight(appId);
          if (highlight) setTimeout(() => injectScript(appId, highlight), HIGHLIGHT_DELAY_MS);
        },
      }),
  );
  const { card, image, isInAppWindow, missingLibraries } = useStore(driver.status);
  const isViewShown = isVisible && !isInAppWindow;

  useEffect(() => driver.connect(), [driver]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the driver reads the app itself
  useEffect(() => driver.update(), [driver, app]);
  useEffect(() => {
    if (!isViewShown || !slot.current) return;
    const hide = driver.show();
    const observer = new ResizeObserver(() => driver.place());
    observer.observe(slot.current);
    return () => {
      observer.disconnect();
      hide();
    };
  }, [driver, isViewShown]);
  useEffect(() => {
    if (!appAgentFabLabel || pageCount === 0) return;
    injectScript(appId, buildInjectedAppAgentFabJS(appId, appAgentFabLabel));
    return () => injectScript(appId, removeInjectedAppAgentFabJS());
  }, [appId, appAgentFabLabel, pageCount]);
  useOverlaysAboveView(isViewShown);

  if (isInAppWindow) return <AppWindowPlaceholder appId={appId} />;
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {missingLibraries.length > 0 && (
        <MissingLibrariesNotice appId={appId} names={missingLibraries} />
      )}
      <div ref={slot} data-view-slot={appId} className="relative min-h-0 flex-1">
        {isVisible && <SurfaceCard card={card} image={image} onRetry={() => driver.retry()} />}
        {isVisible && children}
      </div>
    </div>
  );
}

function AppWindowPlaceholder({ appId }: { appId: string }) {
  const t = useT();
  return (
    <PaneMessage icon={AppWindow} title={t('appSurface.inAppWindow')}>
      <Button onClick={() => appViewAPI.closeFullscreenWindow(appId)}>
        {t('appSurface.bringBack')}
      </Button>
    </PaneMessage>
  );
}
