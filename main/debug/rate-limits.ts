// A sliding window for each channel and app, shared by all transports.
import type { DebugFailure } from '../../contracts/debug/error-codes.ts';

const DEBUG_RATE_LIMITS = {
  check: { windowMs: 60_000, maxCalls: 60 },
  inspect: { windowMs: 60_000, maxCalls: 60 },
  simulate: { windowMs: 60_000, maxCalls: 30 },
};

export type LimitedChannel = keyof typeof DEBUG_RATE_LIMITS;

const buckets = new Map<string, number[]>();

/** Counts the call, or returns the refusal without counting it. */
export function checkRateLimit(
  channel: LimitedChannel,
  appId: string,
  // Not the time of day: after the clock was set back, a full window would last that much longer.
  now = performance.now(),
): DebugFailure | undefined {
  const { windowMs, maxCalls } = DEBUG_RATE_LIMITS[channel];
  const key = `${channel}:${appId}`;
  const times = (buckets.get(key) ?? []).filter((time) => time >= now - windowMs);
  if (times.length >= maxCalls)
    return rateLimitResponse(channel, Math.max(1, (times[0] ?? now) + windowMs - now));
  buckets.set(key, [...times, now]);
  return undefined;
}

function rateLimitResponse(channel: LimitedChannel, retryAfterMs: number): DebugFailure {
  const seconds = Math.ceil(retryAfterMs / 1000);
  const msg = `debug.${channel} rate-limited; retry after ${seconds}s`;
  const nextActions = [
    `Wait ${seconds}s before retrying debug.${channel}`,
    'Batch multiple steps in a single call instead of rapid-fire',
  ];
  return {
    ok: false,
    error: { errorCode: 'RATE_LIMITED', severity: 'warn', msg, nextActions, retryAfterMs },
  };
}
