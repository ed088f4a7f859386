import { expect, test } from 'vitest';
import type { Row } from '../rows/row.ts';
import { arrangeBlocks, type Block } from './blocks.ts';

const rowsOf = (keys: string[]): Row[] =>
  keys.map((key) => ({ kind: 'assistant', key, text: key }));
const keysOf = (blocks: Block[]) => blocks.flatMap(({ rows }) => rows.map(({ key }) => key));
const keys = Array.from({ length: 100 }, (_, index) => `row-${index}`);

test('a change near the start leaves the later blocks untouched', () => {
  const before = arrangeBlocks(rowsOf(keys), []);
  const after = arrangeBlocks(rowsOf(['new', ...keys.slice(3)]), before);
  expect(after.map((block, index) => block === before[index])).toEqual([false, true, true, true]);
});

test('rows that move are shown in their new order, in blocks with distinct ids', () => {
  const moved = [...keys.slice(1, 10), 'row-70', ...keys.slice(10, 70), ...keys.slice(71), 'row-0'];
  const blocks = arrangeBlocks(rowsOf(moved), arrangeBlocks(rowsOf(keys), []));
  expect(keysOf(blocks)).toEqual(moved);
  expect(new Set(blocks.map(({ id }) => id)).size).toBe(blocks.length);
});
