import { expect, test } from 'vitest';
import { forwardedItems } from './console-capture.ts';

test('console arguments are truncated before they leave the page', () => {
  const loop: Record<string, unknown> = { a: 1 };
  loop.self = loop;
  const manyKeys = Object.fromEntries(Array.from({ length: 25 }, (_, key) => [`k${key}`, key]));
  const long = 'x'.repeat(10_241);
  const items = forwardedItems([loop, { a: { b: { c: {}, d: 'text' } } }, manyKeys, long, () => 1]);
  expect(items.slice(0, 2)).toEqual([
    { a: 1, self: '[truncated:cycle]' },
    { a: { b: { c: '[truncated:max-depth]', d: 'text' } } },
  ]);
  expect(Object.entries(items[2] as object).at(-1)).toEqual(['…', '[truncated:max-keys]']);
  expect(items.slice(3)).toEqual([`${long.slice(1)}…[truncated:10241 bytes]`, '[function]']);

  expect(forwardedItems(Array(12).fill(1)).at(-1)).toBe('[truncated:2 more args]');
  const tenFull = forwardedItems(Array(11).fill('x'.repeat(10_240)));
  expect([tenFull.length, tenFull.at(-1)]).toEqual([11, '[truncated:total-size]']);
});
