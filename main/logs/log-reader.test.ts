import { expect, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { type JsonlTailOptions, parseJsonlContent, readJsonlTail } from './log-reader.ts';

const ts = (day: number) => `2026-05-${String(day).padStart(2, '0')}T00:00:00Z`;
const lines = (count: number) =>
  Array.from({ length: count }, (_, n) => `{"n":${n + 1}}\n`).join('');

test('a reader gets the newest complete entries', async () => {
  const dated = [ts(1), ts(2), ts(3), undefined].map((ts) => JSON.stringify({ ts })).join('\n');
  const cases: [string, JsonlTailOptions | undefined, number][] = [
    [`${lines(3)}[4]\n5\n\n{"n":6`, undefined, 3],
    [lines(60), undefined, 50],
    [lines(600), { n: 1_000 }, 500],
    [lines(60), { n: 2.7 }, 2],
    [lines(60), { n: -5 }, 0],
    [lines(60), { n: Number.NaN }, 50],
    [dated, { since: ts(2) }, 2],
    [dated, { since: Date.parse(ts(3)) }, 1],
    [dated, { since: 'yesterday' }, 4],
    // Only the last 2,000 lines are examined.
    [`{"ts":"${ts(9)}"}\n${lines(2_000)}`, { since: ts(1) }, 0],
  ];
  for (const [text, options, count] of cases) {
    expect(parseJsonlContent(text, options), JSON.stringify(options)).toHaveLength(count);
  }
  expect(parseJsonlContent(lines(9), { n: 2 })).toEqual([{ n: 8 }, { n: 9 }]);

  await useTemporaryUserData();
  expect(await readJsonlTail('new.app', 'lifecycle')).toEqual([]);
});
