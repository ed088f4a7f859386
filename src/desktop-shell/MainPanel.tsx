import { useUIStore } from '../store/ui/ui-store.ts';
import { ChatView } from './chat/ChatView.tsx';
import { SetupPage } from './onboarding/SetupPage.tsx';
import { SettingsPage } from './SettingsPage.tsx';
import { StorageNotice } from './StorageNotice.tsx';

/** The centre of the window: the first of its pages that is asked for. */
export function MainPanel() {
  const page = useUIStore((state) => {
    if (state.kivoAgentSettingsOpen) return 'model';
    return state.settingsOpen ? 'settings' : 'chat';
  });
  return (
    <main className="flex h-full min-w-0 flex-1 flex-col bg-panel">
      <StorageNotice />
      {page === 'model' && <SetupPage embedded />}
      {page === 'settings' && <SettingsPage />}
      {page === 'chat' && <ChatView agentId="kivoagent-1" />}
    </main>
  );
}
