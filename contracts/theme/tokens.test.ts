import { expect, test } from 'vitest';
import { DARK_THEME_TOKENS, LIGHT_THEME_TOKENS } from './tokens.ts';

test('every token that refers to another names one of the same table', () => {
  for (const table of [DARK_THEME_TOKENS, LIGHT_THEME_TOKENS]) {
    const missing = Object.values(table)
      .map((value) => /^var\((.*)\)$/.exec(value)?.[1])
      .filter((name) => name && !Object.hasOwn(table, name));
    expect(missing).toEqual([]);
  }
});
