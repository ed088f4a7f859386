import type { ActionPayload } from '../app-bridge/actions.ts';
import { isRecord, isText } from '../records.ts';

/** An app page's request to schedule an agent run. The dispatcher drops what its payload doesn't list. */
export type AgentScheduleRequest = ActionPayload<'kivoagent:agent:schedule'> & {
  responseMode: 'kivoapp_push';
  context?: Record<string, unknown>;
};

interface ScheduleVerdict {
  valid: boolean;
  error?: string;
}

export function validateAgentScheduleRequest(request: unknown): ScheduleVerdict {
  const error = findRequestError(request);
  return error ? { valid: false, error } : { valid: true };
}

const isoWithZone = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d)$/;

function findRequestError(request: unknown): string | undefined {
  if (!isRecord(request)) return 'AgentScheduleRequest must be an object';
  const { cron, fireAt, prompt, responseMode, idempotencyKey, context, preauth } = request;
  if (typeof cron !== 'string' && typeof fireAt !== 'string') {
    return cron === undefined && fireAt === undefined
      ? 'Either "cron" or "fireAt" must be provided'
      : '"cron" and "fireAt" must be strings when provided';
  }
  if (typeof cron === 'string' && typeof fireAt === 'string') {
    return '"cron" and "fireAt" are mutually exclusive';
  }
  if (isBlank(prompt)) return '"prompt" must be a non-empty string';
  if (responseMode !== 'kivoapp_push') return '"responseMode" must be "kivoapp_push"';
  if (typeof cron === 'string' && cron.trim().split(/\s+/).length !== 5) {
    return '"cron" must be a 5-field cron expression (min hour dom mon dow)';
  }
  if (
    typeof fireAt === 'string' &&
    !(isoWithZone.test(fireAt) && !Number.isNaN(Date.parse(fireAt)))
  ) {
    return '"fireAt" must be an ISO 8601 datetime with timezone (e.g. "2026-05-01T08:00:00Z" or "2026-05-01T08:00:00+08:00")';
  }
  if (idempotencyKey !== undefined && isBlank(idempotencyKey)) {
    return '"idempotencyKey" must be a non-empty string if provided';
  }
  if (context !== undefined && !isRecord(context)) {
    return '"context" must be a plain object if provided';
  }
  if (preauth === undefined) return undefined;
  if (!Array.isArray(preauth)) return '"preauth" must be an array if provided';
  for (const [index, entry] of preauth.entries()) {
    const problem = findPreauthError(entry);
    if (problem) return `"preauth[${index}]${problem}`;
  }
  return undefined;
}

function findPreauthError(entry: unknown): string | undefined {
  if (!isRecord(entry)) return '" must be an object';
  if (!isText(entry.tool_name)) return '.tool_name" must be a non-empty string';
  if (typeof entry.schema_hash !== 'string' || !/^[0-9a-f]{64}$/.test(entry.schema_hash)) {
    return '.schema_hash" must be a lowercase hex sha256 digest';
  }
  return isText(entry.side_effect_tag) ? undefined : '.side_effect_tag" must be a non-empty string';
}

function isBlank(value: unknown): boolean {
  return typeof value !== 'string' || value.trim() === '';
}
