/** A request to it is answered once the window keeps the user's keys. */
export const DIALOG_PATH = '/.dialog';

/**
 * The browser drops the keys that are pressed while a page opens a dialog, so the window takes the
 * keyboard before. Runs in the page's main world.
 */
export function announceDialogs(path: string): void {
  const { apply } = Reflect;
  const { open, send } = XMLHttpRequest.prototype;
  for (const name of ['alert', 'confirm', 'prompt'] as const) {
    const ask = window[name];
    const announceAndAsk = (...args: unknown[]) => {
      try {
        const request = new XMLHttpRequest();
        apply(open, request, ['GET', path, false]);
        apply(send, request, []);
      } catch {
        // A page that is being left can neither wait nor open a dialog.
      }
      return apply(ask, window, args);
    };
    Object.assign(window, { [name]: announceAndAsk });
  }
}
