import { expect, test } from 'vitest';
import {
  type GracefulFlushDeps,
  INTERRUPTED_BY_MERGE_MARKER,
  runGracefulFlush,
  wrapPartialAsInterrupted,
} from './graceful-flush.ts';

const fail = () => Promise.reject(new Error('gone'));

test('the flush waits for the worker, saves its reply and never fails', async () => {
  const emitted: string[] = [];
  let polls = 0;
  const working: GracefulFlushDeps = {
    abortWorker: async () => {},
    // Fails, is busy, then idle.
    isWorkerIdle: async () => (++polls === 1 ? fail() : polls > 2),
    getPartialMessage: async () => 'hello <partial>',
    notifyUiPartialMessage: async (appId, text) => emitted.push(appId, text),
  };
  const failing = { abortWorker: fail, isWorkerIdle: async () => false, getPartialMessage: fail };
  const cases: [GracefulFlushDeps, [idle: boolean, partial: boolean], string][] = [
    [working, [true, true], 'abort_sent waiting_idle done'],
    [failing, [false, false], 'abort_failed waiting_idle partial_capture_failed done'],
    [
      { ...working, notifyUiPartialMessage: fail },
      [true, true],
      'abort_sent waiting_idle notify_failed done',
    ],
    [
      { ...working, getPartialMessage: async () => '' },
      [true, false],
      'abort_sent waiting_idle done',
    ],
  ];
  for (const [deps, [idleReached, partialCaptured], expected] of cases) {
    const events: string[] = [];
    const result = await runGracefulFlush('app', deps, {
      minWaitMs: 20,
      maxWaitMs: idleReached ? 60_000 : 60,
      pollIntervalMs: 5,
      onEvent: ({ type }) => events.push(type),
    });
    expect(result).toMatchObject({ idleReached, partialCaptured });
    expect(result.elapsedMs).toBeGreaterThanOrEqual(idleReached ? 20 : 60);
    expect(events.join(' ')).toBe(expected);
  }
  expect(emitted).toEqual(['app', 'hello <partial>']);
});

test('a saved partial reply is marked and its markup is escaped', () => {
  const text = wrapPartialAsInterrupted(`--><script>x("a & b's")</script>`, 'en');
  expect(text.startsWith(INTERRUPTED_BY_MERGE_MARKER)).toBe(true);
  expect(text).toContain('session interrupted by merge');
  expect(text).toContain('--&gt;&lt;script&gt;x(&quot;a &amp; b&#x27;s&quot;)&lt;/script&gt;');
  expect(wrapPartialAsInterrupted('')).toContain('会话因合并中断');
});
