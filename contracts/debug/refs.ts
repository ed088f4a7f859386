// Evidence that is too large for a reply is stored under a debug run and referenced by id.
import { isRecord } from '../records.ts';
import {
  type FieldIssue,
  isNonNegative,
  issueUnless,
  limitBytes,
  NOT_AN_OBJECT,
  requireText,
  throwOnIssues,
} from './field-issues.ts';

const MAX_INLINE_BYTES = 8 * 1024;
const MAX_PREVIEWED_BYTES = 32 * 1024;
const MAX_PREVIEW_BYTES = 2048;

export const RUN_ID_RE = /^[\w-]{1,64}$/;
export const REF_ID_RE = /^[a-z][a-z_]{0,31}_[0-9a-f]{8}$/;

export interface Ref {
  id: string;
  type: string;
  bytes: number;
  sha256: string;
  /** Epoch milliseconds. */
  expires_at?: number;
}

/** Holds `inline`, `ref` or both. */
export interface RefEnvelope<T = unknown> {
  inline?: T;
  ref?: Ref;
  preview?: string;
  truncated?: boolean;
}

export interface FetchRefOptions {
  /** In items for a list. For other values `offset` is in characters, without the trailing "…". */
  slice?: { offset?: number; limit?: number };
  /** Filters a list, ignoring case. */
  query?: { contains?: string };
}

export interface FetchedRef {
  ok: true;
  data: unknown;
  hasMore: boolean;
}

export interface RunSummary {
  runId: string;
  bytes: number;
  /** Epoch milliseconds. */
  lastModified: number;
  baseline: boolean;
}

export function classifyRefSize(bytes: number): 'INLINE' | 'PREVIEW' | 'REF_ONLY' {
  if (bytes <= MAX_INLINE_BYTES) return 'INLINE';
  return bytes <= MAX_PREVIEWED_BYTES ? 'PREVIEW' : 'REF_ONLY';
}

export function validateRefEnvelope(value: unknown): FieldIssue[] {
  if (!isRecord(value)) return [NOT_AN_OBJECT];
  const { preview, truncated = false } = value;
  return [
    ...issueUnless(
      'inline' in value || 'ref' in value,
      '<root>',
      'must provide at least one of inline or ref',
    ),
    ...('ref' in value ? validateRef(value.ref) : []),
    ...limitBytes('preview', preview, MAX_PREVIEW_BYTES, 'cap'),
    ...issueUnless(typeof truncated === 'boolean', 'truncated', 'must be boolean when present'),
  ];
}

export function assertRefEnvelope(value: unknown): asserts value is RefEnvelope {
  throwOnIssues('RefEnvelope', validateRefEnvelope(value));
}

function validateRef(ref: unknown): FieldIssue[] {
  if (!isRecord(ref)) return [{ field: 'ref', reason: 'must be an object when present' }];
  const { id, type, bytes, sha256, expires_at = 0 } = ref;
  const isDigest = typeof sha256 === 'string' && /^[0-9a-f]{64}$/i.test(sha256);
  return [
    ...requireText('ref.id', id),
    ...requireText('ref.type', type),
    ...issueUnless(isNonNegative(bytes), 'ref.bytes', 'must be a non-negative finite number'),
    ...issueUnless(isDigest, 'ref.sha256', 'must be a 64-char hex sha256'),
    ...issueUnless(
      isNonNegative(expires_at),
      'ref.expires_at',
      'must be a non-negative epoch ms when present',
    ),
  ];
}
