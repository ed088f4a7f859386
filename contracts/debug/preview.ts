// A preview judges a patch by static analysis, without applying it.
import type { Severity } from './error-as-doc.ts';

export interface Patch {
  selector?: string;
  html?: string;
  css?: string;
  js?: string;
  type?: 'replace' | 'insert' | 'delete' | 'modify';
  target?: string;
  content?: string;
}

export interface PreviewOptions {
  run_id?: string;
  patch: Patch;
  /** Must be true. */
  dry_run?: boolean;
  /** Everything is on when absent. */
  analyze?: { risk?: boolean; blast_radius?: boolean; rollback?: boolean };
}

export interface PreviewResult {
  ok: boolean;
  risk: 'low' | 'mid' | 'high';
  affected_selectors?: string[];
  suggested_rollback?: Patch;
  verdicts: { ruleId: string; severity: Severity; msg: string }[];
}
