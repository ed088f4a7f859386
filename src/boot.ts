// Brings the shell to its working state once its first picture is drawn.
import { startEngine } from './bridge/engine-start.ts';
import { readKeptWork } from './bridge/kept-work.ts';
import { takeUpKeptWork } from './bridge/take-up-work.ts';
import { desktopAPI } from './desktop-api.ts';
import { useCatalogStore } from './model-config/catalog-store.ts';
import { useAppStore } from './store/app-store.ts';
import { useChatStore } from './store/chat/chat-store.ts';
import { useUIStore } from './store/ui/ui-store.ts';

let hasStarted = false;

export function startShell(): void {
  // Development builds run each mount twice.
  if (hasStarted) return;
  hasStarted = true;
  useCatalogStore.getState().init();
  void useUIStore.getState().syncPrivacyConsent();
  // Every start begins at 100 %.
  desktopAPI()
    ?.zoomInit?.(0)
    .catch(() => {});
  setTimeout(() => {
    // Both are read before either is written again.
    const work = readKeptWork();
    useChatStore.getState().hydrateFromStorage();
    addEventListener('pagehide', () => useChatStore.getState().save());
    if (work) void takeUpKeptWork(work);
    const ui = useUIStore.getState();
    if (ui.onboardingPhase !== 'working' && useAppStore.getState().apps.length > 0) {
      ui.setOnboardingPhase('working');
    }
    if (useUIStore.getState().onboardingPhase === 'working') void startEngine();
  });
}
