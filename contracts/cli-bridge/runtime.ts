// What the CLI bridge reports about an app's live page, and the steps that drive it.
import type { AppHealth } from '../log-events.ts';
import type { LogEntry } from './messages.ts';

export interface RuntimeSnapshotOpts {
  /** Timeline entries: 120 by default, 1 to 500. */
  tail?: number;
  since?: string;
  /** On by default. */
  includeScreenshot?: boolean;
  hitTestSelector?: string;
  inputTestSelector?: string;
  inputTestText?: string;
  /** Types into the page, and is therefore guarded like a write. */
  realInputProbe?: boolean;
}

type Failed = { ok: false; error: string };
export type Point = { x: number; y: number };
type Box = Point & { width: number; height: number };

export interface ElementDescription {
  selector: string;
  tag: string;
  type: string | null;
  role: string | null;
  text: string;
  valueLength?: number;
  disabled: boolean;
  readOnly: boolean;
  contentEditable: boolean;
  rect: Box & { left: number; top: number; right: number; bottom: number };
  center: Point;
  style: Record<string, string>;
  /** The WCAG ratio of the text on its effective background. */
  contrast: number | null;
  hitTest: {
    point: Point;
    topSelector: string | null;
    topTag: string | null;
    isTopElement: boolean;
  };
}

export interface VisualProbe {
  ok: true;
  viewport: { width: number; height: number; devicePixelRatio: number };
  location: string;
  title: string;
  hasFocus: boolean;
  activeElement: ElementDescription | null;
  selection: Record<string, unknown> | null;
  elementFromPoint: ElementDescription | null;
  controls: ElementDescription[];
  visibleText: string;
}

export type ValueRead = { ok: true; value: string } | Failed;

export interface InteractionPoint extends Point {
  selector?: string;
  topSelector?: string | null;
  /** False when another element covers the target. */
  targetHit?: boolean;
}

export type RealInputProbe =
  | {
      ok: true;
      selector: string;
      point: InteractionPoint;
      inputTextLength: number;
      before: ValueRead;
      after: ValueRead;
      changed: boolean | null;
      restored: boolean;
    }
  | { ok: false; reason: string }
  | (Failed & { selector: string });

export type Screenshot =
  | { ok: true; base64: string; width: number; height: number; bytes: number; source: string }
  | (Failed & { bytes: 0; source?: string; viewport?: { width: number; height: number } | null });

export interface RuntimeSnapshot {
  schema: 'kivostrell.desktop.runtime-snapshot.v1';
  ok: true;
  appId: string;
  generatedAt: string;
  durationMs: number;
  webContents: { available: boolean; activeViewId: string | null; [fact: string]: unknown };
  visual: VisualProbe | Failed;
  realInput: RealInputProbe | null;
  screenshot: Screenshot | null;
  timeline: { entries: LogEntry[]; truncated: boolean };
  processes: { bridgePid: number; streams: object[]; daemons: object[] };
  install: {
    rev: number;
    appDir: string;
    /** The page is the stable copy's, and the branch copy has changes that it lacks. */
    lacksBranchChanges: boolean;
    recentFiles: { path: string; size: number; mtimeMs: number }[];
  };
  health: AppHealth | null;
}

type Target = { selector?: string; x?: number; y?: number };

export interface WaitCondition {
  textIncludes?: string;
  textMatches?: string;
  textExcludes?: string;
  valueIncludes?: string;
  valueMatches?: string;
}

export type InteractionStep =
  | { type: 'wait'; ms?: number }
  | ({ type: 'click'; optional?: boolean } & Target)
  | { type: 'clickText'; textIncludes?: string; textMatches?: string; optional?: boolean }
  | ({ type: 'input'; text?: string; value?: unknown } & Target)
  | ({ type: 'scroll'; deltaX?: number; deltaY?: number; delta_y?: number } & Target)
  | { type: 'key'; key: string }
  | ({ type: 'waitFor'; selector?: string; maxMs?: number; intervalMs?: number } & WaitCondition)
  | { type: 'readText' | 'readValue'; selector: string }
  | { type: 'screenshot' | 'snapshot' };

export interface InteractRequest {
  /** Only the first 30 run. */
  steps: InteractionStep[];
  /** Gives every field that was typed into its old value back at the end. */
  restoreValue?: boolean;
  /** Both are on by default. */
  includeSnapshot?: boolean;
  includeScreenshot?: boolean;
}

export interface StepResult {
  ok: boolean;
  type: string;
  error?: string;
  selector?: string;
  text?: string;
  value?: string | null;
  snapshot?: RuntimeSnapshot;
  [member: string]: unknown;
}

export interface InteractResponse {
  ok: boolean;
  appId: string;
  /** The error of the first failed step. */
  error?: string;
  results: StepResult[];
  restores: { ok: boolean; selector: string; error?: string }[];
  snapshot?: RuntimeSnapshot;
}
