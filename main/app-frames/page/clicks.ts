/**
 * Passes on each click after the app's own listeners, also one whose propagation they stop, as dialogs do
 * that close on a click beside them. Sent as source text: no imports or outer variables.
 */
export function listenToClicks(handle: (event: MouseEvent, path: EventTarget[]) => void): void {
  const passedOn = new WeakSet<MouseEvent>();
  addEventListener('click', (event) => {
    passedOn.add(event);
    handle(event, event.composedPath());
  });
  addEventListener(
    'click',
    (event) => {
      const path = event.composedPath();
      setTimeout(() => passedOn.has(event) || handle(event, path));
    },
    true,
  );
}
