// Derives an app's health from its log of folded runtime errors.
import type { AppHealth, AppHealthStatus } from '../../contracts/log-events.ts';
import { isRecord } from '../../contracts/records.ts';

const maxLines = 500;
const hourMs = 3_600_000;
const dayMs = 86_400_000;
const degradedFrom = 3;
const crashedFrom = 10;
const crashFoldFrom = 5;

interface FoldLine {
  eventType: unknown;
  lastSeenMs: number;
  count: number | undefined;
  lastError: NonNullable<AppHealth['lastError']>;
}

export function healthFrom(runtimeErrors: string, now: number): AppHealth {
  const lines = runtimeErrors.split('\n').filter((line) => line.trim() !== '');
  const folds = lines.slice(-maxLines).flatMap((line) => parseFold(line) ?? []);
  const lastDay = folds.filter((fold) => now - fold.lastSeenMs < dayMs);
  const errorCount1h = countErrors(lastDay.filter((fold) => now - fold.lastSeenMs < hourMs));
  const lastError = folds.at(-1)?.lastError;
  return {
    status: statusFor(errorCount1h),
    lastCheckTs: new Date(now).toISOString(),
    errorCount1h,
    errorCount24h: countErrors(lastDay),
    crashCount: lastDay.filter(isCrash).length,
    ...(lastError && { lastError }),
  };
}

function statusFor(errorsInLastHour: number): AppHealthStatus {
  if (errorsInLastHour >= crashedFrom) return 'crashed';
  return errorsInLastHour >= degradedFrom ? 'degraded' : 'healthy';
}

function countErrors(folds: FoldLine[]): number {
  return folds.reduce((sum, { count = 1 }) => sum + count, 0);
}

function isCrash({ eventType, count = 0 }: FoldLine): boolean {
  return eventType === 'js_error' && count >= crashFoldFrom;
}

function parseFold(line: string): FoldLine | undefined {
  let fold: unknown;
  try {
    fold = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (!isRecord(fold) || !fold.first_seen || !fold.last_seen) return undefined;
  const sample = isRecord(fold.sample) ? fold.sample : undefined;
  if (sample?.isTrial) return undefined;
  const lastSeen = String(fold.last_seen);
  const message = sample?.message;
  return {
    eventType: fold.event_type,
    lastSeenMs: Date.parse(lastSeen) || 0,
    count: typeof fold.count === 'number' ? fold.count : undefined,
    lastError: {
      message: typeof message === 'string' && message !== '' ? message : '(unknown)',
      ts: lastSeen,
      signature: typeof fold.signature === 'string' ? fold.signature : '',
    },
  };
}
