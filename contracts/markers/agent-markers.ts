import { isOneOf, isRecord, isText } from '../records.ts';
import { findMarkerJson, pickTexts, readMarkerPayload } from './grammar.ts';

const APP_READY_OPERATIONS = ['adapt', 'create', 'update', 'comply', 'publish'] as const;
const STEP_OPERATIONS = [...APP_READY_OPERATIONS, 'studio'] as const;
const STEP_STATUSES = [
  'received',
  'planning',
  'building',
  'verifying',
  'working',
  'error',
  'suggesting',
  'confirming',
  'reading',
  'fixing',
  'describing',
  'awaiting_confirmation',
] as const;
const FEEDBACK_CODES = [
  'file_not_found',
  'json_parse_error',
  'html_empty',
  'schema_invalid',
  'task_timeout',
  'task_ack_missing',
  'hash_mismatch',
  'validation_failed',
  'content_unchanged',
  'sandbox_violations',
  'sandbox_review',
  'sync_failed',
] as const;

type AppReadyOperation = (typeof APP_READY_OPERATIONS)[number];
type StepOperation = (typeof STEP_OPERATIONS)[number];
type StepStatus = (typeof STEP_STATUSES)[number];
export type FeedbackCode = (typeof FEEDBACK_CODES)[number];

/** The agent has saved the app's files in its workspace. */
interface AppReadyMarker {
  appId: string;
  op: AppReadyOperation;
  contentHash?: string;
  summary?: string;
}

/** The agent acknowledges a task or reports its progress. */
interface StepMarker {
  appId: string;
  op: StepOperation;
  status: StepStatus;
  message?: string;
}

/** The desktop tells the agent what went wrong with a delivery. */
interface FeedbackMarker {
  appId: string;
  code: FeedbackCode;
  message: string;
  file?: string;
  detail?: string;
}

export function parseAppReadyMarker(text: string): AppReadyMarker | undefined {
  const payload = readMarkerPayload(text, 'KIVO_APP_READY');
  if (!isRecord(payload)) return undefined;
  const { appId, op } = payload;
  if (!isText(appId) || !isOneOf(APP_READY_OPERATIONS, op)) return undefined;
  return { appId, op, ...pickTexts(payload, 'contentHash', 'summary') };
}

export function parseStepMarker(text: string): StepMarker | undefined {
  // Older agents still send the legacy name; the current name takes precedence at any position.
  const hasStep = findMarkerJson(text, 'KIVO_STEP') !== undefined;
  const name = hasStep ? 'KIVO_STEP' : 'KIVO_TASK_ACK';
  const payload = readMarkerPayload(text, name);
  if (!isRecord(payload)) return undefined;
  const { appId, op, status } = payload;
  if (!isText(appId) || !isOneOf(STEP_OPERATIONS, op) || !isOneOf(STEP_STATUSES, status)) {
    return undefined;
  }
  return { appId, op, status, ...pickTexts(payload, 'message') };
}

export function parseFeedbackMarker(text: string): FeedbackMarker | undefined {
  const payload = readMarkerPayload(text, 'KIVO_FEEDBACK');
  if (!isRecord(payload)) return undefined;
  const { appId, code, message } = payload;
  if (!isText(appId) || !isOneOf(FEEDBACK_CODES, code) || !isText(message)) return undefined;
  return { appId, code, message, ...pickTexts(payload, 'file', 'detail') };
}
