import './glass.css';

import { lazy, Suspense, useEffect, useState } from 'react';
import type { AppSurfaceState } from '../../../../contracts/ipc/app-view.ts';
import { desktopAPI } from '../../../desktop-api.ts';
import { appViewAPI } from '../../../hooks/app-view-api.ts';
import { createAdapter } from '../../../store/apps/app-adapter.ts';
import { appIdOf, appNameOf, type KivoAppEntry } from '../../../store/apps/app-entry.ts';
import { useAppStore } from '../../../store/apps/app-store.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { useReviewedApps } from '../../branch/reviewed-apps.ts';
import { ErrorBoundary } from '../../ErrorBoundary.tsx';
import { useLayoutT } from '../../layout-texts.ts';
import { MainPanel } from '../../MainPanel.tsx';
import type { InlineAppRenderer } from '../../main-panel/InlineApps.tsx';
import { LeaveConfirmation } from '../../sessions/SessionList.tsx';
import { UpdatePill } from '../../updates/UpdatePill.tsx';
import { AppTileMenu } from '../AppTileMenu.tsx';
import { LocaleToggle } from '../LocaleToggle.tsx';
import { SidebarV2 } from './SidebarV2.tsx';

const KivoWebView = lazy(async () => ({
  default: (await import('../../kivo-webview/KivoWebView.tsx')).KivoWebView,
}));

export default function DesktopLayoutV2() {
  const editingAppId = useUIStore((state) => state.editingAppId);
  const isUnderReview = useReviewedApps();
  const [viewIds, keepInView] = useAppsInViews();
  const framedApps: InlineAppRenderer = {
    accepts(app) {
      const appId = appIdOf(app);
      // Two live pages would overwrite each other's data.
      const hasView = appId === editingAppId || isUnderReview[appId] || viewIds.includes(appId);
      return !hasView && !needsView(app);
    },
    render: (app, isHidden) => (
      <ErrorBoundary label={appIdOf(app)}>
        <FramedApp app={app} isSuspended={isHidden} onViewNeeded={() => keepInView(appIdOf(app))} />
      </ErrorBoundary>
    ),
  };
  return (
    <div data-shell-theme="planc" className="glass-layout">
      <div className="glass-backdrop" />
      <TopHeaderV2 />
      <ErrorBoundary label="Sidebar">
        <SidebarV2 />
      </ErrorBoundary>
      <div className="glass-workspace">
        <ErrorBoundary label="MainPanel">
          <MainPanel inlineApps={framedApps} />
        </ErrorBoundary>
      </div>
      <LeaveConfirmation />
      <AppTileMenu />
    </div>
  );
}

const viewOnlyCapability = /camera|microphone|media_capture|usb|serial|hid|bluetooth/;

/** Browser tabs, components and devices work only in a view. */
function needsView({ package: { manifest } }: KivoAppEntry): boolean {
  const { webview_config, components, capabilities = [] } = manifest;
  const hasComponents = Array.isArray(components) && components.length > 0;
  return (
    Boolean(webview_config) ||
    hasComponents ||
    capabilities.some((name) => viewOnlyCapability.test(name))
  );
}

/**
 * The apps that are open in the second window, and those whose view was at work when the user came. The
 * result's function adds one of these, until its view is closed.
 */
function useAppsInViews(): [appIds: string[], keepInView: (appId: string) => void] {
  const [tabIds, setTabIds] = useState<readonly string[]>([]);
  const [keptIds, setKeptIds] = useState<readonly string[]>([]);
  useEffect(() => {
    const isTab = ({ location }: AppSurfaceState) => location.kind === 'app-window-tab';
    const stop = appViewAPI.onSurfaceStateChanged((state) => {
      setTabIds((ids) => {
        if (isTab(state) === ids.includes(state.appId)) return ids;
        return isTab(state) ? [...ids, state.appId] : ids.filter((id) => id !== state.appId);
      });
      if (state.location.kind !== 'destroyed') return;
      setKeptIds((ids) =>
        ids.includes(state.appId) ? ids.filter((id) => id !== state.appId) : ids,
      );
    });
    desktopAPI()
      ?.appViewListSurfaceStates?.()
      .then((states) => setTabIds(states.filter(isTab).map(({ appId }) => appId)))
      .catch(() => {});
    return stop;
  }, []);
  return [[...tabIds, ...keptIds], (appId) => setKeptIds((ids) => [...ids, appId])];
}

interface FramedAppProps {
  app: KivoAppEntry;
  isSuspended: boolean;
  onViewNeeded(): void;
}

function FramedApp({ app, ...props }: FramedAppProps) {
  const t = useLayoutT();
  const theme = useUIStore((state) => state.theme);
  const { html = '', manifest } = createAdapter(app).getPackageForLegacy();
  return (
    <Suspense fallback={<p className="m-auto text-muted">{t('layouts.loadingApp')}</p>}>
      <h1 className="sr-only">{appNameOf(app, useUIStore.getState().locale)}</h1>
      <KivoWebView html={html} manifest={manifest} theme={theme} {...props} />
    </Suspense>
  );
}

function TopHeaderV2() {
  const t = useLayoutT();
  const locale = useUIStore((state) => state.locale);
  const appId = useUIStore((state) => state.selectedAppId);
  const app = useAppStore((state) => (appId ? state.getApp(appId) : undefined));
  return (
    <header className="glass-header">
      <div className="flex items-center gap-2">
        <span className="text-lg font-semibold">{t('layouts.brandName')}</span>
        <span className="glass-version">v{__APP_VERSION__}</span>
      </div>
      <span className="truncate font-medium">
        {app ? appNameOf(app, locale) : t('layouts.brandName')}
      </span>
      <div className="flex items-center justify-end gap-2">
        <UpdatePill />
        <LocaleToggle />
      </div>
    </header>
  );
}
