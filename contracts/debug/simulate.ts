// A simulation operates an app's live page as a user would, on the user's real data.
import type { DebugErrorCode, DebugIPCError } from './error-codes.ts';
import type { RefEnvelope } from './refs.ts';

/** The steps that send input. A simulation also takes `wait`, `hover` and `assert`. */
const SIMULATE_STEP_TYPES = [
  'click',
  'type',
  'scroll',
  'keypress',
  'dblclick',
  'drag',
  'upload',
] as const;
export const isSimulateStepType = (text: string) =>
  SIMULATE_STEP_TYPES.some((type) => type === text);

/** In CSS pixels of the viewport. */
export interface Point {
  x: number;
  y: number;
}

export interface Target {
  /** The first match is used. */
  selector?: string;
  xy?: Point;
  /** Visible text, label or placeholder. An exact match wins over a partial one. */
  text?: string;
  /** The `id` or `name` of the same-origin iframe that holds the element. */
  frameId?: string;
}

export type SimulateStep = { step_id?: string } & (
  | { type: 'click'; target: Target; button?: 'left' | 'right' }
  | {
      type: 'wait';
      event: 'selector' | 'network_idle' | 'dom_idle';
      selector?: string;
      timeout_ms?: number;
    }
  | { type: 'scroll'; target?: Target; delta_y: number; delta_x?: number }
  /** Replaces the field's content. */
  | { type: 'type'; target: Target; value: string; delay_ms?: number }
  | { type: 'keypress'; key: string; modifiers?: string[] }
  | { type: 'hover'; target: Target }
  | { type: 'dblclick'; target: Target }
  | { type: 'assert'; kind: 'visible' | 'enabled'; selector: string }
  | { type: 'drag'; from: Target; to: Target }
  /** Only files in the app's folder or among the chat's uploads. */
  | { type: 'upload'; target: Target; files: string[] }
);

export interface SimulateOptions {
  /** Dismisses `alert`, `confirm` and `prompt` unseen. With false they are left to the user. */
  abort_on_dialog?: boolean;
  abort_on_navigate?: boolean;
  /** Has no effect: replies are always redacted. */
  pii_redact?: boolean;
  /** Refused: only a probe can isolate the user's data. */
  isolated_session?: boolean;
  /** For the whole run: 30 s by default, at most 120 s. */
  timeout_ms?: number;
  max_steps?: number;
  collect?: {
    timeline?: boolean;
    screenshot?: 'on_fail' | 'always' | 'per_step';
    har?: boolean;
    hit_test?: boolean;
  };
}

export interface SimulateRequest {
  steps: SimulateStep[];
  options?: SimulateOptions;
}

export type StepErrorCode =
  | DebugErrorCode
  | 'STEP_TIMEOUT'
  | 'CDP_DETACHED'
  | 'HIT_TEST_OCCLUDED'
  | 'POINTER_EVENTS_NONE'
  | 'TARGET_DISABLED'
  | 'SELECTOR_AMBIGUOUS'
  | 'USER_TYPING';

export interface HitTest {
  element: string;
  occluded_by?: string;
  pointer_events: string;
}

export interface StepEvidence {
  hit_test?: HitTest;
  screenshot_before?: RefEnvelope;
  screenshot_after?: RefEnvelope;
  dom_snippet?: string;
  /** Redacted. For a password field, only a marker. */
  typed?: string;
  dismissed_dialogs?: string[];
  /** The uncaught errors of the page during the step. They don't fail it. */
  page_errors?: string[];
}

export interface StepResult {
  step_id: string;
  type: string;
  ok: boolean;
  duration_ms: number;
  /** A warning when `ok` is true. */
  error?: DebugIPCError<StepErrorCode>;
  evidence?: StepEvidence;
}

export interface SimulateResult {
  ok: boolean;
  run_id: string;
  /** The steps that ran, including a failed one. */
  action_seq_end: number;
  /** Counts from 0. */
  failedAtStep?: number;
  steps: StepResult[];
  /** The timeline and requests that `collect` asked for. */
  artifacts_ref?: string;
}
