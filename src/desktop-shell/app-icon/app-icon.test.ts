import { expect, test } from 'vitest';
import { prepareGlyph } from './glyph.ts';
import { fallbackAppIconColor, gradientOf, normalizeColor } from './icon-color.ts';

test('colours are normalized, shaded and derived from a seed', () => {
  const colors = ['', 'red', '#11223344', 7, ' #abc ', 'var(--accent, #30D158)'];
  expect(colors.map(normalizeColor)).toEqual([...Array(4).fill('#7C6AF7'), '#aabbcc', '#30D158']);
  expect(gradientOf('')).toEqual(['#9b89ff', '#6250dd']);
  expect(gradientOf('#f00')).toEqual(['#ff1f1f', '#e50000']);
  expect(['', 'abc', 'a'].map(fallbackAppIconColor)).toEqual(['#7C6AF7', '#D94A3A', '#0A84FF']);
});

test.each([
  ['<path d="M1 2"/>', '<path fill="none" stroke="#FFFFFF" d="M1 2"/>', '0 0 24 24'],
  ['<rect width="48" fill="url(#g99)"/>', '<rect width="48" fill="url(#g99)"/>', '0 0 48 48'],
  [
    `<rect fill='#475569' style="stroke:rgb(200,0,0)"/>`,
    '<rect fill="#FFFFFF" style="stroke:#FFFFFF"/>',
    '0 0 24 24',
  ],
  [
    '<?xml version="1.0"?><svg viewBox="0,0 512 400" fill="none" stroke="currentColor"><line x1="-100.5" stroke="red"/></svg>',
    '<g fill="none" stroke="#FFFFFF"><line fill="none" x1="-100.5" stroke="#FFFFFF"/></g>',
    '0 0 512 400',
  ],
  // A sun, and a clock with dashes.
  [
    '<line y2="4" stroke="red" transform="rotate(315 12 12)" stroke-dasharray="100 50"/>',
    '<line fill="none" y2="4" stroke="#FFFFFF" transform="rotate(315 12 12)" stroke-dasharray="100 50"/>',
    '0 0 24 24',
  ],
  ['<svg width="20px" height="20"><g/></svg>', '<g/>', '0 0 20 20'],
  ['<svg viewBox="" width="100%"><circle r="90"/></svg>', expect.any(String), '0 0 100 100'],
])('the glyph %s is painted white and measured', (iconSvg, markup, viewBox) => {
  expect(prepareGlyph(iconSvg)).toEqual({ markup, viewBox });
});
