import type { BridgeWorld, PageState, UserState } from '@kivostrell/desktop-runtime/interface';

export interface KeptByHost {
  /** From the app's last page. */
  state?: PageState | undefined;
  /** The shell was reloaded with the frame in it, and could not pass on what the page reported. */
  wasLost: boolean;
}

/**
 * Brings back what the user has typed, and hands it to the host for the app's next page. Loads the page
 * anew when the host says so. Sent as source text: no imports or outer variables.
 */
export function keepState(
  bridge: BridgeWorld,
  followUserState: () => UserState,
  { state, wasLost }: KeptByHost,
): void {
  const userState = followUserState();
  const storageKey = 'kivo:page-state';
  const pauseMs = 1000;
  const maxHoldMs = 5000;
  let typedAt = Number.NEGATIVE_INFINITY;

  const own = JSON.parse(sessionStorage.getItem(storageKey) ?? '{}');
  sessionStorage.removeItem(storageKey);
  const kept = own.isReload ? own.state : (state ?? (wasLost && own.state));
  const restored = kept && userState.restore(kept);
  bridge.on('kivo:typed', async (text) => {
    await restored;
    // The user's field would take the focus from the shell.
    if (text === null) await new Promise((resolve) => addEventListener('focus', resolve));
    bridge.send('app-frame:typed', userState.continueTyping(`${text ?? ''}`));
  });

  let reloadState: Pick<PageState, 'isOfOlderPage' | 'isPlaceOnly'> | undefined;
  /** Until the window has taken the keyboard for the next page. */
  let hadFocus = false;
  const report = () => {
    const now = userState.read();
    // The next page must not take the keyboard from the shell.
    if (!document.hasFocus() && !hadFocus) {
      now.focused = undefined;
      for (const field of now.fields) delete field.caret;
    }
    bridge.send('app-frame:keep-state', now);
    return now;
  };
  bridge.on('kivo:read-state', report);
  // As late as possible: the page takes keys until it goes.
  addEventListener('pagehide', () => {
    const next = { isReload: !!reloadState, state: { ...report(), ...reloadState } };
    sessionStorage.setItem(storageKey, JSON.stringify(next));
  });

  async function reload(nextState: typeof reloadState): Promise<void> {
    reloadState = nextState;
    hadFocus ||= document.hasFocus();
    // A page that has opened a second connection gets no answer on this one.
    const limit = new Promise((resolve) => setTimeout(resolve, maxHoldMs));
    if (hadFocus) await Promise.race([bridge.call('app-frame:hold-keys').catch(() => {}), limit]);
    location.reload();
  }
  const noteTyping = () => {
    typedAt = performance.now();
  };
  addEventListener('keydown', noteTyping, { capture: true, passive: true });
  function reloadInPause(isOfOlderPage: boolean): void {
    // The user would see nothing of what is typed while the page loads.
    if (performance.now() - typedAt < pauseMs) setTimeout(reloadInPause, pauseMs, isOfOlderPage);
    else void reload({ isOfOlderPage });
  }
  bridge.on('kivo:reload', (hasNewVersion) => reloadInPause(hasNewVersion === true));
  // The app reloads itself. What becomes of its text is its own matter.
  navigation.addEventListener('navigate', (event) => {
    if (event.navigationType !== 'reload' || reloadState || !event.cancelable) return;
    event.preventDefault();
    void reload({ isPlaceOnly: true });
  });
}
