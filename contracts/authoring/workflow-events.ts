// The progress that `kivoapp` reports for a run: one JSON object per line.
import { isRecord } from '../records.ts';
import type { AuthoringOp } from './commands.ts';
import type { LedgerGate } from './delivery-ledger.ts';

export const KIVOSTRELL_EVENTS_SCHEMA = 'kivostrell.events.v1';

/** Only the authoring server writes "Sealed". */
export type RunState =
  'Prepared' | 'Delivering' | 'Checked' | 'Delivered' | 'Failed' | 'Aborted' | 'Sealed';

export interface GateFinding {
  rule: string;
  /** Everything but a warning fails its gate. */
  severity: 'critical' | 'error' | 'warning';
  line?: number;
  message: string;
}

export interface WorkflowEvent {
  schema: typeof KIVOSTRELL_EVENTS_SCHEMA;
  type?: 'gate' | 'terminate' | 'audit' | 'next_action' | (string & {});
  runId?: string;
  appId?: string;
  sessionId?: string;
  /** From 1, across all calls of the tool for one run. */
  seq?: number;
  ts?: string;
  source?: string;
  op?: AuthoringOp;
  runState?: RunState;
  reason?: string | null;

  gate?: LedgerGate;
  state?: 'passed' | 'failed';
  /**
   * "install" or "update" for the install gate; the next step for "next_action"; "kept" or
   * "replaced" for the audit "unfinished_work", which concerns changes that were never delivered.
   */
  action?: string;
  /** Where replaced changes are now. */
  replacedDir?: string | undefined;
  /** The app's branch copy, on which kept changes are based. */
  installedDir?: string;
  errorCount?: number;
  warningCount?: number;
  criticalCount?: number;
  errors?: GateFinding[];
  display?: { i18nKey: string };

  /** "terminate" only. */
  ok?: boolean;
  error?: string;

  /** "audit" only. */
  kind?: string;
  stage?: 'prepare' | 'deliver' | 'validate' | 'pack' | 'test' | 'install';
  status?: 'started' | 'completed' | 'failed';
}

/** Picks the workflow events out of mixed output. */
export function parseEventJsonl(text: unknown): WorkflowEvent[] {
  if (typeof text !== 'string') return [];
  return text.split('\n').flatMap((line) => {
    if (!line.includes(KIVOSTRELL_EVENTS_SCHEMA)) return [];
    try {
      const event: unknown = JSON.parse(line.trim());
      const isEvent = isRecord(event) && event.schema === KIVOSTRELL_EVENTS_SCHEMA;
      return isEvent ? [event as unknown as WorkflowEvent] : [];
    } catch {
      return [];
    }
  });
}
