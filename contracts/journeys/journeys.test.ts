import { expect, test } from 'vitest';
import { describeJourneyFormat } from './format.ts';
import { parseJourneys } from './journeys.ts';

const parse = (...steps: unknown[]) => parseJourneys(JSON.stringify([{ goal: 'tea', steps }]));

test('the example in the description of the format is a valid journey', () => {
  const [example = ''] = describeJourneyFormat().split('\n');
  expect(parseJourneys(example)[0]?.steps).toContainEqual(['fill', 'Amount', '30']);
});

test('a journey that is malformed or could not fail is refused with what it has to be', () => {
  const press = ['press', 'Add'];
  const cases: [steps: unknown[], reason: RegExp][] = [
    [[press, ['shows', 'Tea']], /journey 1 \(tea\), step 2: \["shows","Tea"\] has to begin with/],
    [[['fill', 'Name']], /step 1: \["fill","Name"\] has to be: fill label value/],
    [[['repeat', 2, [['press']]]], /step 1: \["press"\] has to be: press label/],
    [[press, ['later', 'tomorrow']], /has to be: later "1h30m"/],
    [[press, ['sees', '/(/']], /has to be: sees text/],
    [[['sees', 'Tea']], /enters and presses nothing/],
    [[['sees', 'Tea'], press], /never looks at the effect/],
  ];
  for (const [steps, reason] of cases) {
    expect(() => parse(...steps), JSON.stringify(steps)).toThrow(/^JOURNEYS_INVALID: /);
    expect(() => parse(...steps), JSON.stringify(steps)).toThrow(reason);
  }
  expect(parse(['draw', 'Sheet', [['20%', 50]]], ['sees', 'Tea'])[0]?.steps[0]).toEqual([
    'draw',
    'Sheet',
    [[20, 50]],
  ]);
  // Nobody presses anything in a countdown.
  expect(parse(['later', '1d'], ['sees', '8 days'])).toHaveLength(1);
  expect(() => parseJourneys('[')).toThrow(/^JOURNEYS_INVALID: not valid JSON/);
  expect(() => parseJourneys('{}')).toThrow(/expected a list/);
});

test('an answer behind the press that it is for comes before it', () => {
  const [rename, answer, sees] = [
    ['press', 'Rename'],
    ['answer', 'Tea'],
    ['sees', 'Tea'],
  ];
  const sorted = [answer, rename, sees];
  expect(parse(rename, answer, sees)[0]?.steps).toEqual(sorted);
  expect(parse(...sorted)[0]?.steps).toEqual(sorted);
  // This one is for the second press.
  expect(parse(rename, ...sorted)[0]?.steps).toEqual([rename, ...sorted]);
  // The author writes all of them like that.
  const inAll = (steps: unknown[]) => [...steps, ...steps, sees, ['repeat', 2, steps], sees];
  expect(parse(...inAll([rename, answer]))[0]?.steps).toEqual(inAll([answer, rename]));
});
