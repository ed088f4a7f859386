// An inspection gathers evidence of several kinds, the scopes, from an app's page and logs.
import type {
  ConsoleEntry,
  ElementSummary,
  NetworkEntry,
  PageError,
  PageHealth,
  TimelineEntry,
} from './page-records.ts';
import type { Ref, RefEnvelope } from './refs.ts';

export const HEAVY_SCOPES = ['dom', 'timeline', 'artifacts', 'baseline_diff'] as const;
export const RUNTIME_SCOPES = ['console', 'network', 'performance', 'layout'] as const;
export const SCOPES = [
  'errors',
  'health',
  'context',
  'feedback',
  'patches',
  ...RUNTIME_SCOPES,
  ...HEAVY_SCOPES,
  'capability',
  'config',
] as const;
export type Scope = (typeof SCOPES)[number];

export const PRESET_SCOPES = {
  triage: ['errors', 'health', 'console', 'context'],
  ui_bug: ['errors', 'console', 'layout', 'network'],
  perf_bug: ['performance', 'network', 'errors', 'health'],
  regression: ['errors', 'baseline_diff', 'patches', 'health'],
} as const satisfies Record<string, readonly Scope[]>;
export type Preset = keyof typeof PRESET_SCOPES;

export interface InspectOptions {
  run_id?: string;
  /** Adds to `scopes`. Together at most five scopes, at most one of them heavy. */
  preset?: Preset;
  scopes?: Scope[];
  /** Narrows the scopes whose evidence is a list of events. */
  filter?: { ruleId?: string; sinceCursor?: string; sinceTs?: number; contains?: string };
  timeline?: {
    tail?: number;
    kinds?: ('action' | 'error' | 'network' | 'dom' | 'console')[];
    sinceCursor?: string;
    /** Leaves out stacks and source positions. */
    compact?: boolean;
  };
}

export interface PrunedNode {
  tag: string;
  id?: string;
  class?: string;
  children?: PrunedNode[];
}

export interface PageBaseline {
  capturedAt: number;
  title: string;
  elementCount: number;
  errors: string[];
  textLines: string[];
}

type Changes = { added: string[]; removed: string[] };

export interface Evidence {
  errors: PageError[];
  /** `page` is null while the page does not answer. */
  health: { page: PageHealth | null; app: object | null };
  context: { appId: string; rev: number; url: string; title: string; visibleText: string };
  feedback: object[];
  patches: object[];
  console: ConsoleEntry[];
  network: NetworkEntry[];
  performance: { lcpMs: number | null; loadMs: number | null; elementCount: number };
  layout: {
    viewport: { width: number; height: number };
    overflowsHorizontally: boolean;
    controls: ElementSummary[];
  };
  dom: { tree: PrunedNode | undefined; text: string };
  timeline: TimelineEntry[];
  artifacts: Ref[];
  baseline_diff:
    | { captured: true }
    | {
        captured: false;
        since: number;
        titleChanged: boolean;
        elementCountDelta: number;
        errors: Changes;
        text: Changes;
      };
  capability: { declared: readonly string[]; allowed: readonly string[] };
  config: { manifest: object | null };
}

/** Stands for evidence that could not be read, for example from a page that hangs. */
interface Unavailable {
  unavailable: string;
}

export interface InspectResult {
  ok: true;
  /** Evidence that would push the reply past 50 KB is replaced by a `RefEnvelope`. */
  evidence: { [S in Scope]?: Evidence[S] | RefEnvelope | Unavailable };
  summary: string;
  meta: {
    cost_class: 'low' | 'mid' | 'high';
    truncated: boolean;
    /** Set when the reply refers to the run's store. */
    run_id?: string;
    next_hint?: string;
    nextCursor?: string;
  };
}

export interface InspectError {
  ok: false;
  errorCode: 'MISSING_SCOPES' | 'SCOPE_UNKNOWN' | 'SCOPES_TOO_MANY' | 'HEAVY_SCOPE_LIMIT';
  msg: string;
  recommended_preset?: Preset;
  recommended_scopes?: Scope[];
}
