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

  function reload(): void {
    // The page would miss what is typed while it loads.
    if (performance.now() - typedAt < pauseMs) return void setTimeout(reload, pauseMs);
    sessionStorage.setItem(storageKey, JSON.stringify(readState()));
    location.reload();
  }
  const noteTyping = () => {
    typedAt = performance.now();
  };
  addEventListener('keydown', noteTyping, { capture: true, passive: true });
  bridge.on('kivo:reload', reload);
}
