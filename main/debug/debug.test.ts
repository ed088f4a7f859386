import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Patch } from '../../contracts/debug/preview.ts';
import type { FetchedRef } from '../../contracts/debug/refs.ts';
import type { DocResult } from '../../contracts/debug/rule-docs.ts';
import type { DebugTriggerPayload } from '../../contracts/ipc/debug.ts';
import { cpuMsOf } from '../../testing/cpu-time.ts';
import { RepairQueue } from '../logs/repair-queue.ts';
import { DebugTrigger } from './auto-trigger.ts';
import { previewPatch } from './preview.ts';
import { checkRateLimit } from './rate-limits.ts';
import { piiRedact, piiRedactValue } from './redact.ts';
import { MAX_FETCH_BYTES, RefStore } from './ref-store.ts';
import { resolveRuleDoc } from './rule-docs.ts';

const folder = mkdtempSync(join(tmpdir(), 'debug-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('redaction replaces personal data and credentials, and leaves other text alone', () => {
  const secret = '[SECRET_REDACTED]';
  const cases: [unknown, unknown][] = [
    ['card 4111 1111 1111 1111 ok', 'card [CARD_REDACTED] ok'],
    ['123456789 or 1234567890', '[SSN_REDACTED] or [PHONE_REDACTED]'],
    ['auth: Bearer abc next', `${secret} next`],
    ['Authorization: Bearer abc', 'Authorization: Bearer [TOKEN_REDACTED]'],
    ['got eyJhbG.eyJzd.sig', 'got [JWT_REDACTED]'],
    ['sent {"password":"a b"}', `sent {"${secret}}`],
    ['sent {"password":"a\\" b"}', `sent {"${secret}}`],
    [
      '{ "accessToken": "abc", "to": "a@b.co" }',
      `{"accessToken":"${secret}","to":"[EMAIL_REDACTED]"}`,
    ],
    [
      { client_ip: '10.0.0.1', version: '10.0.0.1', author: 'Ann' },
      { client_ip: '[IP_REDACTED]', version: '10.0.0.1', author: 'Ann' },
    ],
  ];
  for (const [value, redacted] of cases) expect(piiRedactValue(value)).toEqual(redacted);
});

test('hostile text cannot make redaction slow', () => {
  const texts = ['a.', 'eyJ', 'a@', '-----BEGIN A-----'].map((piece) => piece.repeat(100_000));
  expect(cpuMsOf(() => texts.map((text) => piiRedact(text)))).toBeLessThan(5_000);
});

test('stored evidence can be read whole, in pieces, after a restart', () => {
  const run = join(folder, 'run');
  const image = `data:${'a'.repeat(2.5 * MAX_FETCH_BYTES)}`;
  const imageId = new RefStore(run).storeScreenshot(image).ref.id;
  const listId = new RefStore(run).store(['中'.repeat(MAX_FETCH_BYTES), 'small'], 'console').ref.id;
  const fetch = (id: string, offset: number) =>
    new RefStore(run).fetch(id, { slice: { offset } }) as FetchedRef;

  let text = '';
  for (let hasMore = true; hasMore; ) {
    const piece = fetch(imageId, text.length);
    text += String(piece.data).replace(/…$/, '');
    hasMore = piece.hasMore;
  }
  expect(text).toBe(image);
  expect(fetch(listId, 0)).toMatchObject({ data: [expect.stringMatching(/中…$/)], hasMore: true });
  expect(fetch(listId, 1)).toMatchObject({ data: ['small'], hasMore: false });
});

test('a rule document is paged at character boundaries, and its id names no other file', () => {
  const text = '中'.repeat(3_000);
  writeFileSync(join(folder, 'LONG.md'), text);
  const read = (ruleId: string, page = '0') =>
    resolveRuleDoc({ ruleId, page }, pathToFileURL(`${folder}/`)) as DocResult;
  const first = read('LONG');
  expect(first.content + read('LONG', first.nextPage).content).toBe(text);
  expect(read('LONG', '01')).toMatchObject({ errorCode: 'DOC_LEVEL_UNKNOWN' });
  expect(read('./LONG')).toMatchObject({ errorCode: 'DOC_RULE_NOT_FOUND' });
});

test('a preview rates a patch, and offers to delete only what it inserts', () => {
  const cases: [Patch, object][] = [
    [{ js: 'eval(x)' }, { ok: false, risk: 'high' }],
    [{ js: 'localStorage.clear()' }, { ok: true, risk: 'mid' }],
    [{ selector: 'body' }, { ok: true, risk: 'high', suggested_rollback: undefined }],
    [
      { type: 'insert', selector: '#m', html: '<p id="m" class="a b">', css: '.a{}' },
      { risk: 'low', affected_selectors: ['.a', '#m', '.b'], suggested_rollback: { target: '#m' } },
    ],
  ];
  for (const [patch, result] of cases) {
    expect({
      suggested_rollback: undefined,
      ...previewPatch({ patch, dry_run: true }),
    }).toMatchObject(result);
  }
});

test('a full window refuses only its own channel and app, until its oldest call has left it', () => {
  for (let call = 0; call < 30; call++) checkRateLimit('simulate', 'a', 0);
  expect(checkRateLimit('simulate', 'a', 60_000)?.error.retryAfterMs).toBe(1);
  expect(checkRateLimit('check', 'a', 1) ?? checkRateLimit('simulate', 'b', 1)).toBeUndefined();
  expect(checkRateLimit('simulate', 'a', 60_001)).toBeUndefined();
});

test('a full window ends on time although the clock was set back meanwhile', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  for (let call = 0; call < 30; call++) checkRateLimit('simulate', 'c');
  vi.setSystemTime(Date.now() - 86_400_000);
  vi.advanceTimersByTime(60_001);
  expect(checkRateLimit('simulate', 'c')).toBeUndefined();
});

test('a fatal or repeated error starts one repair at a time; a report or the watchdog ends it', () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 9) });
  onTestFinished(() => void vi.useRealTimers());
  const sent: DebugTriggerPayload[] = [];
  const trigger = new DebugTrigger(
    new RepairQueue(() => undefined),
    (payload) => sent.push(payload) > 0,
  );
  const report = (message: string, count: number) =>
    trigger.observe({
      app_id: 'a',
      app_rev: 1,
      signature: message,
      kind: 'js_error',
      count,
      first_seen: '',
      last_seen: '',
      sample: { kind: 'js_error', message },
    });

  report('rare', 2);
  report('x is not defined', 1);
  report('while busy', 3);
  trigger.complete('x is not defined', 'resolved');
  report('repeated', 3);
  vi.advanceTimersByTime(300_000);
  report('after the watchdog', 3);
  expect(sent.map(({ attempt, error }) => `${attempt} ${error.message}`)).toEqual([
    '1 x is not defined',
    '2 repeated',
    '3 after the watchdog',
  ]);
});
