import { expect, test } from 'vitest';
import { validateShortcut } from './shortcuts.ts';

test('shortcuts are normalised, and refused without a key or when the shell has them', () => {
  const cases = [
    ['shift + CMD + k', 'Mod+Shift+K'],
    ['option+a+esc', 'Alt+Escape'],
    ['shift+', 'Could not parse shortcut: "shift+"'],
    ['ctrl+q', 'Shortcut "Mod+Q" is reserved by the shell'],
  ];
  for (const [text, wanted] of cases) {
    const verdict = validateShortcut(text);
    expect(verdict.valid ? verdict.normalizedKeys : verdict.error).toBe(wanted);
  }
});
