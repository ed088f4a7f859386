import { expect, test, vi } from 'vitest';
import { LeaseHeldError, LeaseManager } from './leases.ts';
import { RepairQueue } from './repair-queue.ts';

const minute = 60_000;

test('a lease keeps others out until it is released or expires', () => {
  const leases = new LeaseManager();
  const first = leases.acquire('foo/bar', { owner: 'cli' }, 0);
  expect(first).toMatchObject({ appId: 'foo_bar', expiresAt: 2 * minute, owner: 'cli' });
  expect(first.leaseId).toMatch(/^[0-9a-f]{64}$/);
  expect(() => leases.acquire('foo_bar', {}, 1)).toThrow(LeaseHeldError);
  expect(leases.renew('foo_bar', 'stranger', 1, 1)).toEqual({
    ok: false,
    reason: 'lease_mismatch',
  });
  expect(leases.release('foo_bar', 'stranger')).toEqual({ ok: false, reason: 'lease_mismatch' });

  // The time to live is kept between 30 s and 10 min.
  const ends: [number | undefined, number][] = [
    [1, 30_000],
    [3_600_000, 600_000],
    [Number.NaN, 120_000],
    [45_000.9, 45_000],
  ];
  for (const [ttlMs, expiresAt] of ends) {
    expect(leases.renew('foo_bar', first.leaseId, ttlMs, 0)).toMatchObject({
      lease: { expiresAt },
    });
  }
  expect(leases.isLocked('foo_bar', 44_999)).toBe(true);
  expect(leases.renew('foo_bar', first.leaseId, 1, 45_000)).toEqual({
    ok: false,
    reason: 'expired',
  });
  expect(leases.renew('foo_bar', first.leaseId)).toEqual({ ok: false, reason: 'no_lease' });

  vi.spyOn(console, 'log').mockReturnValueOnce();
  for (const [appId, at] of [
    ['a', 0],
    ['b', 0],
    ['c', minute],
  ] as const)
    leases.acquire(appId, {}, at);
  expect(leases.gc(2 * minute)).toBe(2);
  expect(leases.listActive(2 * minute).map(({ appId }) => appId)).toEqual(['c']);
  leases.releaseAll();
  expect(leases.listActive(0)).toEqual([]);
  leases.acquire('a', {}, 60 * minute);
  expect(leases.isLocked('a', 0), 'the clock was set back').toBe(false);
});

test('repairs start one at a time, rate-limited, and never under a lease', () => {
  const leases = new LeaseManager();
  const queue = new RepairQueue((appId, now) => leases.inspect(appId, now));
  const refusal = (appId: string, signature: string, now: number) => {
    const decision = queue.decide(appId, signature, now);
    return decision.allow
      ? 'allowed'
      : `${decision.reason} until ${decision.nextEligibleAt / minute}`;
  };
  const repair = (appId: string, signature: string, at: number, outcome: 'resolved' | 'failed') => {
    queue.markStarted(appId, signature, at);
    queue.markCompleted(appId, signature, outcome);
  };

  queue.markStarted('a', 's', 0);
  expect(refusal('b', 'other', 0)).toBe('global_busy until 0.5');
  leases.acquire('a', {}, 0);
  expect(refusal('a', 's', 0)).toBe('external_lease_held until 2');
  queue.markCompleted('a', 's', 'failed');
  // Each failure in a row makes the wait longer, for the same error in every app.
  expect(refusal('b', 's', 6 * minute - 1)).toBe('cooldown until 6');
  expect(refusal('b', 's', 6 * minute)).toBe('allowed');
  repair('b', 's', 0, 'failed');
  expect(refusal('b', 's', minute)).toBe('cooldown until 7');
  repair('c', 's', 0, 'failed');
  repair('d', 's', 0, 'failed');
  expect(refusal('b', 's', minute)).toBe('cooldown until 9');
  repair('e', 's', 0, 'resolved');
  expect(refusal('b', 's', minute)).toBe('cooldown until 5');

  for (const start of [0, 10, 20]) repair('f', `${start}`, start * minute, 'resolved');
  expect(refusal('f', 'new', 30 * minute)).toBe('hourly_cap until 60');
  expect(refusal('f', 'new', 60 * minute)).toBe('allowed');

  // A mismatched completion still frees the queue.
  const warn = vi.spyOn(console, 'warn').mockReturnValueOnce();
  queue.markStarted('a', 'x', 0);
  queue.markCompleted('b', 'y', 'resolved');
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('running=a::x, got b::y'));
  expect(refusal('b', 'y', 0)).toBe('allowed');
});
