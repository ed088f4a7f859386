// The payload of `KIVO_PLATFORM_REPORT`: the agent's report of a problem with the desktop itself.
import { isOneOf, isRecord, isText } from '../records.ts';
import { parseJson } from './grammar.ts';

const ISSUE_TYPES = [
  'capability_not_implemented',
  'spec_gap',
  'toolkit_gap',
  'validation_too_strict',
  'client_rendering_bug',
  'api_inconsistency',
] as const;
const SEVERITIES = ['blocker', 'degraded', 'cosmetic'] as const;
export const TEXT_FIELDS = [
  'user_request',
  'attempted',
  'failure',
  'suggestion',
  'code_snippet',
  'workaround',
  'conversation_summary',
  'spec_reference',
] as const;

type FeedbackTexts = Record<(typeof TEXT_FIELDS)[number], string>;

export type KivoFeedback = FeedbackTexts & {
  schema_version: 1;
  issue_type: (typeof ISSUE_TYPES)[number];
  severity: (typeof SEVERITIES)[number];
  workaround_accepted: boolean;
  confidence: number;
};

/** Copies only known fields, so that nothing can bypass the redaction. */
export function parsePlatformReport(json: string): KivoFeedback | undefined {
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
