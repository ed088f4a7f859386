import { expect, test } from 'vitest';
import { findJoinedNumbers, findMissingValue, findPrefixed } from './wrong-values.ts';

test.each([
  ['Total: NaN €', 'Total: NaN €'],
  ['Lunch\nundefinedDelete', 'undefinedDelete'],
  ['“undefined” is a word', undefined],
  ['nullify, in-null-terms', undefined],
])('%j shows a missing value: %j', (text, line) => {
  expect(findMissingValue(text, '')).toBe(line);
  expect(findMissingValue(text, 'What NaN, null and undefined mean')).toBeUndefined();
});

test.each([
  ['250 ml', '250500 ml', '250500'],
  ['1 item, 100 €', '2 items, 350 €', undefined],
  ['1 item, 100 €', '1250 €', '1250'],
  ['1 item, 1000 €', '1 item, 1250 €', undefined],
])('from %j to %j, numbers were joined: %j', (before, after, joined) => {
  expect(findJoinedNumbers(before, after, ['250', '500'])).toBe(joined);
});

test('a number that was entered is recognised behind a zero, but not in a date or a number of a ticket', () => {
  const entered = new Set(['73']);
  expect(findPrefixed('You have read 073 pages', entered)).toBe('073');
  expect(findPrefixed('#073, 1/073, 10:073', entered)).toBeUndefined();
});
