import { expect, test } from 'vitest';
import { mergeStates } from '../../contracts/page-runtime/merge-states.ts';
import { applyChange, type Change, findChange } from './state-changes.ts';

test('a state is made out of an earlier one exactly, and what stays is not sent again', () => {
  const photo = (id: number) => String(id).repeat(1000);
  const entry = (id: number, isLiked = false) => ({ id, photo: photo(id), isLiked });
  const untitled = (id: number, isLiked = false) => ({ photo: photo(id), isLiked });
  const special = JSON.parse('{"__proto__":{"x":1},"2":0,"1":0,"toString":null}');
  const cases: [from: unknown, to: unknown][] = [
    // An entry is added, removed, changed or moved, and other fields change along with it.
    [
      { at: 1, list: [entry(1)], votes: 1 },
      { at: 2, list: [{ id: 3 }, entry(1)], votes: 2 },
    ],
    [
      { at: 1, list: [entry(1), entry(2), entry(3)] },
      { at: 2, list: [entry(1, true), entry(3, true)] },
    ],
    [
      [entry(1), entry(2), entry(3), { id: 4 }],
      [entry(3), entry(1, true), entry(2), { id: 5 }],
    ],
    [
      [untitled(1), untitled(2), untitled(3)],
      [untitled(1, true), untitled(2), untitled(3, true)],
    ],
    [
      [photo(1), photo(2), photo(3)],
      ['', photo(2), photo(3), ''],
    ],
    [
      ['a', 'a', 'b', entry(1), 'a'],
      ['a', 'b', 'b', 'a', entry(1), 'a', 'a'],
    ],
    // The order of names, and those that objects treat in a way of their own
    [
      { b: 1, a: photo(1) },
      { a: photo(1), b: 1 },
    ],
    [{ a: photo(1) }, { ...special, a: photo(1) }],
    [
      { ...special, a: photo(1) },
      { a: photo(1), ...special, toString: 1 },
    ],
    // Other kinds of values, and half a character
    [
      [1, [], {}, null, '😀', photo(1)],
      [null, {}, [], 0, '😁', photo(1)],
    ],
    [null, {}],
    [[], {}],
    [{ 0: 1 }, [1]],
    ['a', null],
  ];
  for (const [from, to] of cases) {
    const sent = JSON.stringify(findChange(from, to));
    expect(JSON.stringify(applyChange(from, JSON.parse(sent))), sent).toBe(JSON.stringify(to));
    expect(sent.length, sent).toBeLessThan(500);
    expect(findChange(to, structuredClone(to)), sent).toBe(undefined);
  }
});

test('a change that does not fit is refused, such as one that multiplies an entry', () => {
  const changes: unknown[] = [
    {
      parts: [
        [0, 1],
        [0, 1],
      ],
    },
    { parts: [[0, 1], { at: 0, change: { to: 1 } }] },
    { parts: [[0, 1e9]] },
    { parts: [{ at: 'map', change: { parts: [] } }] },
    {},
    undefined,
  ];
  for (const change of changes) {
    expect(() => applyChange(['a', 'b'], change as Change), JSON.stringify(change)).toThrow();
  }
});

test('to compare and merge long lists does not take the square of their length', () => {
  const base = Array.from({ length: 10_000 }, (_, id) => ({ id: `entry ${id}`, isDone: false }));
  const mine = [{ id: 'mine' }, ...base.slice(1), { id: 'last' }];
  const before = process.threadCpuUsage();
  findChange(base, mine.toReversed());
  expect(mergeStates(base, mine, [...base, { id: 'theirs' }])).toHaveLength(10_002);
  expect(process.threadCpuUsage(before).user).toBeLessThan(2_000_000);
});
