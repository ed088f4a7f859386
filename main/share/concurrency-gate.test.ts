import { expect, test } from 'vitest';
import { createConcurrencyGate } from './concurrency-gate.ts';

test('permits are capped per app and per host, and each is given back once', () => {
  const gate = createConcurrencyGate({ hostLimit: 3 });
  gate.setAppLimit('a', 2);
  const acquire = (...appIds: string[]) => appIds.map((appId) => gate.tryAcquire(appId));
  const permits = acquire('a', 'a', 'a', 'b', 'b');
  expect(permits.map(Boolean)).toEqual([true, true, false, true, false]);
  permits[0]?.release();
  permits[0]?.release();
  expect(acquire('a', 'b').map(Boolean)).toEqual([true, false]);
});
