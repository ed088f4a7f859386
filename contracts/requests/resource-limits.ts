import { RESOURCE_LIMITS } from '../limits.ts';
import { isRecord } from '../records.ts';

interface EffectiveLimits {
  invokeRatePerSec: number;
  invokeBurstMax: number;
  appCommRatePerSec: number;
  appCommMaxPayload: number;
  notificationRatePerMin: number;
  backgroundTaskMinIntervalSec: number;
  backgroundTaskMaxActive: number;
  backgroundTaskTimeoutSec: number;
}

interface TunableLimit {
  /** The field name in an app's request. */
  field: string;
  outputKey: keyof EffectiveLimits;
  fallback: number;
  lowest: number;
  highest: number;
}

function tunable(
  field: string,
  outputKey: keyof EffectiveLimits,
  fallback: number,
  [lowest, highest]: [number, number],
): TunableLimit {
  return { field, outputKey, fallback, lowest, highest };
}

const limits = RESOURCE_LIMITS;
const tunableLimits: readonly TunableLimit[] = [
  tunable('invoke_rate_per_sec', 'invokeRatePerSec', limits.INVOKE_RATE_PER_SEC, [1, 500]),
  tunable('invoke_burst_max', 'invokeBurstMax', limits.INVOKE_BURST_MAX, [1, 1000]),
  tunable('app_comm_rate_per_sec', 'appCommRatePerSec', limits.APP_COMM_RATE_PER_SEC, [1, 100]),
  tunable('app_comm_max_payload', 'appCommMaxPayload', limits.APP_COMM_MAX_PAYLOAD, [
    1024,
    1024 * 1024,
  ]),
  tunable(
    'notification_rate_per_min',
    'notificationRatePerMin',
    limits.NOTIFICATION_RATE_PER_MIN,
    [1, 60],
  ),
  tunable(
    'background_task_min_interval_sec',
    'backgroundTaskMinIntervalSec',
    limits.BACKGROUND_TASK_MIN_INTERVAL_SEC,
    [10, 86_400],
  ),
  tunable(
    'background_task_max_active',
    'backgroundTaskMaxActive',
    limits.BACKGROUND_TASK_MAX_ACTIVE,
    [1, 20],
  ),
  tunable(
    'background_task_timeout_sec',
    'backgroundTaskTimeoutSec',
    limits.BACKGROUND_TASK_TIMEOUT_SEC,
    [1, 3600],
  ),
];

interface ResourceLimitIssue {
  severity: 'error' | 'warning';
  field: string;
  message: string;
  requested?: number;
  applied?: number;
}

interface ResourceLimitsVerdict {
  valid: boolean;
  issues: ResourceLimitIssue[];
  /** Keyed by the request's field names. */
  clamped: Record<string, number>;
}

/** Clamps the limits that an app requests and reports those that were out of bounds. */
export function clampResourceLimits(requested: unknown): ResourceLimitsVerdict {
  const issues: ResourceLimitIssue[] = [];
  const clamped: Record<string, number> = {};
  for (const { field, lowest, highest } of isRecord(requested) ? tunableLimits : []) {
    const value = (requested as Record<string, unknown>)[field];
    if (value === undefined || value === null) continue;
    if (typeof value !== 'number' || !Number.isFinite(value)) {
      issues.push({ severity: 'error', field, message: `${field} must be a finite number` });
      continue;
    }
    const applied = Math.min(Math.max(value, lowest), highest);
    clamped[field] = applied;
    if (applied === value) continue;
    const bound = value > highest ? 'exceeds upper bound' : 'below lower bound';
    const message = `${field} ${value} ${bound} ${applied} — clamped`;
    issues.push({ severity: 'warning', field, message, requested: value, applied });
  }
  return { valid: issues.every(({ severity }) => severity !== 'error'), issues, clamped };
}

/** An app's effective limits: the requested values, clamped to their bounds. */
export function resolveResourceLimits(requested?: unknown): EffectiveLimits {
  const { clamped } = clampResourceLimits(requested);
  return Object.fromEntries(
    tunableLimits.map(({ field, outputKey, fallback }) => [outputKey, clamped[field] ?? fallback]),
  ) as unknown as EffectiveLimits;
}
