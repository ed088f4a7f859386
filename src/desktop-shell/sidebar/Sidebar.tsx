import { Button } from '@kivostrell/ui';
import { Settings, Store } from 'lucide-react';
import { useEffect } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { FeedbackButton } from '../feedback/FeedbackButton.tsx';
import { SessionList } from '../sessions/SessionList.tsx';
import { UpdateBadge } from '../updates/UpdateBadge.tsx';
import { AppList } from './AppList.tsx';
import { AppListHeader } from './AppListHeader.tsx';
import { DeleteAppDialog } from './DeleteAppDialog.tsx';
import { EngineStatus } from './EngineStatus.tsx';
import { FailedDeletions } from './FailedDeletions.tsx';
import { watchRunningApps } from './sidebar-store.ts';

const SIDEBAR_WIDTH = 220;

export function Sidebar() {
  const t = useT();
  const isHydrated = useAppStore((state) => state.hydrated);
  const isSettingsOpen = useUIStore((state) => state.settingsOpen || state.kivoAgentSettingsOpen);
  const isMarketplaceOpen = useUIStore((state) => state.marketplaceOpen);
  useEffect(watchRunningApps, []);
  return (
    <nav
      style={{ width: SIDEBAR_WIDTH }}
      className="flex shrink-0 flex-col gap-1.5 border-r border-line bg-sidebar p-2"
    >
      <SessionList className="max-h-1/3 shrink-0" />
      <section
        data-app-list
        aria-label={t('sidebar.apps')}
        className="flex min-h-0 flex-1 flex-col border-t border-line pt-2.5"
      >
        <AppListHeader />
        {isHydrated && <AppList />}
      </section>
      <FailedDeletions />
      <UpdateBadge />
      <div className="border-t border-line pt-1.5">
        <Button
          tone="row"
          icon={Store}
          className="gap-3.5 pl-3"
          aria-current={isMarketplaceOpen ? 'page' : undefined}
          onClick={useUIStore.getState().openMarketplace}
        >
          {t('marketPage.name')}
        </Button>
        <div className="flex items-center gap-1">
          <Button
            tone="row"
            icon={Settings}
            className="min-w-0 flex-1 gap-3.5 pl-3"
            aria-current={isSettingsOpen ? 'page' : undefined}
            onClick={useUIStore.getState().openSettings}
          >
            {t('shell.settings')}
          </Button>
          {desktopAPI()?.feedbackServiceUrl && <FeedbackButton />}
        </div>
        <EngineStatus />
      </div>
      <DeleteAppDialog />
    </nav>
  );
}
