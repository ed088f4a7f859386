// Reports that the agent writes about the desktop itself. They are redacted, shown to the user, and
// sent only when the user submits them.
import { REDACT_PATTERNS, sanitizeLogContent } from '../../contracts/log-sanitizer.ts';
import { parseJson } from '../../contracts/markers/grammar.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { isOneOf, isRecord, isText } from '../../contracts/records.ts';
import { desktopAPI } from '../desktop-api.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import type { SanitizedFeedback, SubmitFeedback } from '../store/chat/composer-slice.ts';

const ISSUE_TYPES = [
  'capability_not_implemented',
  'spec_gap',
  'toolkit_gap',
  'validation_too_strict',
  'client_rendering_bug',
  'api_inconsistency',
] as const;
const SEVERITIES = ['blocker', 'degraded', 'cosmetic'] as const;
const TEXT_FIELDS = [
  'user_request',
  'attempted',
  'failure',
  'suggestion',
  'code_snippet',
  'workaround',
  'conversation_summary',
  'spec_reference',
] as const;
const HEAVY_REDACTION_RATE = 0.3;

type FeedbackTexts = Record<(typeof TEXT_FIELDS)[number], string>;

export type KivoFeedback = FeedbackTexts & {
  schema_version: 1;
  issue_type: (typeof ISSUE_TYPES)[number];
  severity: (typeof SEVERITIES)[number];
  workaround_accepted: boolean;
  confidence: number;
};

/** Shows the payload of a `KIVO_PLATFORM_REPORT` marker as a card; ignores an invalid one. */
export function previewAgentFeedback(bucketId: string, payload: string): void {
  const feedback = parseFeedback(payload);
  if (!feedback) return;
  const sanitized = sanitizeFeedback(feedback);
  useChatStore.getState().showFeedbackPreview(bucketId, crypto.randomUUID(), sanitized);
}

/** Copies only known fields, so that nothing can bypass the redaction. */
export function parseFeedback(json: string): KivoFeedback | undefined {
  const record = parseJson(json);
  if (!isRecord(record) || !isText(record.user_request) || !isText(record.failure)) return;
  const { issue_type, severity, confidence } = record;
  if (!isOneOf(ISSUE_TYPES, issue_type) || !isOneOf(SEVERITIES, severity)) return;
  const texts = TEXT_FIELDS.map((field) => [field, isText(record[field]) ? record[field] : '']);
  return {
    schema_version: 1,
    issue_type,
    severity,
    ...(Object.fromEntries(texts) as FeedbackTexts),
    workaround_accepted: record.workaround_accepted === true,
    confidence: typeof confidence === 'number' ? confidence : 0,
  };
}

export function sanitizeFeedback(feedback: KivoFeedback): SanitizedFeedback {
  const redacted = { ...feedback };
  let total = 0;
  let matched = 0;
  for (const field of TEXT_FIELDS) {
    const text = feedback[field];
    total += text.length;
    for (const { re } of REDACT_PATTERNS) matched += text.length - text.replace(re, '').length;
    redacted[field] = sanitizeLogContent(text);
  }
  const rate = total === 0 ? 0 : matched / total;
  return {
    ...redacted,
    _redactionRate: Math.min(rate, 1),
    _heavilyRedacted: rate > HEAVY_REDACTION_RATE,
  };
}

/** Never rejects. The main process sends the request, since the service is on another origin. */
export const submitFeedback: SubmitFeedback = async (feedback) => {
  const { user_request, _redactionRate, _heavilyRedacted, ...fields } = feedback;
  const metadata = {
    appVersion: __APP_VERSION__,
    platform: navigator.platform || 'unknown',
    osVersion: navigator.userAgent,
    ...fields,
    heavily_redacted: _heavilyRedacted,
  };
  try {
    const response = await desktopAPI()?.submitFeedbackReport?.({ text: user_request, metadata });
    return response ?? { ok: false, error: 'not inside the desktop' };
  } catch (error) {
    console.error('[feedback] Submit failed:', error);
    return { ok: false, error: messageOf(error) };
  }
};
