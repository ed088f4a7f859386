// Starts the shell's features after the first render. Each feature has one line in a list.
import { isModalOpen } from '@kivostrell/ui';
import { desktopAPI } from './desktop-api.ts';
import { startBackgroundAgents } from './desktop-shell/app-agent/background-agents.ts';
import { startMainChat } from './desktop-shell/chat/start-main-chat.ts';
import { followQuestions } from './desktop-shell/follow-questions.ts';
import { moveComposerInputWithSelection } from './desktop-shell/main-panel/composer-handover.ts';
import { closeApp, openApp } from './desktop-shell/sidebar/app-actions.ts';
import { useCatalogStore } from './model-config/catalog-store.ts';
import { useAppStore } from './store/apps/app-store.ts';
import { startAppRegistry } from './store/apps/install-notices.ts';
import { useUIStore } from './store/ui/ui-store.ts';
import { watchDesktopUpdate } from './store/update-store.ts';

/** Cheap steps, which mostly send a request to the main process. */
const earlySteps: (() => unknown)[] = [
  () => useCatalogStore.getState().init(),
  () => useUIStore.getState().syncPrivacyConsent(),
  resetZoom,
  storeZoomChanges,
  moveComposerInputWithSelection,
  followQuestions,
  () => desktopAPI()?.onAppCloseRequested?.(({ appId }) => isModalOpen() || void closeApp(appId)),
  () => desktopAPI()?.onAppShowRequested?.(({ appId }) => showInstalledApp(appId)),
];

/** Steps that run in a later task, in this order, so that they don't delay the first paint. */
const deferredSteps: (() => unknown)[] = [
  startAppRegistry,
  () => globalThis.__KIVOSTRELL_MAIN_CHAT_INLINE__ && startMainChat(),
  startBackgroundAgents,
  watchDesktopUpdate,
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

/** A notification may outlive its app. */
function showInstalledApp(appId: string): void {
  if (useAppStore.getState().getApp(appId)) openApp(appId);
}

function resetZoom(): void {
  desktopAPI()
    ?.zoomInit?.(0)
    .catch(() => {});
}

function storeZoomChanges(): void {
  desktopAPI()?.onZoomLevel?.((level) => localStorage.setItem('kivostrell:zoom-level', `${level}`));
}
