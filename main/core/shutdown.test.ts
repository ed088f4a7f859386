import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createShutdown, type Disposal } from './shutdown.ts';

let lines: string[];
beforeEach(() => {
  lines = [];
  for (const method of ['log', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation((...args) => void lines.push(args.join(' ')));
  }
});
afterEach(() => vi.restoreAllMocks());

function record(): { calls: string[]; disposals: Disposal[] } {
  const calls: string[] = [];
  const disposals: Disposal[] = [
    { label: 'throws', dispose: () => Promise.reject(new Error('no')) },
    { label: 'not built' },
    {
      label: 'throws at once',
      dispose: () => {
        throw new Error('at once');
      },
    },
    { label: 'quit only', dispose: () => calls.push('quit only'), isForQuitOnly: true },
    { label: 'engine', dispose: (road) => calls.push(`engine ${road}`) },
  ];
  return { calls, disposals };
}

test('a quit runs every disposal, whatever fails, and may be repeated', () => {
  const { calls, disposals } = record();
  const { onBeforeQuit } = createShutdown(disposals);
  onBeforeQuit();
  onBeforeQuit();
  const once = ['quit only', 'engine before-quit'];
  expect(calls).toEqual([...once, ...once]);
});

test('an awaited shutdown runs once, ends at its cap, and the quit after it disposes nothing', async () => {
  const { calls, disposals } = record();
  const stuck: Disposal = { label: 'stuck', dispose: () => new Promise(() => {}) };
  const { awaitFullShutdown, onBeforeQuit } = createShutdown([stuck, ...disposals]);
  await Promise.all([awaitFullShutdown(50), awaitFullShutdown(2000)]);
  onBeforeQuit();
  expect(calls).toEqual(['engine awaitFullShutdown']);
  expect(lines.map((line) => line.replace(/\d+ms/g, 'Nms'))).toEqual([
    '[shutdown] graceful shutdown starting…',
    '[shutdown] throws at once rejected: at once',
    '[shutdown] throws rejected: no',
    '[shutdown] engine done (Nms)',
    '[shutdown] timeout Nms reached — proceeding to quit anyway',
    '[shutdown] graceful shutdown finished in Nms',
    '[before-quit] graceful shutdown in progress/done, skipping sync cleanup',
  ]);
});

test('an awaited shutdown does not wait for its cap when all is done', async () => {
  // Waiting for this cap would exceed the test's own time limit.
  await createShutdown(record().disposals).awaitFullShutdown(3_600_000);
  expect(lines.join()).not.toContain('timeout');
});
