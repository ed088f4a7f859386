// Starts the shell's features after the first render. Each feature has one line in a list.
import { restoreChats, startBridge } from './bridge/start-bridge.ts';
import { desktopAPI } from './desktop-api.ts';
import { startBackgroundAgents } from './desktop-shell/app-agent/background-agents.ts';
import { moveComposerInputWithSelection } from './desktop-shell/main-panel/composer-handover.ts';
import { useCatalogStore } from './model-config/catalog-store.ts';
import { startEngine } from './model-config/engine-start.ts';
import { useAppStore } from './store/apps/app-store.ts';
import { startAppRegistry } from './store/apps/install-notices.ts';
import { useUIStore } from './store/ui/ui-store.ts';

/** Cheap steps, which mostly send a request to the main process. */
const earlySteps: (() => unknown)[] = [
  () => useCatalogStore.getState().init(),
  () => useUIStore.getState().syncPrivacyConsent(),
  resetZoom,
  storeZoomChanges,
  moveComposerInputWithSelection,
];

/** Steps that run in a later task, in this order, so that they don't delay the first paint. */
const deferredSteps: (() => unknown)[] = [
  startAppRegistry,
  startBridge, // Before the chats: restoring a run replays its events.
  restoreChats,
  startEngineAfterOnboarding,
  startBackgroundAgents,
  connectToAgentBus,
];

let hasStarted = false;

export function startShell(): void {
  // Development builds run each effect twice.
  if (hasStarted) return;
  hasStarted = true;
  for (const step of earlySteps) step();
  setTimeout(() => {
    for (const step of deferredSteps) step();
  });
}

function resetZoom(): void {
  desktopAPI()
    ?.zoomInit?.(0)
    .catch(() => {});
}

function startEngineAfterOnboarding(): void {
  const ui = useUIStore.getState();
  if (ui.onboardingPhase !== 'working' && useAppStore.getState().apps.length > 0) {
    ui.setOnboardingPhase('working');
  }
  if (useUIStore.getState().onboardingPhase === 'working') void startEngine();
}

function connectToAgentBus(): void {
  if (!desktopAPI()?.a2aSend) return;
  import('./desktop-shell/a2a/start-a2a.ts')
    .then(({ startA2A }) => startA2A())
    .catch((error) => console.warn('[a2a] the bus is not available:', error));
}

function storeZoomChanges(): void {
  desktopAPI()?.onZoomLevel?.((level) => localStorage.setItem('kivostrell:zoom-level', `${level}`));
}
