const MAX_RESPONSE_BYTES = 200 * 1024;

type FailureCode = 'INVALID_ARGS' | 'NOT_FOUND' | 'DB_ERROR' | 'ENGINE_NOT_READY' | 'ENGINE_ERROR';

export const failure = (error: string, code?: FailureCode) => ({
  ok: false as const,
  error,
  ...(code && { code }),
});

/** Drops items from the end, a quarter at a time, until their JSON fits into a reply. */
export function trimToBudget<T>(all: T[]) {
  let items = all;
  let bytes = Buffer.byteLength(JSON.stringify(items));
  while (bytes > MAX_RESPONSE_BYTES) {
    items = items.slice(0, Math.min(Math.ceil(items.length * 0.75), items.length - 1));
    bytes = Buffer.byteLength(JSON.stringify(items));
  }
  return { items, bytes, truncated: items.length < all.length };
}

/** A whole number from 1 to `max`; undefined for anything but a finite number. */
export function clampLimit(limit: unknown, max: number): number | undefined {
  if (typeof limit !== 'number' || !Number.isFinite(limit)) return undefined;
  return Math.min(max, Math.max(1, Math.floor(limit)));
}
