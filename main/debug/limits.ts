const MIN_TIMEOUT_MS = 100;
const MAX_TIMEOUT_MS = 120_000;

/** Numbers from the model may be anything: what is no finite number takes the default. */
export function clampInt(value: unknown, fallback: number, min: number, max: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback;
  return Math.max(min, Math.min(Math.floor(value), max));
}

export function clampMs(value: unknown, fallback: number): number {
  return Number(value) < 0 ? fallback : clampInt(value, fallback, MIN_TIMEOUT_MS, MAX_TIMEOUT_MS);
}
