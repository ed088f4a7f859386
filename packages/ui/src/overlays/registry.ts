// The overlays that are open on this page. App views are native layers above the page, so the
// shell watches this list to raise itself (dialog, menu) or to cut a hole in a view (toast).

export interface Overlay {
  readonly element: HTMLElement;
  /** A modal overlay's backdrop covers the whole page. */
  readonly isModal: boolean;
  /** Clicks beside it belong to the page too: they close a menu, or hit a backdrop. */
  readonly capturesPointer: boolean;
  /** In CSS pixels, relative to the viewport. Kept current while there is a subscriber. */
  readonly rect: Readonly<{ x: number; y: number; width: number; height: number }>;
}

let overlays: readonly Overlay[] = [];
let frame: number | undefined;
const listeners = new Set<() => void>();

/** In the order of opening. The array is replaced on every change, as `useSyncExternalStore` needs. */
export const getOverlays = (): readonly Overlay[] => overlays;

/** Whether a dialog covers the page, so that no key may act on what is behind it. */
export const isModalOpen = (): boolean => overlays.some(({ isModal }) => isModal);

/** Calls the listener whenever an overlay opens, moves, resizes or closes. */
export function subscribeToOverlays(listener: () => void): () => void {
  listeners.add(listener);
  scheduleMeasuring();
  return () => void listeners.delete(listener);
}

/** A `ref` callback that lists its element as a non-modal overlay while it is mounted. */
export const trackPopup = (element: HTMLElement | null) =>
  track(element, { isModal: false, capturesPointer: false });

/** Like `trackPopup`, for an overlay that must see the clicks beside it, such as a menu. */
export const trackCapturingPopup = (element: HTMLElement | null) =>
  track(element, { isModal: false, capturesPointer: true });

/** A `ref` callback that lists its element as a modal overlay while it is mounted. */
export const trackModal = (element: HTMLElement | null) => {
  const untrack = track(element, { isModal: true, capturesPointer: true });
  const stopKeeping = element && keepFocusIn(element);
  return () => {
    stopKeeping?.();
    untrack?.();
  };
};

/** The page in a frame behind the dialog doesn't know of it, and may focus a field of its own. */
function keepFocusIn(dialog: HTMLElement): () => void {
  let field: HTMLElement = dialog;
  const noteField = ({ target }: FocusEvent) => {
    field = target as HTMLElement;
  };
  const takeBack = () => {
    const taker = document.activeElement;
    const isOnTop = overlays.findLast(({ isModal }) => isModal)?.element === dialog;
    const isBehind = taker?.matches('iframe') && !dialog.contains(taker);
    if (isBehind && isOnTop && dialog.matches('[data-open]')) field.focus();
  };
  const noteBlur = () => setTimeout(takeBack);
  dialog.addEventListener('focusin', noteField);
  addEventListener('blur', noteBlur);
  return () => {
    dialog.removeEventListener('focusin', noteField);
    removeEventListener('blur', noteBlur);
  };
}

function track(
  element: HTMLElement | null,
  kind: Pick<Overlay, 'isModal' | 'capturesPointer'>,
): (() => void) | undefined {
  if (!element) return undefined;
  publish([...overlays, { element, ...kind, rect: measure(element) }]);
  scheduleMeasuring();
  return () => publish(overlays.filter((overlay) => overlay.element !== element));
}

function publish(next: readonly Overlay[]): void {
  overlays = next;
  for (const listener of listeners) listener();
}

// No observer reports that an element has moved, so open overlays are measured once per frame.
function scheduleMeasuring(): void {
  if (frame !== undefined || overlays.length === 0 || listeners.size === 0) return;
  frame = requestAnimationFrame(() => {
    frame = undefined;
    const measured = overlays.map(remeasure);
    if (measured.some((overlay, index) => overlay !== overlays[index])) publish(measured);
    scheduleMeasuring();
  });
}

function remeasure(overlay: Overlay): Overlay {
  const rect = measure(overlay.element);
  const isSame = (['x', 'y', 'width', 'height'] as const).every(
    (side) => rect[side] === overlay.rect[side],
  );
  return isSame ? overlay : { ...overlay, rect };
}

function measure(element: HTMLElement): Overlay['rect'] {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
