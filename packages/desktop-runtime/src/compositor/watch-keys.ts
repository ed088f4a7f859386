import type { KeyInput } from '../interface.ts';
import type { Accelerator } from './commands.ts';

/**
 * Tells of each key before anybody else sees it, and takes those that belong to the menu. Runs in
 * every page; its text is sent there. Answers the function that changes the menu's keys.
 */
export function watchKeys(
  tellKey: (input: KeyInput) => void,
  tellAccelerator: (id: number) => void,
): (accelerators: Accelerator[]) => void {
  let accelerators: Accelerator[] = [];
  // What a key would type without Shift, and on the numeric keypad.
  const plainKeys: Record<string, string> = { Equal: '=', Minus: '-', Comma: ',', Period: '.' };
  const plainKey = (code: string) =>
    plainKeys[code] ?? /^(?:Key|Digit|Numpad)(\w)$/.exec(code)?.[1]?.toLowerCase();

  const tell = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp';
    tellKey({ type, key, code, control, alt, shift, meta });
    if (type === 'keyUp') return;
    const found = accelerators.find(
      (one) =>
        one.control === control &&
        one.alt === alt &&
        one.shift === shift &&
        one.meta === meta &&
        (one.key === key.toLowerCase() || one.key === plainKey(code)),
    );
    if (!found) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    tellAccelerator(found.id);
  };
  addEventListener('keydown', tell, true);
  addEventListener('keyup', tell, true);
  return (changed) => {
    accelerators = changed;
  };
}
