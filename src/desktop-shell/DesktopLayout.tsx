import { useUIStore } from '../store/ui/ui-store.ts';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { MainPanel } from './MainPanel.tsx';
import { SetupPage } from './onboarding/SetupPage.tsx';
import { PrivacyDialogHost } from './privacy/PrivacyDialogHost.tsx';
import { Sidebar } from './sidebar/Sidebar.tsx';

export function DesktopLayout() {
  const isSettingUp = useUIStore((state) => state.onboardingPhase === 'setup');
  if (isSettingUp) {
    return (
      <ErrorBoundary>
        <main className="h-full">
          <SetupPage />
        </main>
      </ErrorBoundary>
    );
  }
  return (
    <div className="flex h-full">
      <Sidebar />
      <ErrorBoundary>
        <MainPanel />
      </ErrorBoundary>
      <PrivacyDialogHost />
    </div>
  );
}
