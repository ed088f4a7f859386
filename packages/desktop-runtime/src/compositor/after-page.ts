/**
 * Handles an event after all of the page's own listeners, also if one of them stops its propagation.
 * Call it while the event is being captured at the window. Runs in every page.
 */
export function afterPage<E extends Event>(event: E, handle: (event: E) => void): void {
  const listening = new AbortController();
  const finish = (current: Event) => {
    // The page's listeners may click another element meanwhile.
    if (current !== event) return;
    const { currentTarget, eventPhase, cancelBubble } = current;
    const isLast = currentTarget === window && eventPhase !== Event.CAPTURING_PHASE;
    if (!isLast && !cancelBubble) return;
    listening.abort();
    handle(event);
  };
  // Added last, so it runs after the page's listeners of each element.
  for (const target of event.composedPath()) {
    for (const capture of [true, false]) {
      const options = { capture, passive: false, signal: listening.signal };
      target.addEventListener(event.type, finish, options);
    }
  }
  setTimeout(() => listening.abort());
}
