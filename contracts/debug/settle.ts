// When a page counts as settled.
import { isRecord } from '../records.ts';
import { type FieldIssue, isNonNegative, issueUnless } from './field-issues.ts';

export const SETTLE_SIGNAL_KINDS = ['network', 'dom', 'longtask', 'raf'] as const;

export const DEFAULT_SETTLE_OPTIONS = {
  idleNetworkMs: 500,
  idleDomMs: 300,
  /** A task of this length counts as activity. */
  longTaskMs: 100,
  /** A gap of this length between animation frames counts as a stall. */
  rafGapMs: 500,
  overallTimeoutMs: 3000,
};

export type SettleOptions = typeof DEFAULT_SETTLE_OPTIONS;

const optionNames = Object.keys(DEFAULT_SETTLE_OPTIONS) as (keyof SettleOptions)[];

export function resolveSettleOptions(options?: Partial<SettleOptions> | null): SettleOptions {
  const resolved = { ...DEFAULT_SETTLE_OPTIONS };
  for (const name of optionNames) resolved[name] = options?.[name] ?? resolved[name];
  return resolved;
}

const minQuietWindowMs = ({ idleNetworkMs, idleDomMs }: SettleOptions) =>
  Math.max(idleNetworkMs, idleDomMs);

export function validateSettleOptions(value: unknown): FieldIssue[] {
  if (value == null) return [];
  if (!isRecord(value)) return [{ field: '<root>', reason: 'must be an object or undefined' }];
  const issues = optionNames.flatMap((name) =>
    issueUnless(
      isNonNegative(value[name] ?? 0),
      name,
      'must be a non-negative finite number when present',
    ),
  );
  const resolved = resolveSettleOptions(value);
  const { idleNetworkMs, idleDomMs, overallTimeoutMs } = resolved;
  const areNumbers = [idleNetworkMs, idleDomMs, overallTimeoutMs].every(
    (ms) => typeof ms === 'number',
  );
  const windowMs = minQuietWindowMs(resolved);
  if (areNumbers && overallTimeoutMs <= windowMs) {
    issues.push({
      field: 'overallTimeoutMs',
      reason: `must exceed minQuietWindowMs (${windowMs} ms) — otherwise settle cannot succeed`,
    });
  }
  return issues;
}
