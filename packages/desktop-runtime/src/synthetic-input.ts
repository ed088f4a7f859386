import type { SyntheticInput } from './interface.ts';

/** By this, a page tells keys that the program presses from those of the user, which may have to wait. */
export const TYPED_LOCATION = 1;

type Command = [method: 'Input.dispatchMouseEvent' | 'Input.dispatchKeyEvent', params: object];

/** Without its code a key fires events but has no default action. */
const keyCodes = new Map(
  Object.entries({
    Backspace: 8,
    Tab: 9,
    Enter: 13,
    Escape: 27,
    Space: 32,
    PageUp: 33,
    PageDown: 34,
    End: 35,
    Home: 36,
    ArrowLeft: 37,
    ArrowUp: 38,
    ArrowRight: 39,
    ArrowDown: 40,
    Delete: 46,
  }),
);

export function toInputCommands(input: SyntheticInput): Command[] {
  if (input.type === 'key') return toKeyCommands(input.key);
  const mouse = (params: object): Command => ['Input.dispatchMouseEvent', { ...input, ...params }];
  if (input.type === 'wheel') return [mouse({ type: 'mouseWheel' })];
  return [
    mouse({ type: 'mouseMoved' }),
    mouse({ type: 'mousePressed', button: 'left', clickCount: 1 }),
    mouse({ type: 'mouseReleased', button: 'left', clickCount: 1 }),
  ];
}

function toKeyCommands(code: string): Command[] {
  const key = {
    key: code === 'Space' ? ' ' : code,
    code,
    windowsVirtualKeyCode: keyCodes.get(code),
    location: TYPED_LOCATION,
  };
  const text = code === 'Enter' ? '\r' : code === 'Space' ? ' ' : undefined;
  return [
    ['Input.dispatchKeyEvent', { type: 'keyDown', ...key, text }],
    ['Input.dispatchKeyEvent', { type: 'keyUp', ...key }],
  ];
}
