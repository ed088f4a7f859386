import { afterEach, expect, test, vi } from 'vitest';
import { explainModelFailure } from '../../../../contracts/engine/model-failure.ts';
import { newMessageId } from '../../../store/chat/message.ts';
import { t } from '../../../store/translate.ts';
import { reportError } from './error-report.ts';
import { matchKnownError } from './known-errors.ts';

afterEach(() => vi.unstubAllGlobals());

test('an error is explained by its code, or else by its text', () => {
  const cases: [string, string | undefined, string | undefined][] = [
    ['no key', 'authentication_error', 'The model service needs a valid API key.'],
    ['x', 'safety_valve_exceeded', 'The task grew too long and was stopped'],
    ['Error 429', 'unheard_of', 'The model service takes no more requests at the moment.'],
    ['temperature: only 1 is allowed', undefined, 'The model refuses the temperature setting'],
    ['ENOSPC: no space left on device, write', undefined, 'The disk is full'],
    ['constructor', 'constructor', undefined],
  ];
  for (const [text, code, title] of cases) {
    const known = matchKnownError(text, code);
    expect(known && t(known.title), text).toBe(title);
  }
});

test('a busy service that names a time is not to be tried again in a few minutes', () => {
  const explain = (resetAfterSec?: number) =>
    explainModelFailure('Slow down', 'rate_limit_error', 'en', resetAfterSec);
  expect(explain()).toMatch('Try again in a few minutes.');
  expect(explain(60)).toBe(explain());
  vi.useFakeTimers({ now: new Date(2026, 0, 31, 23, 30) });
  expect(explain(7200)).toMatch(/again from Feb 1, 2026, 1:30\sAM\. To go on now/);
  vi.useRealTimers();
});

test('an error is reported once, and never from a stored conversation', () => {
  const logRuntimeError = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('desktopAPI', { logRuntimeError });
  vi.stubGlobal('window', globalThis);
  const shown = {
    error: 'ByteString',
    code: undefined,
    appId: 'a',
    title: '',
    hint: '',
  };
  const id = newMessageId();
  reportError(id, shown);
  reportError(id, shown);
  reportError('msg-lk2j3h-1', shown);
  reportError('hist-session-1', shown);
  expect(logRuntimeError.mock.calls).toEqual([
    ['a', expect.objectContaining({ category: 'product_error', severity: 'error' })],
  ]);
});
