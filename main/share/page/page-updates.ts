import type { RpcClientConfig } from './rpc-client.ts';

export type PageUpdates = ReturnType<typeof followUpdates>;

/**
 * Runs in the page. After a merge, a page of the old copy can save only until one of the new copy has.
 * So it reloads itself, once that interrupts nobody and loses nothing.
 */
export function followUpdates({ appCopy }: RpcClientConfig) {
  const CHECK_MS = 1000;
  /** A class opens the app together. */
  const SPREAD_MS = 5000;
  const PAUSE_MS = 5000;
  /** What clicks and keys have changed may still be in the app's memory only, such as the state of a game. */
  const PAUSE_BEFORE_SAVE_MS = 120_000;
  const textFields =
    'input:not([type="checkbox"], [type="radio"], [type="range"]), textarea, [contenteditable]';
  /** The history's state outlives the reload. What the app kept there is put back. */
  const reloaded = history.state?.__kivostrellReload;
  if (reloaded) history.replaceState(reloaded.state, '');
  /** The latest copy that the page has reloaded for. It may be served an older one nevertheless. */
  let triedCopy = Math.max(appCopy, reloaded?.copy ?? 0);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastActionAt = Number.NEGATIVE_INFINITY;
  let isActionSaved = true;
  /** What the visitor has entered there is not saved yet. */
  const changedFields = new Set<Element>();

  const textOf = (field: Element) =>
    ((field as HTMLInputElement).value ?? field.textContent ?? '').trim();
  const isEmptied = (field: Element) => field.matches(textFields) && !textOf(field);
  const isShown = (element: Element) =>
    element.checkVisibility?.({ opacityProperty: true, visibilityProperty: true }) ?? true;
  const isInUse = () =>
    Date.now() - lastActionAt < (isActionSaved ? PAUSE_MS : PAUSE_BEFORE_SAVE_MS) ||
    [...changedFields].some((field) => field.isConnected && !isEmptied(field)) ||
    [...document.querySelectorAll('dialog[open], [aria-modal="true"]')].some(isShown) ||
    // What happens in a frame is not seen here.
    frames.length > 0;

  for (const type of ['pointerdown', 'keydown', 'input', 'wheel', 'touchmove']) {
    const note = (event: Event) => {
      if (!event.isTrusted) return;
      lastActionAt = Date.now();
      if (type !== 'wheel' && type !== 'touchmove') isActionSaved = false;
      const [target] = event.composedPath() as Element[];
      if (type === 'input' && target) changedFields.add(target);
    };
    addEventListener(type, note, { capture: true, passive: true });
  }

  return {
    /** What the visitor has entered before the page reloaded itself. */
    pin: (reloaded?.pin ?? null) as string | null,

    noteSave(envelope: string): void {
      isActionSaved = true;
      for (const field of changedFields) {
        const isText = field.matches(textFields);
        if (!isText || envelope.includes(JSON.stringify(textOf(field))))
          changedFields.delete(field);
      }
    },

    /** `canReload` says whether the host would serve the page, and all that was entered is saved. */
    follow(copy: number, canReload: () => boolean, getPin: () => string | null): void {
      if (copy <= triedCopy) return;
      triedCopy = copy;
      const check = async () => {
        const isFree = () => canReload() && !isInUse();
        // A busy host refuses pages, and the visitor would be left with its refusal.
        const isServed = () => fetch(location.href, { method: 'HEAD' }).then(({ ok }) => ok);
        if (isFree() && (await isServed().catch(() => false)) && isFree()) {
          const __kivostrellReload = { copy: triedCopy, pin: getPin(), state: history.state };
          history.replaceState({ __kivostrellReload }, '');
          location.reload();
        } else {
          timer = setTimeout(check, CHECK_MS);
        }
      };
      clearTimeout(timer);
      timer = setTimeout(check, Math.random() * SPREAD_MS);
    },
  };
}
