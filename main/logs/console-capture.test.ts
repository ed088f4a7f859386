import { afterEach, expect, test, vi } from 'vitest';
import {
  attachRendererConsoleCapture,
  installKivoagentStderrCapture,
  type PageConsoleMessage,
} from './console-capture.ts';

function recorder() {
  const lines: Record<string, unknown>[] = [];
  return { lines, appendJson: (record: object) => void lines.push({ ...record }) };
}

afterEach(() => vi.restoreAllMocks());

test('a page’s console is kept from the threshold level on, cut to a bounded length', () => {
  const writer = recorder();
  const listeners = new Set<(message: PageConsoleMessage) => void>();
  const page = {
    onConsoleMessage: (listener: (message: PageConsoleMessage) => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  const emit = (level: number, message: string) => {
    for (const listener of listeners) listener({ level, message, line: 42, sourceId: 'main.js' });
  };
  const dispose = attachRendererConsoleCapture(page, { writer, source: 'main-window' });
  emit(1, 'info is below the threshold');
  emit(Number.NaN, 'no level');
  emit(3, 'boom');
  emit(2, 'a'.repeat(4096));
  emit(2, 'a'.repeat(4097));
  dispose();
  dispose();
  emit(3, 'after dispose');

  expect(writer.lines[0]).toEqual({
    ts: expect.stringMatching(/Z$/),
    source: 'main-window',
    level: 'error',
    message: 'boom',
    line: 42,
    source_id: 'main.js',
  });
  expect(writer.lines.slice(1).map((line) => [line.level, String(line.message).length])).toEqual([
    ['warning', 4096],
    ['warning', 4096 + '…(truncated)'.length],
  ]);
});

test('tagged errors and warnings reach the agent stream, and installs nest', () => {
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const before = [console.error, console.warn, process.listenerCount('uncaughtException')];
  const [first, second] = [recorder(), recorder()];
  const disposeFirst = installKivoagentStderrCapture({ writer: first });
  const disposeSecond = installKivoagentStderrCapture({ writer: second });

  const circular: { self?: object } = {};
  circular.self = circular;
  console.error('plain text');
  console.error(42, '[kivoagent] not the first argument');
  console.error();
  console.warn('[kivoagent:cache] kept', { k: 1 }, circular, new Error('inner'));
  expect([first.lines.length, second.lines.length]).toEqual([1, 1]);
  const { args, ...line } = first.lines[0] as { args: string[] };
  expect(line).toMatchObject({
    level: 'warn',
    source: 'kivoagent',
    message: '[kivoagent:cache] kept',
  });
  expect(args[0]).toContain('k: 1');
  expect(args[1]).toContain('Circular');
  expect(args[2]).toMatch(/^Error: inner\n/);

  disposeSecond();
  console.error('[kivoagent] only the first install hears this');
  disposeFirst();
  console.error('[kivoagent] nobody hears this');
  expect([first.lines.length, second.lines.length]).toEqual([2, 1]);
  expect(printed).toHaveBeenCalledTimes(5);
  expect([console.error, console.warn, process.listenerCount('uncaughtException')]).toEqual(before);
});

test('fatal events are recorded whatever was thrown', () => {
  const writer = recorder();
  // The listeners are called directly: a real fatal event would end the test run.
  const dispose = installKivoagentStderrCapture({ writer });
  const listener = (name: string) =>
    process.listeners(name as 'exit').at(-1) as (v: unknown) => void;
  listener('uncaughtException')(new TypeError('boom'));
  listener('uncaughtException')('a text');
  listener('unhandledRejection')({ code: 7 });
  dispose();
  expect(writer.lines.map((line) => line.err)).toEqual([
    { name: 'TypeError', message: 'boom', stack: expect.stringContaining('boom') },
    { name: 'Error', message: 'a text', stack: '' },
    { name: 'UnhandledRejection', message: '{ code: 7 }', stack: expect.any(String) },
  ]);
});
