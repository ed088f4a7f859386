import { expect, test } from 'vitest';
import { looseVersionGt } from './loose-version.ts';

test.each([
  ['1.0.10', 'v1.0.9'],
  ['1.0.0.1', '1.0'],
  ['1.2.0', '1.2.0-beta.1'],
  ['1.2.0-beta.10', '1.2.0-beta.2'],
  ['1.2.1-beta.1', '1.2.0'],
])('%s is newer than %s', (newer, older) => {
  expect([looseVersionGt(newer, older), looseVersionGt(older, newer)]).toEqual([true, false]);
});

test.each([
  ['v1.0', '1.0.0+build.2'],
  ['1.2.0-beta.1', 'v1.2.0-beta.1'],
  ['unknown', ''],
])('%s and "%s" are equal', (one, other) => {
  expect([looseVersionGt(one, other), looseVersionGt(other, one)]).toEqual([false, false]);
});
