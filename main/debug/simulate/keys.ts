import { ownValue } from '../../../contracts/records.ts';

interface KeyDescriptor {
  key: string;
  code?: string;
  text?: string;
  windowsVirtualKeyCode?: number;
}

export interface KeyPress extends KeyDescriptor {
  /** Alt 1, Control 2, Meta 4, Shift 8. */
  modifiers: number;
}

const aliases = { Return: 'Enter', Esc: 'Escape' };
const virtualKeys = {
  Enter: 13,
  Escape: 27,
  Tab: 9,
  Backspace: 8,
  Delete: 46,
  Home: 36,
  End: 35,
  PageUp: 33,
  PageDown: 34,
  ArrowUp: 38,
  ArrowDown: 40,
  ArrowLeft: 37,
  ArrowRight: 39,
  Space: 32,
};
const symbolCodes = {
  '.': 'Period',
  ',': 'Comma',
  '-': 'Minus',
  '=': 'Equal',
  '/': 'Slash',
  ';': 'Semicolon',
  "'": 'Quote',
  '`': 'Backquote',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  ' ': 'Space',
};
const modifierBits = {
  alt: 1,
  option: 1,
  ctrl: 2,
  control: 2,
  meta: 4,
  cmd: 4,
  command: 4,
  shift: 8,
};

/** Also takes a shortcut, such as "Ctrl+Z". */
export function describeKeyPress(name: string, modifierNames: unknown = []): KeyPress {
  const [, held = '', last = name] = /^((?:\w+\+)+)(.+)$/s.exec(name) ?? [];
  const modifiers = encodeCdpModifiers([modifierNames, held.split('+')].flat());
  const isLetter = held !== '' && last.length === 1;
  const key = isLetter ? last[modifiers & 8 ? 'toUpperCase' : 'toLowerCase']() : last;
  const press = { ...keyDescriptor(key), modifiers };
  // Without text, these two submit no form and press no button.
  if (press.key === 'Enter') press.text = '\r';
  if (press.key === 'Space') press.key = press.text = ' ';
  const isShortcut = (press.modifiers & ~modifierBits.shift) !== 0;
  if (isShortcut) delete press.text;
  return press;
}

function keyDescriptor(name: string): KeyDescriptor {
  const key = ownValue(aliases, name) ?? name;
  const windowsVirtualKeyCode = ownValue(virtualKeys, key);
  if (windowsVirtualKeyCode) return { key, code: key, windowsVirtualKeyCode };
  if ([...key].length !== 1) return { key };
  if (/[a-z]/i.test(key)) return { key, code: `Key${key.toUpperCase()}`, text: key };
  const code = /\d/.test(key) ? `Digit${key}` : ownValue(symbolCodes, key);
  return { key, ...(code && { code }), text: key };
}

function encodeCdpModifiers(names: unknown[]): number {
  return names.reduce<number>(
    (mask, name) => mask | (ownValue(modifierBits, String(name).toLowerCase()) ?? 0),
    0,
  );
}
