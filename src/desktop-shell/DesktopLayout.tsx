import { lazy, Suspense } from 'react';
import { useUIStore } from '../store/ui/ui-store.ts';
import { TaskConsent } from './a2a/TaskConsent.tsx';
import { AppPermissionDrawer } from './app-permissions/AppPermissionDrawer.tsx';
import { useAppearanceBroadcast } from './app-surface/app-appearance.ts';
import { PreauthHost } from './cron/PreauthHost.tsx';
import { CustomLibDownloadDialog } from './custom-libraries/CustomLibDownloadDialog.tsx';
import { DetailPanel } from './DetailPanel.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { InstallDialogs } from './install/InstallDialogs.tsx';
import { MainPanel } from './MainPanel.tsx';
import { UpgradeNotice } from './marketplace/UpgradeNotice.tsx';
import { MobileDevicePanelHost } from './mobile/MobileDevicePanelHost.tsx';
import { NotificationPanel } from './NotificationPanel.tsx';
import { MinimalSidebar } from './onboarding/MinimalSidebar.tsx';
import { SetupPage } from './onboarding/SetupPage.tsx';
import { PrivacyDialogHost } from './privacy/PrivacyDialogHost.tsx';
import { Sidebar } from './sidebar/Sidebar.tsx';

const OtherLayout = lazy(() => import('./layouts/OtherLayout.tsx'));

/** The dialogs are mounted here, so that every layout can answer every prompt. */
export function DesktopLayout() {
  const isSettingUp = useUIStore((state) => state.onboardingPhase === 'setup');
  useAppearanceBroadcast();
  return (
    <>
      {isSettingUp ? <SetupFrame /> : <ChosenLayout />}
      <ErrorBoundary label="Dialogs">
        <NotificationPanel />
        <MobileDevicePanelHost />
        <CustomLibDownloadDialog />
        <InstallDialogs />
        <PreauthHost />
        <TaskConsent />
        <AppPermissionDrawer />
        <PrivacyDialogHost />
        <UpgradeNotice />
      </ErrorBoundary>
    </>
  );
}

const SetupFrame = () => (
  <ErrorBoundary label="Setup">
    <div className="flex h-full">
      <MinimalSidebar />
      <main className="min-w-0 flex-1">
        <SetupPage />
      </main>
    </div>
  </ErrorBoundary>
);

function ChosenLayout() {
  const shellTheme = useUIStore((state) => state.shellTheme);
  if (shellTheme === 'default') return <WorkingFrame />;
  return (
    <ErrorBoundary label="Layout">
      <Suspense>
        <OtherLayout name={shellTheme} />
      </Suspense>
    </ErrorBoundary>
  );
}

// Nothing between the body and an app's slot may paint a background or clip its content: while a
// dialog is open, the app's view shows through the page there.
const WorkingFrame = () => (
  <div data-shell-theme="default" className="flex h-full">
    <ErrorBoundary label="Sidebar">
      <Sidebar />
    </ErrorBoundary>
    <ErrorBoundary label="MainPanel">
      <MainPanel />
    </ErrorBoundary>
    <ErrorBoundary label="DetailPanel">
      <DetailPanel />
    </ErrorBoundary>
  </div>
);
