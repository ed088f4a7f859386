import { expect, test } from 'vitest';
import { mergeStates } from './merge-states.ts';

test("one visitor's changes are applied to what others have saved", () => {
  const todo = (id: number, text: string) => ({ id, text });
  const cases: [base: unknown, mine: unknown, theirs: unknown, merged: unknown][] = [
    // New entries, at either end
    [['a'], ['a', 'b'], ['a', 'c'], ['a', 'b', 'c']],
    [['a'], ['b', 'a'], ['a', 'c'], ['b', 'a', 'c']],
    [undefined, ['b'], ['a'], ['b', 'a']],
    // One is removed, one is added; one is removed here and changed there
    [['a', 'b'], ['b'], ['a', 'b', 'c'], ['b', 'c']],
    [[todo(1, 'x')], [], [todo(1, 'y')], []],
    [
      [todo(1, 'x'), todo(2, 'x')],
      [todo(1, 'x'), todo(2, 'mine')],
      [todo(1, 'theirs'), todo(2, 'x'), todo(3, 'x')],
      [todo(1, 'theirs'), todo(2, 'mine'), todo(3, 'x')],
    ],
    [
      ['ok', 'ok'],
      ['ok', 'ok', 'ok'],
      ['ok', 'ok', 'no'],
      ['ok', 'ok', 'ok', 'no'],
    ],
    // Two votes, and two people of one name
    [['no'], ['no', 'ok'], ['no', 'ok'], ['no', 'ok', 'ok']],
    [[], [{ name: 'Leo' }], [{ name: 'Leo' }], [{ name: 'Leo' }, { name: 'Leo' }]],
    // The same entry, by its id or since both have changed it alike
    [[], [todo(1, 'x')], [todo(1, 'x')], [todo(1, 'x')]],
    [[{ a: 1 }], [{ a: 2 }], [{ a: 2 }], [{ a: 2 }]],
    // A board, and coordinates
    [
      ['', '', ''],
      ['X', '', ''],
      ['', '', 'O'],
      ['X', '', 'O'],
    ],
    [
      [1, 20],
      [5, 20],
      [1, 30],
      [5, 30],
    ],
    // Votes, and a setting
    [{ votes: 4 }, { votes: 5 }, { votes: 6 }, { votes: 7 }],
    [{ votes: {} }, { votes: { zoo: 1 } }, { votes: { zoo: 5 } }, { votes: { zoo: 6 } }],
    [{}, { zoo: 0 }, { lake: 1 }, { zoo: 0, lake: 1 }],
    [{ size: 20 }, { size: 25 }, { size: 22 }, { size: 25 }],
    // A free seat, and one that is given to somebody else
    [
      { 1: '' },
      { 1: 'mine', 2: 'mine' },
      { 1: 'theirs', 2: 'theirs' },
      { 1: 'theirs', 2: 'theirs' },
    ],
    // Two bookings of one seat, and two answers for one day
    [
      [],
      [{ id: 1, who: 'Mia', phone: '55' }],
      [{ id: 1, who: 'Leo', phone: '' }],
      [{ id: 1, who: 'Leo', phone: '' }],
    ],
    [
      [],
      [{ id: 1, mia: 'yes', leo: '' }],
      [{ id: 1, mia: '', leo: 'yes' }],
      [{ id: 1, mia: 'yes', leo: 'yes' }],
    ],
    // Two lists for one day
    [
      {},
      { monday: { begun: '9:01', tasks: ['mine'] } },
      { monday: { begun: '9:00', tasks: ['theirs'] } },
      { monday: { begun: '9:00', tasks: ['mine', 'theirs'] } },
    ],
    [
      null,
      { title: 'mine', mia: 1 },
      { title: 'theirs', leo: 1 },
      { title: 'theirs', leo: 1, mia: 1 },
    ],
    [{ 1: null }, { 1: { row: 1 } }, { 1: { row: 1, by: 'b' } }, { 1: { row: 1, by: 'b' } }],
    [{ 1: 'old' }, { 1: 'mine' }, { 1: 'theirs' }, { 1: 'mine' }],
    [{ a: 1, b: 1 }, { b: 1 }, { a: 1, b: 2, c: 3 }, { b: 2, c: 3 }],
  ];
  for (const [base, mine, theirs, merged] of cases) {
    expect(mergeStates(base, mine, theirs), JSON.stringify([base, mine, theirs])).toEqual(merged);
  }
});
