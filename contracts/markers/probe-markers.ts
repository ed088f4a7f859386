import { isOneOf, isRecord, isText } from '../records.ts';
import { readMarkerPayload } from './grammar.ts';

const PROBE_MARKER_ACTIONS = [
  'launch',
  'script',
  'storage',
  'query',
  'interaction',
  'network',
  'screenshot',
] as const;
type ProbeMarkerAction = (typeof PROBE_MARKER_ACTIONS)[number];

const PROBE_RESULT_MARKER = 'KIVO_PROBE_RESULT';

/** The agent asks the desktop to inspect a running app. */
interface ProbeRequestMarker {
  action: ProbeMarkerAction;
  requestId: string;
  appId: string;
  payload: Record<string, unknown>;
}

interface ProbeResultMarker {
  action: string;
  requestId: string;
  appId: string;
  success: boolean;
  error?: unknown;
  durationMs: number;
  payload: unknown;
}

export function parseProbeRequestMarker(text: string): ProbeRequestMarker | undefined {
  const found = readMarkerPayload(text, 'KIVO_PROBE');
  if (!isRecord(found) || !isText(found.action)) return undefined;
  const { action, requestId, appId } = found;
  if (!isOneOf(PROBE_MARKER_ACTIONS, action)) {
    console.warn(`[markers] The agent asked for an unknown probe: ${action}`);
    return undefined;
  }
  const payload = found.payload ?? {};
  if (!isText(requestId) || !isText(appId) || !isRecord(payload)) return undefined;
  if (action === 'script' && !isText(payload.script)) return undefined;
  if (action === 'query' && !Array.isArray(payload.selectors)) return undefined;
  return { action, requestId, appId, payload };
}

export function parseProbeResultMarker(text: string): ProbeResultMarker | undefined {
  const found = readMarkerPayload(text, PROBE_RESULT_MARKER);
  if (!isRecord(found)) return undefined;
  const { action, requestId, appId, success, error, durationMs, payload } = found;
  if (!isText(action) || !isText(requestId) || !isText(appId) || typeof success !== 'boolean') {
    return undefined;
  }
  return {
    action,
    requestId,
    appId,
    success,
    ...(error === undefined ? {} : { error }),
    durationMs: typeof durationMs === 'number' ? durationMs : 0,
    payload: payload ?? {},
  };
}
