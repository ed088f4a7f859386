import { MainPanel } from './MainPanel.tsx';
import { Sidebar } from './Sidebar.tsx';

export function DesktopLayout() {
  return (
    <div className="flex h-full">
      <Sidebar />
      <MainPanel />
    </div>
  );
}
