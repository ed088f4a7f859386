import type { KeyInput } from '../interface.ts';
import type { afterPage } from './after-page.ts';
import type { Accelerator, KeyRules, StrayKey } from './commands.ts';

/** Makes a page return the user's keys, until it has none to return. It answers each with those it has. */
export type ReturnRule = 'return-keys' | 'end-return';

/**
 * Reports every key before the page sees it, consumes menu accelerators and blocks the browser's
 * own shortcuts. Runs in every page. Returns a setter for the rules.
 */
export function watchKeys(
  onKey: (input: KeyInput) => void,
  onAccelerator: (id: number) => void,
  after: typeof afterPage,
  onReturned: (keys: StrayKey[]) => void = () => {},
): (rules: KeyRules | ReturnRule) => void {
  let accelerators: Accelerator[] = [];
  /** These came before others that were pressed earlier, and go back to be typed in turn. */
  let returned: StrayKey[] | undefined;
  let isLocked = false;
  // The character of a key without Shift, also on the numeric keypad.
  const plainKeys: Record<string, string> = { Equal: '=', Minus: '-', Comma: ',', Period: '.' };
  const plainKey = (code: string) =>
    plainKeys[code] ?? /^(?:Key|Digit|Numpad)(\w)$/.exec(code)?.[1]?.toLowerCase();
  /**
   * What shortcuts call a key. A Latin letter counts wherever the layout has it: on a French keyboard, A
   * is in the place of Q. Any other key also goes by its place.
   */
  const namesOf = ({ key, code }: KeyboardEvent): (string | undefined)[] =>
    /^[a-z]$/i.test(key) ? [key.toLowerCase()] : [key.toLowerCase(), plainKey(code)];

  const isMac = navigator.platform.startsWith('Mac');
  /** Shortcuts that would open the browser's tabs, bars and dialogs. */
  const isBrowserShortcut = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, target } = event;
    const name = namesOf(event).at(-1) ?? key;
    // Opens the context menu of what has the focus.
    if (key === 'F10' && shiftKey) return false;
    if (/^F\d+$/.test(key) || (shiftKey && key === 'Escape')) return true;
    if (altKey) return !isMac && !ctrlKey && /^[a-z]$/.test(name);
    if (!(isMac ? metaKey : ctrlKey)) return false;
    if (key === 'Delete') return shiftKey;
    const isFormatted = (target as HTMLElement).isContentEditable === true;
    const editing = shiftKey ? 'vz' : isFormatted ? 'acvxyzbiu' : 'acvxyz';
    return key.length === 1 && !editing.includes(name);
  };

  /** Pressing and releasing Alt alone opens the menu. */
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

  const consume = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  /** False for keys that the program presses (`TYPED_LOCATION`), and for parts of a character. */
  const mustReturn = (event: KeyboardEvent) =>
    event.location !== 1 && event.keyCode !== 229 && !event.isComposing && !event.defaultPrevented;
  const returnKey = (event: KeyboardEvent, keys: StrayKey[]) => {
    const { type, key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey } = event;
    // One that the page has got before must not stay pressed there.
    if (type === 'keyup' && !keys.some((one) => one.code === code)) return;
    if (type === 'keydown') keys.push({ key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey });
    consume(event);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    if (isLocked) return consume(event);
    if (returned && mustReturn(event)) return returnKey(event, returned);
    watchAlt(event);
    const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp';
    onKey({ type, key, code, control, alt, shift, meta });
    if (type === 'keyUp') return;
    const candidates = accelerators.filter(
      (one) =>
        one.control === control && one.alt === alt && one.shift === shift && one.meta === meta,
    );
    const [found] = namesOf(event).flatMap(
      (name) => candidates.find((one) => one.key === name) ?? [],
    );
    if (!found) {
      if (isBrowserShortcut(event)) after(event, () => event.preventDefault());
      return;
    }
    consume(event);
    onAccelerator(found.id);
  };
  addEventListener('keydown', handleKey, true);
  addEventListener('keyup', handleKey, true);
  // Ctrl+wheel would permanently zoom the whole window, including its title strip.
  const keepSize = (event: WheelEvent) => {
    if (event.ctrlKey) after(event, () => event.preventDefault());
  };
  addEventListener('DOMContentLoaded', () => {
    // If added earlier, the browser treats this listener as passive.
    addEventListener('wheel', keepSize, { capture: true, passive: false });
  });
  return (rules) => {
    if (rules === 'return-keys') {
      returned ??= [];
      return onReturned([]);
    }
    if (rules === 'end-return') {
      const keys = returned ?? [];
      returned = keys.length > 0 ? [] : undefined;
      return onReturned(keys);
    }
    accelerators = rules.accelerators;
    isLocked = rules.isLocked === true;
  };
}
