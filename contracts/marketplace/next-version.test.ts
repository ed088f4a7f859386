import { expect, test } from 'vitest';
import { ensureVersionGreater } from './next-version.ts';

test.each([
  ['1.0.3', '1.0.3', '1.0.4'],
  ['1.0.0', 'v1.2.9-rc.1', '1.2.10'],
  ['1.0.3-beta', '1.0.3', '1.0.4'],
  ['1.10.0', '1.9.9', '1.10.0'],
  ['v2.0.0', '1.9.9', 'v2.0.0'],
  ['', '1.0.3', ''],
  ['1.0.0', 'latest', '1.0.0'],
  ['1.0.0', undefined, '1.0.0'],
])('%j after %j is published as %j', (proposed, previous, expected) => {
  expect(ensureVersionGreater(proposed, previous)).toBe(expected);
});
