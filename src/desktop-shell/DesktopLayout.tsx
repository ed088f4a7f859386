import { ErrorBoundary } from './ErrorBoundary.tsx';
import { MainPanel } from './MainPanel.tsx';
import { Sidebar } from './Sidebar.tsx';

export function DesktopLayout() {
  return (
    <div className="flex h-full">
      <Sidebar />
      <ErrorBoundary>
        <MainPanel />
      </ErrorBoundary>
    </div>
  );
}
