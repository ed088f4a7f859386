// Stops an app from sweeping the LAN. Its state outlives views: a reload must not end a cooldown.
const RATE_LIMIT_CONSTANTS = {
  WINDOW_MS: 30_000,
  COOLDOWN_MS: 300_000,
  UNIQUE_HOST_THRESHOLD: 16,
} as const;
const { WINDOW_MS, COOLDOWN_MS, UNIQUE_HOST_THRESHOLD } = RATE_LIMIT_CONSTANTS;

type RateLimitDecision =
  | { allowed: true }
  | {
      allowed: false;
      reason: 'SCAN_DETECTED' | 'COOLDOWN_ACTIVE';
      cooldownSecondsRemaining: number;
    };

const lanes = new Map<string, { lastTouched: Map<string, number>; cooldownEnd: number }>();

export function checkAndRecord(
  appId: string,
  host: string,
  laneName: 'unicast' | 'broadcast' = 'unicast',
  // Not the time of day: after the clock was set back, a cooldown would last that much longer.
  now = performance.now(),
): RateLimitDecision {
  const key = `${laneName} ${appId}`;
  const lane = lanes.get(key) ?? { lastTouched: new Map<string, number>(), cooldownEnd: 0 };
  lanes.set(key, lane);
  const refuse = (reason: 'SCAN_DETECTED' | 'COOLDOWN_ACTIVE') => ({
    allowed: false,
    reason,
    cooldownSecondsRemaining: Math.ceil((lane.cooldownEnd - now) / 1000),
  });
  if (lane.cooldownEnd > now) return refuse('COOLDOWN_ACTIVE');
  for (const [one, time] of lane.lastTouched)
    if (time < now - WINDOW_MS) lane.lastTouched.delete(one);
  if (lane.lastTouched.set(host, now).size < UNIQUE_HOST_THRESHOLD) return { allowed: true };
  lane.lastTouched.clear();
  lane.cooldownEnd = now + COOLDOWN_MS;
  return refuse('SCAN_DETECTED');
}
