import { ownValue } from '../records.ts';
import type { Severity } from './error-as-doc.ts';

/** Maps legacy debug error codes to their current names. */
const formerCodes: Readonly<Record<string, string>> = {
  APP_NOT_FOUND: 'IPC_APP_NOT_FOUND',
  RUN_NOT_FOUND: 'RUN_ID_NOT_FOUND',
  INVALID_ARGS: 'INVALID_PARAMS',
  INTERNAL_ERROR: 'INTERNAL',
};

export function canonicalizeLegacyErrorCode(code: string): string {
  return ownValue(formerCodes, code) ?? code;
}

export type DebugErrorCode =
  | 'IPC_INVALID_INPUT'
  | 'IPC_APP_NOT_FOUND'
  | 'IPC_WEBCONTENTS_DESTROYED'
  | 'SIMULATE_UNKNOWN_STEP_TYPE'
  | 'SIMULATE_PHASE2_NOT_IMPLEMENTED'
  | 'SIMULATE_INVALID_ARGUMENT'
  | 'SIMULATE_PHASE1_FRAME_UNSUPPORTED'
  | 'SYNTAX_INVALID'
  | 'SYNTAX_CHECK_UNAVAILABLE'
  | 'RENDER_FAILED'
  | 'RENDER_SCRIPT_ERROR'
  | 'RENDER_EVAL_FAILED'
  | 'VALIDATE_MODE_UNKNOWN'
  | 'PROBE_SCRIPT_THREW'
  | 'PROBE_KIND_UNKNOWN'
  | 'ASSERT_DOM_FAILED'
  | 'ASSERT_KIND_UNKNOWN'
  | 'TARGET_NOT_FOUND'
  | 'MISSING_SCOPES'
  | 'SCOPES_TOO_MANY'
  | 'HEAVY_SCOPE_LIMIT'
  | 'SCOPE_UNKNOWN'
  | 'RUN_ID_NOT_FOUND'
  | 'REF_NOT_FOUND'
  | 'DOC_RULE_NOT_FOUND'
  | 'DOC_LEVEL_UNKNOWN'
  | 'INVALID_PARAMS'
  | 'FEATURE_DISABLED'
  | 'INTERNAL'
  | 'RATE_LIMITED';

export interface DebugIPCError<Code extends string = DebugErrorCode> {
  errorCode: Code;
  severity: Severity;
  msg: string;
  nextActions: string[];
  /** Only with `RATE_LIMITED`. */
  retryAfterMs?: number;
}

/** A request that was refused or could not run. A check that ran and failed is a `CheckResult`. */
export interface DebugFailure {
  ok: false;
  error: DebugIPCError;
}
