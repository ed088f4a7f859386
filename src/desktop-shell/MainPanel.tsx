import { cx, Spinner } from '@kivostrell/ui';
import { lazy, Suspense, useDeferredValue, useEffect, useLayoutEffect, useState } from 'react';
import { appViewAPI } from '../hooks/app-view-api.ts';
import { appIdOf } from '../store/apps/app-entry.ts';
import { MAIN_CHAT_BUCKET } from '../store/chat/message.ts';
import { useT } from '../store/translate.ts';
import { ChatView } from './chat/ChatView.tsx';
import { focusComposer, isComposerFocused } from './chat/composer/focus.ts';
import { DamagedFilesNotice } from './DamagedFilesNotice.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { ExpiredLoginNotice } from './im/ExpiredLoginNotice.tsx';
import { AgentWorkspace } from './main-panel/AgentWorkspace.tsx';
import { CorruptedAppPane } from './main-panel/CorruptedAppPane.tsx';
import { type CenterView, useCenterView } from './main-panel/center-view.ts';
import { type InlineAppRenderer, InlineApps } from './main-panel/InlineApps.tsx';
import { PendingCreationCanvas } from './main-panel/PendingCreationCanvas.tsx';
import { SetupPage } from './onboarding/SetupPage.tsx';

const SettingsPage = lazy(async () => ({
  default: (await import('./settings/SettingsPage.tsx')).SettingsPage,
}));
const MainChatIframe = lazy(() => import('./chat/frame/MainChatIframe.tsx'));
const MarketplacePage = lazy(() => import('./marketplace/MarketplacePage.tsx'));
const PersistentDraftOverlay = lazy(async () => ({
  default: (await import('./authoring/PersistentDraftOverlay.tsx')).PersistentDraftOverlay,
}));
const PersistentAppSurfaces = lazy(async () => ({
  default: (await import('./main-panel/PersistentAppSurfaces.tsx')).PersistentAppSurfaces,
}));

interface MainPanelProps {
  inlineApps?: InlineAppRenderer;
}

/** The center of the window. The chat and the opened apps stay mounted behind whatever it shows. */
export function MainPanel({ inlineApps }: MainPanelProps) {
  const view = useCenterView();
  const hasView = view.kind === 'app' && !inlineApps?.accepts(view.app);
  const visibleAppId = hasView ? appIdOf(view.app) : null;
  // Before the paint, so that the previous app's view does not cover the new content.
  useLayoutEffect(() => void appViewAPI.setMainSurfaceIntent(visibleAppId), [visibleAppId]);
  const isPastFirstPaint = useDeferredValue(true, false);
  return (
    <main className="flex min-h-0 min-w-0 flex-1 flex-col">
      <DamagedFilesNotice />
      <ExpiredLoginNotice />
      <div className="relative flex min-h-0 flex-1 flex-col">
        <MainChat isShown={view.kind === 'chat'} />
        <Suspense>
          {isPastFirstPaint && <PersistentAppSurfaces visibleAppId={visibleAppId} />}
        </Suspense>
        {inlineApps && <InlineApps view={view} apps={inlineApps} />}
        <Suspense fallback={<LoadingFallback />}>
          <CenterPage view={view} />
        </Suspense>
        <ErrorBoundary label="PersistentDraftOverlay">
          <Suspense>
            {isPastFirstPaint && (
              <PersistentDraftOverlay
                visibleAppId={view.kind === 'draft' ? appIdOf(view.app) : null}
              />
            )}
          </Suspense>
        </ErrorBoundary>
      </div>
    </main>
  );
}

/** Hidden, it keeps its size, so that it also keeps its scroll position. */
function MainChat({ isShown }: { isShown: boolean }) {
  const [isInline, setInline] = useState(globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__);
  useEffect(() => {
    // The control that had the focus went away with the page that was just closed.
    if (isShown && isComposerFocused()) focusComposer();
  }, [isShown]);
  return (
    <div
      inert={!isShown}
      className={cx('absolute inset-0 flex flex-col', !isShown && 'invisible opacity-0')}
    >
      {isInline ? (
        <ChatView agentId={MAIN_CHAT_BUCKET} />
      ) : (
        <Suspense>
          <MainChatIframe onIpcUnavailable={() => setInline(true)} />
        </Suspense>
      )}
    </div>
  );
}

function CenterPage({ view }: { view: CenterView }) {
  switch (view.kind) {
    case 'model-settings':
      return <SetupPage embedded />;
    case 'settings':
      return <SettingsPage />;
    case 'marketplace':
      return <MarketplacePage />;
    case 'corrupted':
      return <CorruptedAppPane key={appIdOf(view.app)} app={view.app} />;
    case 'pending': {
      const { app_id, app_name, color } = view.pending;
      return <PendingCreationCanvas appId={app_id} appName={app_name} color={color} />;
    }
    case 'agent':
      return <AgentWorkspace agentId={view.agentId} />;
    case 'loading':
      return <LoadingFallback />;
    default:
      return null;
  }
}

function LoadingFallback() {
  const t = useT();
  return <Spinner label={t('appPanel.loading')} className="m-auto size-7 text-accent" />;
}
