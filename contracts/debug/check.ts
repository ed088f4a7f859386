// A check runs a list of actions against an app's live page and gives a verdict.
import type { ErrorAsDoc, Severity } from './error-as-doc.ts';
import type { Preset, Scope } from './inspect.ts';
import type { ConsoleLevel } from './page-records.ts';
import type { SettleOptions } from './settle.ts';

const CHECK_ACTION_KINDS = [
  'validate.render',
  'probe.screenshot',
  'probe.script',
  'assert.dom',
] as const;
export const isCheckActionKind = (text: string) => CHECK_ACTION_KINDS.some((kind) => kind === text);

export interface ValidateAction {
  type: 'validate';
  /** `syntax` parses the inline scripts. `render` also judges the live page, if `html` is its source. */
  mode: 'syntax' | 'render';
  /** The app's entry page when absent. */
  html?: string;
  /** `compat` tolerates unhandled rejections and a blank page. The default is `strict`. */
  profile?: 'strict' | 'compat';
}

export type ProbeAction = { type: 'probe' } & (
  | { kind: 'query'; params: { selector: string; limit?: number } }
  /** An expression. Needs the flag `DEBUG_API_SCRIPT`. */
  | { kind: 'script'; params: { code: string } }
  | { kind: 'storage'; params?: { prefix?: string } }
  | { kind: 'screenshot'; params?: object }
);

export interface DomAssertion {
  selector: string;
  /** The default is true. */
  exists?: boolean;
  count?: number;
  /** These three concern the first match. `text` must be contained in its text or value. */
  visible?: boolean;
  enabled?: boolean;
  text?: string;
}

export type AssertAction = { type: 'assert' } & (
  | { kind: 'dom'; params: DomAssertion }
  /** No request has an error status; with `contains`, a request with such a URL was made too. */
  | { kind: 'network'; params?: { contains?: string } }
  /** At most `max` (0) messages of `level` (error) contain the text. */
  | { kind: 'console'; params?: { level?: ConsoleLevel; contains?: string; max?: number } }
);

export type CheckAction = (ValidateAction | ProbeAction | AssertAction) & {
  step_id?: string;
  /** Skips the action unless the action with this `step_id` has passed. */
  depends_on?: string;
  timeout_ms?: number;
};

export interface CheckOptions {
  run_id?: string;
  session_id?: string;
  /** `clean` first reloads the app from its files. */
  baseline?: 'clean' | 'current';
  /** One render validation when absent. */
  actions?: CheckAction[];
  options?: {
    stopOnError?: boolean;
    /** Awaited before the first action. */
    settle?: Partial<SettleOptions>;
    retry?: { max?: number; backoffMs?: number };
  };
  collect?: {
    timeline?: boolean;
    artifacts?: { screenshot?: 'on_fail' | 'always'; har?: 'summary' | 'full' };
    /** How many console messages to attach to a failed action. */
    logs_tail?: number;
  };
}

export interface CheckActionResult {
  step_id?: string;
  action: { type: string; kind?: string; mode?: string };
  ok: boolean;
  severity?: Severity;
  /** Above 8 KiB, and for screenshots, a `RefEnvelope`. */
  output?: unknown;
  error?: ErrorAsDoc;
  relatedLogs?: string[];
}

export interface CheckResult {
  ok: boolean;
  run_id: string;
  action_seq_end: number;
  /** Counts from 0. */
  failedAtStep?: number;
  results: CheckActionResult[];
  verdicts: { ruleId: string; severity: Severity; evidence_refs: string[] }[];
  artifacts_ref?: string;
  inspect_hint?: { recommended_scopes: Scope[]; recommended_preset?: Preset };
}
