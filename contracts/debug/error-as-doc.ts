// An error that the agent can act on: the broken rule, where it broke, and what to do next.
import { isOneOf, isRecord } from '../records.ts';
import {
  type FieldIssue,
  issueUnless,
  limitBytes,
  NOT_AN_OBJECT,
  requireText,
  throwOnIssues,
} from './field-issues.ts';

const ERROR_SEVERITIES = ['error', 'warn', 'info'] as const;
export type Severity = (typeof ERROR_SEVERITIES)[number];

export const MAX_DOC_CONTENT_BYTES = 2048;
const MAX_NEXT_ACTIONS = 3;
const MAX_ACTION_CHARS = 400;
const MAX_EXAMPLE_CHARS = 4 * MAX_ACTION_CHARS;

interface LoopGuard {
  /** How often this rule has failed in a row. */
  sameRuleHits: number;
  /** The count at which the agent must stop retrying. */
  maxBeforeEscalate: number;
  escalationHint?: string;
}

export interface ErrorAsDoc {
  ruleId: string;
  errorCode: string;
  severity: Severity;
  location?: { file?: string; line?: number; selector?: string; step_id?: string };
  actual?: unknown;
  expected?: unknown;
  nextActions: string[];
  alternatives?: string[];
  example?: string;
  loopGuard?: LoopGuard;
  docRef?: { ruleId: string; level: 'excerpt' | 'full' };
  /** An excerpt of the rule's document. */
  docContent?: string;
}

type Draft = Omit<ErrorAsDoc, 'severity' | 'loopGuard'> & {
  severity?: Severity;
  loopGuard?: Partial<LoopGuard>;
};

/** Lower is more severe. */
const severityRank = (severity: Severity) => ERROR_SEVERITIES.indexOf(severity);
export const isAtLeastAsSevere = (a: Severity, b: Severity) => severityRank(a) <= severityRank(b);

/** Fills in defaults and drops unknown keys. It does not validate. */
export function buildErrorAsDoc(draft: Draft): ErrorAsDoc {
  const { ruleId, errorCode, severity = 'error', location, actual, expected, nextActions } = draft;
  const { alternatives, example, docRef, docContent } = draft;
  const loopGuard = draft.loopGuard && {
    sameRuleHits: 1,
    maxBeforeEscalate: 3,
    ...draft.loopGuard,
  };
  const fields = {
    ruleId,
    errorCode,
    severity,
    location,
    actual,
    expected,
    nextActions,
    alternatives,
    example,
    loopGuard,
    docRef,
    docContent,
  };
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as unknown as ErrorAsDoc;
}

export function validateErrorAsDoc(value: unknown): FieldIssue[] {
  if (!isRecord(value)) return [NOT_AN_OBJECT];
  return [
    ...requireText('ruleId', value.ruleId),
    ...requireText('errorCode', value.errorCode),
    ...issueUnless(
      isOneOf(ERROR_SEVERITIES, value.severity),
      'severity',
      `must be one of ${ERROR_SEVERITIES.join(' | ')}`,
    ),
    ...validateNextActions(value.nextActions),
    ...validateAlternatives(value.alternatives),
    ...validateExample(value.example),
    ...validateLoopGuard(value.loopGuard),
    ...limitBytes('docContent', value.docContent, MAX_DOC_CONTENT_BYTES, 'excerpt cap'),
  ];
}

export function assertErrorAsDoc(value: unknown): asserts value is ErrorAsDoc {
  throwOnIssues('ErrorAsDoc', validateErrorAsDoc(value));
}

function validateNextActions(list: unknown): FieldIssue[] {
  const field = 'nextActions';
  if (!Array.isArray(list)) return [{ field, reason: 'must be an array' }];
  return [
    ...issueUnless(list.length >= 1, field, 'must contain at least 1 entry'),
    ...issueUnless(
      list.length <= MAX_NEXT_ACTIONS,
      field,
      `must contain at most ${MAX_NEXT_ACTIONS} entries`,
    ),
    ...validateActions(field, list),
  ];
}

function validateAlternatives(list: unknown): FieldIssue[] {
  if (Array.isArray(list)) return validateActions('alternatives', list);
  return issueUnless(list === undefined, 'alternatives', 'must be an array when present');
}

function validateActions(field: string, list: unknown[]): FieldIssue[] {
  return list.flatMap((action, index) =>
    typeof action === 'string' && action.length > MAX_ACTION_CHARS
      ? [{ field: `${field}[${index}]`, reason: `must be ≤ ${MAX_ACTION_CHARS} chars` }]
      : requireText(`${field}[${index}]`, action),
  );
}

function validateExample(example: unknown): FieldIssue[] {
  return typeof example === 'string'
    ? issueUnless(
        example.length <= MAX_EXAMPLE_CHARS,
        'example',
        `must be ≤ ${MAX_EXAMPLE_CHARS} chars`,
      )
    : issueUnless(example === undefined, 'example', 'must be a string when present');
}

function validateLoopGuard(guard: unknown): FieldIssue[] {
  if (!isRecord(guard))
    return issueUnless(guard === undefined, 'loopGuard', 'must be an object when present');
  const isAtLeast = (count: unknown, min: number) =>
    Number.isInteger(count) && Number(count) >= min;
  return [
    ...issueUnless(
      isAtLeast(guard.sameRuleHits, 0),
      'loopGuard.sameRuleHits',
      'must be a non-negative integer',
    ),
    ...issueUnless(
      isAtLeast(guard.maxBeforeEscalate, 1),
      'loopGuard.maxBeforeEscalate',
      'must be a positive integer',
    ),
  ];
}
