import type { KeyInput } from '../interface.ts';
import type { Accelerator } from './commands.ts';

/**
 * Tells of each key before anybody else sees it, takes those that belong to the menu, and keeps the
 * browser from acting on its own ones. Runs in every page; its text is sent there. Answers the
 * function that changes the menu's keys.
 */
export function watchKeys(
  onKey: (input: KeyInput) => void,
  onAccelerator: (id: number) => void,
): (accelerators: Accelerator[]) => void {
  let accelerators: Accelerator[] = [];
  // What a key would type without Shift, and on the numeric keypad.
  const plainKeys: Record<string, string> = { Equal: '=', Minus: '-', Comma: ',', Period: '.' };
  const plainKey = (code: string) =>
    plainKeys[code] ?? /^(?:Key|Digit|Numpad)(\w)$/.exec(code)?.[1]?.toLowerCase();

  const isMac = navigator.platform.startsWith('Mac');
  /** Keys that open tabs, bars and dialogs of the browser, which nobody would look for here. */
  const isBrowserShortcut = ({
    key,
    ctrlKey,
    metaKey,
    altKey,
    shiftKey,
    target,
  }: KeyboardEvent) => {
    if (/^F\d+$/.test(key) || (shiftKey && key === 'Escape')) return true;
    if (altKey) return !isMac && !ctrlKey && /^[a-z]$/i.test(key);
    if (!(isMac ? metaKey : ctrlKey)) return false;
    if (key === 'Delete') return shiftKey;
    const isFormatted = (target as HTMLElement).isContentEditable === true;
    const editing = shiftKey ? 'vz' : isFormatted ? 'acvxyzbiu' : 'acvxyz';
    return key.length === 1 && !editing.includes(key.toLowerCase());
  };
  const blockBrowserShortcut = (event: KeyboardEvent) => {
    removeEventListener('keydown', blockBrowserShortcut);
    if (isBrowserShortcut(event)) event.preventDefault();
  };

  /** Alt alone, pressed and let go, opens the menu. */
  let isAltAlone = false;
  const watchAlt = ({ type, key }: KeyboardEvent) => {
    if (type === 'keyup' && key === 'Alt' && isAltAlone) {
      const opener = accelerators.find((one) => one.key === 'alt');
      if (opener) onAccelerator(opener.id);
    }
    isAltAlone = type === 'keydown' && key === 'Alt';
  };
  for (const type of ['blur', 'pointerdown', 'wheel']) {
    addEventListener(
      type,
      () => {
        isAltAlone = false;
      },
      { capture: true, passive: true },
    );
  }

  const handleKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    watchAlt(event);
    const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp';
    onKey({ type, key, code, control, alt, shift, meta });
    if (type === 'keyUp') return;
    const found = accelerators.find(
      (one) =>
        one.control === control &&
        one.alt === alt &&
        one.shift === shift &&
        one.meta === meta &&
        (one.key === key.toLowerCase() || one.key === plainKey(code)),
    );
    if (!found) {
      // Listening anew at each key puts this after all listeners of the page.
      removeEventListener('keydown', blockBrowserShortcut);
      addEventListener('keydown', blockBrowserShortcut);
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    onAccelerator(found.id);
  };
  addEventListener('keydown', handleKey, true);
  addEventListener('keyup', handleKey, true);
  // With Ctrl it would enlarge the whole window with its title strip, for good.
  const keepSize = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  addEventListener('DOMContentLoaded', () => {
    // Any earlier, the browser would not wait for this listener.
    addEventListener('wheel', keepSize, { passive: false });
  });
  return (changed) => {
    accelerators = changed;
  };
}
