import {
  assertErrorAsDoc,
  buildErrorAsDoc,
  type ErrorAsDoc,
  MAX_DOC_CONTENT_BYTES,
} from '../../../contracts/debug/error-as-doc.ts';
import type { DebugErrorCode } from '../../../contracts/debug/error-codes.ts';
import { resolveRuleDoc } from '../rule-docs.ts';
import { cutToBytes } from '../utf8.ts';

interface Details extends Pick<ErrorAsDoc, 'actual' | 'expected' | 'location'> {
  /** The error code when absent. */
  ruleId?: string;
}

/** Thrown by an action that fails. The message is the next action for the agent. */
export class Finding extends Error {
  readonly errorCode: DebugErrorCode;
  readonly details: Details;

  constructor(errorCode: DebugErrorCode, nextAction: string, details: Details = {}) {
    super(nextAction);
    this.errorCode = errorCode;
    this.details = details;
  }
}

export function toErrorAsDoc(
  errorCode: DebugErrorCode,
  nextAction: string,
  details: Details,
): ErrorAsDoc {
  const { ruleId = errorCode } = details;
  const doc = resolveRuleDoc({ ruleId, level: 'excerpt' });
  const error = buildErrorAsDoc({
    ...details,
    ruleId,
    errorCode,
    nextActions: [nextAction],
    ...(doc.ok && {
      docRef: { ruleId, level: 'full' },
      docContent: cutToBytes(doc.content, MAX_DOC_CONTENT_BYTES),
    }),
  });
  assertErrorAsDoc(error);
  return error;
}

export function requireText(value: unknown, name: string): string {
  if (typeof value === 'string' && value !== '') return value;
  throw new Finding('INVALID_PARAMS', `Provide ${name} as a non-empty string`);
}
