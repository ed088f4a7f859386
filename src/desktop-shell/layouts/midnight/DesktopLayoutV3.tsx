import { DesktopLayoutV3 as Shell } from '@kivostrell/ui/shell/index';
import { ErrorBoundary } from '../../ErrorBoundary.tsx';
import { MainPanel } from '../../MainPanel.tsx';
import { LeaveConfirmation } from '../../sessions/SessionList.tsx';
import { AppTileMenu } from '../AppTileMenu.tsx';
import { DesktopShellProvider } from './DesktopShellProvider.tsx';

export default function DesktopLayoutV3() {
  return (
    <DesktopShellProvider>
      <Shell
        renderMainPanel={() => (
          <ErrorBoundary label="MainPanel">
            <MainPanel />
          </ErrorBoundary>
        )}
        renderOverlays={() => (
          <>
            <LeaveConfirmation />
            <AppTileMenu />
          </>
        )}
      />
    </DesktopShellProvider>
  );
}
