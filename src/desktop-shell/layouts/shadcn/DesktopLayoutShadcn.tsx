import './shadcn.css';

import { Button } from '@kivostrell/ui';
import { lazy, Suspense, useState } from 'react';
import { desktopAPI } from '../../../desktop-api.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { DetailPanel } from '../../DetailPanel.tsx';
import { ErrorBoundary } from '../../ErrorBoundary.tsx';
import { useLayoutT } from '../../layout-texts.ts';
import { MainPanel } from '../../MainPanel.tsx';
import { Sidebar } from '../../sidebar/Sidebar.tsx';
import { UpdatePill } from '../../updates/UpdatePill.tsx';
import { LocaleToggle } from '../LocaleToggle.tsx';

const FeedbackConfirmDialog = lazy(() => import('../../feedback/FeedbackConfirmDialog.tsx'));

const TITLE_BAR_HEIGHT = 52;

export default function DesktopLayoutShadcn() {
  return (
    <div data-shell-theme="shadcn" className="flat-layout flex h-full">
      <ErrorBoundary label="Sidebar">
        <Sidebar />
      </ErrorBoundary>
      <div className="flex min-w-0 flex-1 flex-col">
        <TitleBarShadcn />
        <ErrorBoundary label="MainPanel">
          <MainPanel />
        </ErrorBoundary>
      </div>
      <ErrorBoundary label="DetailPanel">
        <DetailPanel />
      </ErrorBoundary>
    </div>
  );
}

function TitleBarShadcn() {
  const t = useLayoutT();
  const [isFeedbackOpen, setFeedbackOpen] = useState(false);
  return (
    <header className="flat-title-bar" style={{ height: TITLE_BAR_HEIGHT }}>
      <div className="flat-brand">
        <span className="font-semibold">{t('layouts.brandName')}</span>
        <span className="truncate text-muted">{t('layouts.brandTagline')}</span>
        <span className="text-xs text-muted">v{__APP_VERSION__}</span>
        <UpdatePill />
      </div>
      <div className="flex justify-end gap-1">
        {desktopAPI()?.feedbackServiceUrl && (
          <Button tone="quiet" size="sm" onClick={() => setFeedbackOpen(true)}>
            {t('layouts.feedback')}
          </Button>
        )}
        <LocaleToggle />
        {import.meta.env.DEV && (
          <Button
            tone="quiet"
            size="sm"
            title="Switch to Default theme"
            onClick={() => useUIStore.getState().setShellTheme('default')}
          >
            shadcn
          </Button>
        )}
      </div>
      <Suspense>
        {isFeedbackOpen && <FeedbackConfirmDialog onClose={() => setFeedbackOpen(false)} />}
      </Suspense>
    </header>
  );
}
