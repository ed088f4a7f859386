import { expect, test } from 'vitest';
import { flagsFrom } from './flags.ts';

test('the environment overrides known flags only, and the last pair wins', () => {
  const defaults = flagsFrom();
  const cases: [string, Partial<typeof defaults>][] = [
    ['', {}],
    [' RUNTIME_MONITOR = true ,,', { RUNTIME_MONITOR: true }],
    ['RUNTIME_MONITOR=TRUE,FILE_BROKER=', { FILE_BROKER: false }],
    ['runtime_monitor=1,RUNTIME_MONITOR,=1,toString=1,NEW=1', {}],
    ['FILE_BROKER=0,FILE_BROKER=1,SILENT_COMPILE_LOOP=1=0', { SILENT_COMPILE_LOOP: true }],
    ['CONSOLE_CAPTURE_LEVEL=verbose', { CONSOLE_CAPTURE_LEVEL: 'verbose' }],
  ];
  for (const [text, changed] of cases) {
    expect(flagsFrom(text), text).toEqual({ ...defaults, ...changed });
  }
});
