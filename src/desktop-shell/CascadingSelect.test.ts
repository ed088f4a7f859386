import { expect, test } from 'vitest';
import { findActiveItem, panelStyle } from './CascadingSelect.tsx';

test('the panel opens beside its trigger and stays within the window', () => {
  const window = { innerWidth: 1000, innerHeight: 700 };
  const at = (left: number, placement: 'top' | 'bottom') =>
    panelStyle({ left, top: 600 }, 360, placement, window);
  expect(at(980, 'top')).toEqual({ left: 632, width: 360, bottom: 104 });
  expect(at(2, 'bottom')).toEqual({ left: 8, width: 360, top: 628 });
});

test('the right column follows the pointer, then the choice, then what can be chosen', () => {
  const items = [
    { id: 'a', label: 'A', disabled: true },
    { id: 'b', label: 'B' },
  ];
  expect(findActiveItem(items, undefined, undefined)?.id).toBe('b');
  expect(findActiveItem(items, undefined, ['a', 'a1'])?.id).toBe('a');
  expect(findActiveItem(items, 'b', ['a', 'a1'])?.id).toBe('b');
  expect(findActiveItem(items.slice(0, 1), undefined, undefined)?.id).toBe('a');
});
