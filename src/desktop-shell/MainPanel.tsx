import { lazy, Suspense } from 'react';
import { useUIStore } from '../store/ui/ui-store.ts';
import { ChatView } from './chat/ChatView.tsx';
import { SetupPage } from './onboarding/SetupPage.tsx';
import { StorageNotice } from './StorageNotice.tsx';

const SettingsPage = lazy(async () => ({
  default: (await import('./settings/SettingsPage.tsx')).SettingsPage,
}));

/** The centre of the window: the model settings, the settings or the chat, in that priority. */
export function MainPanel() {
  const page = useUIStore((state) => {
    if (state.kivoAgentSettingsOpen) return 'model';
    return state.settingsOpen ? 'settings' : 'chat';
  });
  return (
    <main className="flex h-full min-w-0 flex-1 flex-col bg-panel">
      <StorageNotice />
      {page === 'model' && <SetupPage embedded />}
      {page === 'settings' && (
        <Suspense>
          <SettingsPage />
        </Suspense>
      )}
      {page === 'chat' && <ChatView agentId="kivoagent-1" />}
    </main>
  );
}
