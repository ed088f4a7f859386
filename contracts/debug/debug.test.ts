import { expect, test } from 'vitest';
import { formatStreamCursor, parseStreamCursor } from './cursor.ts';
import { buildErrorAsDoc, validateErrorAsDoc } from './error-as-doc.ts';
import type { FieldIssue } from './field-issues.ts';
import { validateRefEnvelope } from './refs.ts';
import { validateSettleOptions } from './settle.ts';

test('validation names every bad field', () => {
  const error = buildErrorAsDoc({
    ruleId: 'R',
    errorCode: 'E',
    nextActions: ['Fix it'],
    loopGuard: {},
  });
  const ref = { id: 'a', type: 'b', bytes: 0, sha256: 'A'.repeat(63) };
  const cases: [FieldIssue[], string[]][] = [
    [validateErrorAsDoc(error), []],
    [
      validateErrorAsDoc({ ...error, severity: 'fatal', docContent: '中'.repeat(683) }),
      ['severity', 'docContent'],
    ],
    [
      validateErrorAsDoc({ ...error, nextActions: ['a', '', 'a', 'a'.repeat(401)] }),
      ['nextActions', 'nextActions[1]', 'nextActions[3]'],
    ],
    [validateRefEnvelope({ inline: null }), []],
    [validateRefEnvelope({}), ['<root>']],
    [validateRefEnvelope({ ref }), ['ref.sha256']],
    [validateSettleOptions({ overallTimeoutMs: 501 }), []],
    [validateSettleOptions({ idleNetworkMs: 4000 }), ['overallTimeoutMs']],
  ];
  for (const [issues, fields] of cases) expect(issues.map(({ field }) => field)).toEqual(fields);
});

test('a cursor survives a round trip, and a malformed one parses to nothing', () => {
  expect(parseStreamCursor(formatStreamCursor('r', 'main', 7))).toEqual({
    run_id: 'r',
    stream: 'main',
    seq: 7,
  });
  expect(() => formatStreamCursor('r', 'a:b', 7)).toThrow('Invalid stream');
  for (const text of ['r::7', 'r:main', 'r:main:-1', 'a:b:c:1'])
    expect(parseStreamCursor(text)).toBeUndefined();
});
