import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { withContainerLock } from './container-lock.ts';

test('work on one app runs in request order, continues after failures, and never overlaps', async () => {
  const events: string[] = [];
  const step = (appId: string, name: string, fails = false) =>
    withContainerLock(appId, async () => {
      events.push(`${name} starts`);
      await nextTurn();
      // The lock is reentrant.
      await withContainerLock(appId, () => events.push(`${name} ends`));
      if (fails) throw new Error(name);
    });

  // Both ids name one container.
  await Promise.allSettled([step('a/b', '1', true), step('a_b', '2'), step('A_b', '3')]);
  expect(events.join(', ')).toBe('1 starts, 1 ends, 2 starts, 2 ends, 3 starts, 3 ends');
});

test('work left behind by a lock holder queues like any other, and other apps never wait', async () => {
  const { promise: gate, resolve: open } = Promise.withResolvers<void>();
  const events: string[] = [];
  let orphanedGroups: Promise<unknown> = Promise.resolve();
  await withContainerLock('app', () => {
    orphanedGroups = nextTurn().then(() =>
      withContainerLock('app', () => events.push('left behind')),
    );
  });
  const second = withContainerLock('app', () => gate.then(() => events.push('second')));
  await withContainerLock('other', () => events.push('other'));
  await nextTurn();
  open();
  await Promise.all([second, orphanedGroups]);
  expect(events).toEqual(['other', 'second', 'left behind']);
});
