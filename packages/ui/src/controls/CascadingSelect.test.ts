import { expect, test } from 'vitest';
import { findActiveItem } from './CascadingSelect.tsx';

test('the right column follows the pointer, then the selection, then the first enabled item', () => {
  const items = [
    { id: 'a', label: 'A', disabled: true },
    { id: 'b', label: 'B' },
  ];
  expect(findActiveItem(items, undefined, undefined)?.id).toBe('b');
  expect(findActiveItem(items, undefined, ['a', 'a1'])?.id).toBe('a');
  expect(findActiveItem(items, 'b', ['a', 'a1'])?.id).toBe('b');
  expect(findActiveItem(items.slice(0, 1), undefined, undefined)?.id).toBe('a');
});
