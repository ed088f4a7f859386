import { restoreChats, startBridge } from '../../bridge/start-bridge.ts';
import { startBotsWithEngine } from '../../bridge/start-im-bridges.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { startEngine } from '../../model-config/engine-start.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';

/** For the one window that owns the main chat: the shell's, or the chat frame's. */
export function startMainChat(): void {
  startBridge(); // Before the chats: restoring a run replays its events.
  startBotsWithEngine();
  restoreChats();
  startEngineAfterOnboarding();
  connectToAgentBus();
}

function startEngineAfterOnboarding(): void {
  const ui = useUIStore.getState();
  if (ui.onboardingPhase !== 'working' && useAppStore.getState().apps.length > 0) {
    ui.setOnboardingPhase('working');
  }
  if (useUIStore.getState().onboardingPhase !== 'working') return;
  void startEngine();
}

function connectToAgentBus(): void {
  if (!desktopAPI()?.a2aSend) return;
  import('../a2a/start-a2a.ts')
    .then(({ startA2A }) => startA2A())
    .catch((error) => console.warn('[a2a] the bus is not available:', error));
}
