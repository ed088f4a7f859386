import { afterEach, expect, test, vi } from 'vitest';
import type { ErrorSample } from '../../contracts/log-events.ts';
import { ErrorDebouncer, type FoldedError } from './error-debouncer.ts';
import { buildSignature, cleanStack, normalizeFrame, normalizeMessage } from './error-signature.ts';

afterEach(() => void vi.useRealTimers());

test('a repeating error is logged once a minute', () => {
  vi.useFakeTimers({ now: 0 });
  const folds: FoldedError[] = [];
  const debouncer = new ErrorDebouncer((fold) => {
    folds.push(fold);
    throw new Error('a failing writer loses nothing else');
  });
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const record = (rev: number) =>
    debouncer.record('app', rev, 'x', { kind: 'js_error', message: `rev ${rev}` });
  record(1);
  vi.advanceTimersByTime(59_000);
  record(2);
  vi.advanceTimersByTime(2_000);
  record(3);
  expect(folds).toEqual([
    {
      signature: 'x',
      kind: 'js_error',
      count: 2,
      first_seen: '1970-01-01T00:00:00.000Z',
      last_seen: '1970-01-01T00:00:59.000Z',
      sample: { kind: 'js_error', message: 'rev 1' },
      app_id: 'app',
      app_rev: 2,
    },
  ]);
  expect(debouncer.size()).toBe(1);
  vi.advanceTimersByTime(60_000);
  expect(folds.map(({ count }) => count)).toEqual([2, 1]);
  warn.mockRestore();
});

test('an error is identified by its message and its first stack frames', () => {
  const stack = [
    'TypeError: broken at 12:30',
    '    at run (chrome-extension://abc/x.js:1:1)',
    '    at foo (http://127.0.0.1:4000/apps/x/index.html:423:12)',
    '    at <anonymous>:10:2',
    '    at blob:http://host/0f8fad5b-d9cb-469f-a165-70867728950e:11:3',
    '    at last (file:///x/y.js:1:1)',
  ].join('\n');
  const csp: ErrorSample = { kind: 'csp_violation', message: '' };
  const cases: [ErrorSample, string][] = [
    [
      { kind: 'js_error', message: " id 1234567 'abcd' 'ab' ", stack },
      "js_error|id #num '#' 'ab'|at foo (index.html:421:12) at <anonymous>:1:2 at blob:#uuid:11:3|rev7",
    ],
    [{ kind: 'promise_rejection', message: 'no' }, 'promise_rejection|no||rev7'],
    [{ ...csp, blockedURL: 'inline' }, 'csp|?|inline|?'],
    [
      { ...csp, directive: 'img-src', blockedURL: 'https://a.io:8443/x', resourceType: 'image' },
      'csp|img-src|a.io:8443|image',
    ],
  ];
  for (const [sample, signature] of cases) expect(buildSignature(sample, 7)).toBe(signature);
  expect(normalizeFrame('at x (file:///Users/x/my/index.html:423:12)')).toBe(
    'at x (index.html:421:12)',
  );
  expect(normalizeMessage('123456789 "abcd" 12345')).toBe('#hash "#" 12345');
});

test('a cleaned stack keeps its header and notes when most frames were filtered', () => {
  const own = Array.from({ length: 4 }, (_, line) => `    at f (index.html:${line}:1)`);
  const foreign = '    at g (chrome-devtools://x:1:1)';
  const marker = '    [stack cleaned — some frames filtered as internal]';
  expect(cleanStack([...own, foreign].join('\n'))).toBe(own.join('\n'));
  expect(cleanStack(`Error: node:x\n${foreign}`)).toBe(`Error: node:x\n${marker}`);
  expect(cleanStack('Error: x')).toBe('Error: x');
});
