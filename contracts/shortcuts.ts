// Keyboard shortcuts as apps name them, such as "shift+cmd+k". `Mod` is Command or Control.
import { isText, ownValue } from './records.ts';

interface ParsedShortcut {
  mod: boolean;
  shift: boolean;
  alt: boolean;
  key: string;
}

type ShortcutVerdict =
  { valid: true; normalizedKeys: string; parsed: ParsedShortcut } | { valid: false; error: string };

const aliases: Record<string, string> = {
  cmd: 'mod',
  command: 'mod',
  meta: 'mod',
  ctrl: 'mod',
  control: 'mod',
  option: 'alt',
  esc: 'escape',
  return: 'enter',
  del: 'delete',
};
const modifiers = ['mod', 'shift', 'alt'];
/** Those of the window, editing and zoom menus. */
const reserved = new Set([...'QWHMRACVXZ0=-,'].map((key) => `Mod+${key}`).concat('Mod+Shift+Z'));

/** Empty when the text names no key. */
function normalizeShortcut(text: string): string {
  const { mod, shift, alt, key } = parseShortcut(text);
  return key && [mod && 'Mod', shift && 'Shift', alt && 'Alt', key].filter(Boolean).join('+');
}

export function validateShortcut(text: unknown): ShortcutVerdict {
  if (!isText(text)) return { valid: false, error: 'Shortcut key string is required' };
  const normalizedKeys = normalizeShortcut(text);
  if (!normalizedKeys) return { valid: false, error: `Could not parse shortcut: "${text}"` };
  if (reserved.has(normalizedKeys)) {
    return { valid: false, error: `Shortcut "${normalizedKeys}" is reserved by the shell` };
  }
  return { valid: true, normalizedKeys, parsed: parseShortcut(text) };
}

function parseShortcut(text: string): ParsedShortcut {
  const tokens = text
    .split('+')
    .map((piece) => piece.trim().toLowerCase())
    .map((piece) => ownValue(aliases, piece) ?? piece);
  const key = tokens.findLast((token) => !modifiers.includes(token)) ?? '';
  return {
    mod: tokens.includes('mod'),
    shift: tokens.includes('shift'),
    alt: tokens.includes('alt'),
    key: key.charAt(0).toUpperCase() + key.slice(1),
  };
}
