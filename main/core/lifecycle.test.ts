import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { Lifecycle } from './lifecycle.ts';
import { setQuitting } from './quitting.ts';

test('steps are awaited in order, survive failures, and hand over their disposers', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const events: string[] = [];
  const start = (name: string) => () => {
    events.push(`start ${name}`);
    return () => events.push(`stop ${name}`);
  };
  const lifecycle = new Lifecycle();
  await lifecycle.run([
    { name: 'recovery', start: () => nextTurn().then(start('recovery')) },
    { name: 'endless', start: () => new Promise<void>(() => {}), inBackground: true },
    { name: 'broken', start: () => Promise.reject(new Error('broken')) },
    { name: 'engine', start: start('engine'), stop: 'engine' },
    { name: 'window', start: start('window') },
    { name: 'quit during start-up', start: setQuitting },
    { name: 'too late', start: start('too late') },
  ]);
  await lifecycle.dispose('engine', 'before-quit');
  lifecycle.disposeAtExit();
  expect(events).toEqual([
    'start recovery',
    'start engine',
    'start window',
    'stop engine',
    'stop window',
    'stop recovery',
  ]);
});
