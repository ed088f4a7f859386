import { expect, test } from 'vitest';
import { onlyCalculates } from './calculation.ts';

test('a calculation reaches no file, program or module', () => {
  const free = [
    'for n, q in {"patatas": 600, "huevos": 4}.items():\n    print(n, q * 6 / 4)',
    'import math\nfrom datetime import date, timedelta\nprint(math.ceil(2.5), date(2026, 1, 1) + timedelta(3))',
    'from statistics import mean\nprices = [12.5, 9.99]\nprint(f"{mean(prices):.2f} €", sorted(prices)[0])',
  ];
  const others = [
    'print(open("a.txt").read())',
    'import os',
    'import math, os',
    'from math import __loader__',
    'from datetime import sys',
    '"".__class__.__mro__[1].__subclasses__()',
    '(x for x in []).gi_frame.f_builtins["op" + "en"]("a.txt")',
    'match (x for x in []):\n  case object(gi_frame=frame): print(frame)',
    'ｏｐｅｎ("a.txt")',
    '# coding: utf-7\n+AG8-pen("a.txt")',
    'print(getattr(1, "x"))',
  ];
  expect(free.filter((code) => !onlyCalculates(code))).toEqual([]);
  expect(others.filter(onlyCalculates)).toEqual([]);
});
