// How long an interaction may take. The server and its clients derive their timeouts from this.
import { isRecord } from '../records.ts';

const SANDBOX_INTERACT_WAIT_STEP_CAP_MS = 300_000;
const SANDBOX_INTERACT_TOTAL_TIMEOUT_MS = 900_000;
/** Clients allow 45 s, so that the server's timeout response reaches them first. */
const SANDBOX_INTERACT_TIMEOUT_GRACE_MS = 30_000;
const MAX_STEPS = 30;

export type RawStep = Record<string, unknown>;

/** The steps that run. One that is not an object counts as empty. */
export function listSteps(steps: unknown): RawStep[] {
  if (!Array.isArray(steps)) return [];
  return steps.slice(0, MAX_STEPS).map((step) => (isRecord(step) ? step : {}));
}

export function finiteOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}

export function requestedWaitMs(step: RawStep): number {
  if (step.type === 'wait') return finiteOr(step.ms, 250);
  return step.type === 'waitFor' ? finiteOr(step.maxMs, 30_000) : 0;
}

export function cappedWaitMs(step: RawStep): number {
  return Math.min(Math.max(requestedWaitMs(step), 0), SANDBOX_INTERACT_WAIT_STEP_CAP_MS);
}

export function estimateSandboxInteractTimeoutMs(
  { steps }: { steps?: unknown },
  graceMs = SANDBOX_INTERACT_TIMEOUT_GRACE_MS,
): number {
  const waitsMs = listSteps(steps).reduce((sum, step) => sum + cappedWaitMs(step), 0);
  return Math.min(waitsMs + graceMs, SANDBOX_INTERACT_TOTAL_TIMEOUT_MS);
}
