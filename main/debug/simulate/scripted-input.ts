// Functions that run in an app's page and imitate input with DOM events and their default actions.
import type { Point } from '../../../contracts/debug/simulate.ts';
import type { KeyPress } from './keys.ts';

/** Presses at the first point of the path and releases at the last. */
export interface MouseGesture {
  path: Point[];
  button: 'left' | 'right';
  clickCount: number;
}

const DRAG_MOVES = 8;

/** A mouse is seen in many places on its way. */
export const dragPath = (from: Point, to: Point): Point[] =>
  Array.from({ length: DRAG_MOVES + 1 }, (_, index) => ({
    x: from.x + ((to.x - from.x) * index) / DRAG_MOVES,
    y: from.y + ((to.y - from.y) * index) / DRAG_MOVES,
  }));

export async function imitateMouse(
  { path, button, clickCount }: MouseGesture,
  nextTask = (): Promise<unknown> => new Promise((resolve) => setTimeout(resolve)),
): Promise<void> {
  const locate = (
    point: Point,
    root: DocumentOrShadowRoot = document,
  ): Point & { element: Element } => {
    const element = root.elementFromPoint(point.x, point.y) ?? document.documentElement;
    const { shadowRoot, contentDocument } = element as HTMLIFrameElement;
    if (shadowRoot && shadowRoot !== root) return locate(point, shadowRoot);
    if (!contentDocument) return { ...point, element };
    const { x, y } = element.getBoundingClientRect();
    return locate({ x: point.x - x, y: point.y - y }, contentDocument);
  };
  let captor: Element | undefined;
  const dataTransfer = new DataTransfer();
  const isRight = button === 'right';
  type Spot = ReturnType<typeof locate>;
  const fire = (type: string, { element, x, y }: Spot, detail = 1) => {
    const isPressed = /down|move/.test(type);
    const init = {
      bubbles: true,
      cancelable: true,
      composed: true,
      view: window,
      detail,
      clientX: x,
      clientY: y,
      button: isRight ? 2 : 0,
      buttons: isPressed ? (isRight ? 2 : 1) : 0,
      pointerId: 1,
      pointerType: 'mouse',
      isPrimary: true,
      dataTransfer,
    };
    const target = captor && !/^dr/.test(type) ? captor : element;
    if (/^dr/.test(type)) return target.dispatchEvent(new DragEvent(type, init));
    if (!type.startsWith('pointer')) return target.dispatchEvent(new MouseEvent(type, init));
    const event = new PointerEvent(type, init);
    // Sketch pads draw along these points. The browser's own events list at least themselves.
    event.getCoalescedEvents = () => [event];
    return target.dispatchEvent(event);
  };
  const start = locate(path[0] as Point);
  const end = () => locate(path.at(-1) as Point);
  if (start.element.closest('button:disabled, input:disabled, select:disabled, textarea:disabled'))
    return;

  // The browser knows no pointer of ours, and would refuse to have it captured.
  const capture = {
    setPointerCapture(this: Element) {
      captor = this;
    },
    releasePointerCapture() {
      captor = undefined;
    },
    hasPointerCapture(this: Element) {
      return captor === this;
    },
  };
  const { setPointerCapture, releasePointerCapture, hasPointerCapture } = Element.prototype;
  Object.assign(Element.prototype, capture);
  try {
    await perform();
  } finally {
    const originals = { setPointerCapture, releasePointerCapture, hasPointerCapture };
    Object.assign(Element.prototype, originals);
  }

  async function perform(): Promise<void> {
    for (let count = 1; count <= clickCount; count++) {
      const spot = locate(path[0] as Point);
      const isFree = fire('pointerdown', spot) && fire('mousedown', spot, count);
      if (isFree) {
        const focusable = spot.element.closest<HTMLElement>(
          'input, textarea, select, button, a[href], [tabindex], [contenteditable]',
        );
        if (focusable) focusable.focus({ preventScroll: true });
        else (document.activeElement as HTMLElement | null)?.blur();
      }
      // Only now, since sortable lists make a row draggable as it is pressed.
      const dragged = isFree && path.length > 1 && spot.element.closest('[draggable=true]');
      if (dragged && fire('dragstart', { ...spot, element: dragged })) return drag(dragged);
      for (const point of path.slice(1)) {
        await nextTask();
        for (const type of ['pointermove', 'mousemove']) fire(type, locate(point));
      }
      await nextTask();
      for (const type of ['pointerup', 'mouseup']) fire(type, end(), count);
      captor = undefined;
      if (path.length === 1) fire(isRight ? 'contextmenu' : 'click', end(), count);
      await nextTask();
    }
    if (clickCount === 2) fire('dblclick', end(), 2);
  }

  async function drag(dragged: Element): Promise<void> {
    fire('pointercancel', start);
    captor = undefined;
    let over: Spot | undefined;
    let isWelcome = false;
    for (const point of path.slice(1)) {
      await nextTask();
      const spot = locate(point);
      if (spot.element !== over?.element) {
        fire('dragenter', spot);
        if (over) fire('dragleave', over);
      }
      over = spot;
      isWelcome = !fire('dragover', spot);
    }
    await nextTask();
    fire(isWelcome ? 'drop' : 'dragleave', end());
    fire('dragend', { ...end(), element: dragged });
  }
}

export function imitateKey({
  key,
  code = '',
  text,
  windowsVirtualKeyCode,
  modifiers,
}: KeyPress): void {
  let element = (document.activeElement ?? document.body) as HTMLInputElement;
  for (;;) {
    const inner = element.shadowRoot ?? (element as Element as HTMLIFrameElement).contentDocument;
    if (!inner?.activeElement) break;
    element = inner.activeElement as HTMLInputElement;
  }
  const root = element.ownerDocument;
  const [altKey, ctrlKey, metaKey, shiftKey] = [
    !!(modifiers & 1),
    !!(modifiers & 2),
    !!(modifiers & 4),
    !!(modifiers & 8),
  ];
  const keyCode = windowsVirtualKeyCode ?? key.toUpperCase().charCodeAt(0);
  const init = {
    key,
    code,
    keyCode,
    altKey,
    ctrlKey,
    metaKey,
    shiftKey,
    bubbles: true,
    cancelable: true,
    composed: true,
  };
  const fire = (type: string) => element.dispatchEvent(new KeyboardEvent(type, init));
  const isButton = element.matches('button, summary, [type=submit], [type=button], [type=reset]');
  const isEditable = element.matches(':read-write');

  const moveFocus = () => {
    const stops = [...root.querySelectorAll<HTMLElement>('*')].filter(
      (stop) => stop.tabIndex >= 0 && !stop.matches(':disabled') && stop.checkVisibility(),
    );
    stops.at((stops.indexOf(element) + (shiftKey ? -1 : 1)) % stops.length)?.focus();
  };
  const pressEnter = () => {
    if (isButton || element.matches('a[href]')) element.click();
    else if (element.localName !== 'input') root.execCommand('insertLineBreak');
    else {
      const submitter = element.form?.querySelector<HTMLElement>(
        '[type=submit], button:not([type])',
      );
      if (submitter) submitter.click();
      else element.form?.requestSubmit();
    }
  };
  const edit = () => {
    const forward = /Right|Down|End/.test(key) ? 'forward' : 'backward';
    const unit = /Left|Right/.test(key)
      ? 'character'
      : /Up|Down/.test(key)
        ? 'line'
        : 'lineboundary';
    if (text) root.execCommand('insertText', false, text);
    else if (key === 'Backspace') root.execCommand('delete');
    else if (key === 'Delete') root.execCommand('forwardDelete');
    else if (key === 'a' && (ctrlKey || metaKey)) root.execCommand('selectAll');
    else if (/^(?:Arrow|Home|End)/.test(key))
      root.getSelection()?.modify(shiftKey ? 'extend' : 'move', forward, unit);
  };

  if (fire('keydown') && (!text || fire('keypress'))) {
    if (key === 'Tab') moveFocus();
    else if (key === 'Escape')
      [...root.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)?.requestClose();
    else if (text === '\r') pressEnter();
    else if (text === ' ' && (isButton || element.matches('[type=checkbox], [type=radio]')))
      element.click();
    else if (isEditable) edit();
  }
  fire('keyup');
}
