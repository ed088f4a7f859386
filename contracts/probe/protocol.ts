// Probe requests that reach the shell in message text: their validation, and the report to the agent.
import { isOneOf, isRecord, isText, ownValue } from '../records.ts';
import {
  DEFAULT_WAIT_MS,
  MAX_SELECTORS,
  MAX_WAIT_MS,
  PROBE_INTERACTION_BUDGET_MS,
} from './provider.ts';

export const PROBE_PROTOCOL_VERSION = 1;
const PROBE_ACTIONS = [
  'inspect:runtime',
  'inspect:app',
  'probe:launch',
  'probe:script',
  'probe:storage',
  'probe:query',
  'probe:interaction',
  'probe:interaction-batch',
  'probe:network',
  'probe:screenshot',
] as const;
export type ProbeAction = (typeof PROBE_ACTIONS)[number];

const STEP_TYPES = ['click', 'input', 'wait', 'readText', 'scroll'];
const MAX_STEPS = 30;
const MAX_SCRIPT_LENGTH = 65_536;
const MIN_SCREENSHOT_SIZE = 64;
const MAX_BODY_LENGTH = 8_000;

export type ProbePayload = Record<string, unknown>;

export interface ProbeProtocolRequest {
  version: number;
  requestId: string;
  action: string;
  appId?: string;
  payload?: ProbePayload;
}

export interface ProbeProtocolResult {
  action: string;
  requestId: string;
  appId?: string;
  success: boolean;
  error?: string;
  durationMs: number;
  payload: ProbePayload;
}

type ProbeVerdict = { valid: true } | { valid: false; error: string };

const valid: ProbeVerdict = { valid: true };
const refuse = (error: string): ProbeVerdict => ({ valid: false, error });

export function validateProbeRequest(request: ProbeProtocolRequest): ProbeVerdict {
  const { version, requestId, action, appId, payload } = request;
  if (version !== PROBE_PROTOCOL_VERSION) {
    return refuse(`Version mismatch: expected ${PROBE_PROTOCOL_VERSION}, got ${version}`);
  }
  if (!isText(requestId)) return refuse('requestId is required');
  if (!isText(action)) return refuse('action is required');
  if (!isOneOf(PROBE_ACTIONS, action)) return refuse(`Unknown action "${action}"`);
  if (action !== 'inspect:runtime' && !isText(appId)) return refuse(`${action} requires appId`);
  return validatePayload(action, payload ?? {});
}

function validatePayload(action: ProbeAction, payload: ProbePayload): ProbeVerdict {
  const { script, selectors, steps, maxWidth, maxHeight } = payload;
  switch (action) {
    case 'probe:script':
      if (!isText(script)) return refuse('probe:script requires payload.script string');
      return script.length > MAX_SCRIPT_LENGTH
        ? refuse(`Script exceeds ${MAX_SCRIPT_LENGTH} characters`)
        : valid;
    case 'probe:query':
      if (!Array.isArray(selectors)) return refuse('probe:query requires payload.selectors array');
      return validateProbeQuerySelectors(selectors);
    case 'probe:interaction':
      if (!Array.isArray(steps)) return refuse('probe:interaction requires payload.steps array');
      return validateProbeInteractionSteps(steps);
    case 'probe:screenshot':
      return [maxWidth, maxHeight].every((size) => Number(size ?? Infinity) >= MIN_SCREENSHOT_SIZE)
        ? valid
        : refuse(`maxWidth and maxHeight must be at least ${MIN_SCREENSHOT_SIZE}`);
    default:
      return valid;
  }
}

export function validateProbeQuerySelectors(selectors: unknown): ProbeVerdict {
  if (!Array.isArray(selectors) || selectors.length === 0)
    return refuse('Selectors must be a non-empty array');
  if (selectors.length > MAX_SELECTORS) return refuse(`Max ${MAX_SELECTORS} selectors per query`);
  const index = selectors.findIndex((spec) => !isText(spec?.selector));
  return index < 0 ? valid : refuse(`Selector at index ${index} must be a non-empty string`);
}

export function validateProbeInteractionSteps(steps: unknown): ProbeVerdict {
  if (!Array.isArray(steps) || steps.length === 0) return refuse('Steps must be a non-empty array');
  if (steps.length > MAX_STEPS) return refuse(`Max ${MAX_STEPS} steps per interaction probe`);
  for (const [index, step] of steps.entries()) {
    const error = findStepError(isRecord(step) ? step : {});
    if (error) return refuse(`Step ${index}: ${error}`);
  }
  const totalMs = steps
    .filter(({ type }) => type === 'wait')
    .reduce((sum, { ms }) => sum + (ms ?? DEFAULT_WAIT_MS), 0);
  if (totalMs <= PROBE_INTERACTION_BUDGET_MS) return valid;
  return refuse(`Total wait time ${totalMs}ms exceeds budget of ${PROBE_INTERACTION_BUDGET_MS}ms`);
}

function findStepError({ type, selector, value, ms }: Record<string, unknown>): string | undefined {
  if (!isOneOf(STEP_TYPES, type))
    return `invalid type "${type}". Must be one of: ${STEP_TYPES.join(', ')}`;
  if (type === 'wait') {
    const waitMs = ms ?? DEFAULT_WAIT_MS;
    const isInRange = typeof waitMs === 'number' && waitMs >= 0 && waitMs <= MAX_WAIT_MS;
    return isInRange ? undefined : `wait ms must be 0-${MAX_WAIT_MS}, got ${waitMs}`;
  }
  if (type !== 'scroll' && !isText(selector)) return `${type} requires a selector`;
  return type === 'input' && (value ?? null) === null ? 'input requires a value' : undefined;
}

const count = (list: unknown) => (Array.isArray(list) ? list.length : 0);

const details: Record<string, (payload: ProbePayload, appId?: string) => string> = {
  'inspect:runtime': () => 'Runtime environment snapshot collected',
  'inspect:app': ({ installed }, appId) =>
    `App "${appId}" ${installed ? 'is installed' : 'not found'}`,
  'probe:launch': ({ domReady, consoleErrors, loadTimeMs }) =>
    `Launch ${domReady ? 'succeeded' : 'failed'}, ${count(consoleErrors)} console error(s), ${loadTimeMs}ms`,
  'probe:script': ({ timedOut, result }) =>
    timedOut ? 'Script timed out' : `Script completed, result type: ${typeof result}`,
  'probe:storage': () => 'Storage snapshot collected',
  'probe:query': ({ results }) => `${count(results)} selector(s) queried`,
  'probe:interaction': ({ results }) => `${count(results)} interaction step(s) executed`,
  'probe:network': ({ entries }) => `${count(entries)} network request(s) captured`,
  'probe:screenshot': ({ width, height, format }) =>
    `Screenshot captured (${width}x${height}, ${format})`,
};

export function summarizeProbeResult(result: ProbeProtocolResult): string {
  const { action, appId, success, error, durationMs, payload } = result;
  const detail =
    !success && error
      ? `Error: ${error}`
      : (ownValue(details, action)?.(payload, appId) ?? `Action "${action}" completed`);
  // An image as text tells a model nothing.
  const body = JSON.stringify({ ...payload, base64: undefined }).slice(0, MAX_BODY_LENGTH);
  return `[Probe Result — ${action}] ${success ? 'OK' : 'FAILED'}: ${detail} (${durationMs}ms)\n\n${body}`;
}
