import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';

/**
 * Loads the page anew when the host says so, and brings back what the user has typed. Sent as source
 * text: no imports or outer variables.
 */
export function reloadWithState<State>(
  bridge: BridgeWorld,
  readState: () => State,
  restoreState: (state: State) => void,
): void {
  const storageKey = 'kivo:page-state';
  const pauseMs = 1000;
  let typedAt = Number.NEGATIVE_INFINITY;

  const kept = sessionStorage.getItem(storageKey);
  sessionStorage.removeItem(storageKey);
  if (kept) restoreState(JSON.parse(kept));

  function reload(isOfOlderPage: boolean): void {
    // The user would see nothing of what is typed while the page loads.
    if (performance.now() - typedAt < pauseMs) {
      return void setTimeout(reload, pauseMs, isOfOlderPage);
    }
    // As late as possible: the page takes keys until it goes.
    const keep = () => {
      sessionStorage.setItem(storageKey, JSON.stringify({ ...readState(), isOfOlderPage }));
    };
    addEventListener('pagehide', keep, { once: true });
    location.reload();
  }
  const noteTyping = () => {
    typedAt = performance.now();
  };
  addEventListener('keydown', noteTyping, { capture: true, passive: true });
  bridge.on('kivo:reload', (hasNewVersion) => reload(hasNewVersion === true));
}
