// What `kivoapp authoring run` writes to standard error, and reads from standard input.
import type { ResultMessage } from '@kivostrell/coding-agent/messages';
import { parseRecord } from '../records.ts';

export const ORCHESTRATOR_MARKER = '@@ORCH@@';

interface ToolSummary {
  /** Empty for a call that gets no row. */
  title: string;
  detail: string;
  expand: string;
}

/** What the agent waits for, or writes, between two of its texts. */
export type ModelStatus =
  | { state: 'answering' | 'silent' }
  | { state: 'writing'; file: string }
  | {
      state: 'retrying';
      attempt: number;
      maxRetries: number;
      retryDelayMs: number;
      error: string;
      code?: string | undefined;
    };

/** A run starts with `subagent_spawned` and ends with `final` or `error`. */
export type OrchestratorEvent =
  | { kind: 'subagent_spawned'; subtaskId?: string }
  /** A whole block of text, so a card is never split. */
  | { kind: 'leader_text' | 'subagent_text'; text: string }
  | {
      kind: 'subagent_tool';
      tool?: string;
      summary?: ToolSummary | string;
      subtaskId?: string;
      taskId?: string;
    }
  | {
      kind: 'task_update';
      subtaskId?: string;
      state: 'running' | 'completed' | 'failed' | 'cancelled';
      summary?: string;
    }
  /** Ends each of the agent's turns. */
  | { kind: 'usage'; result: Omit<ResultMessage, 'result' | 'errors'> }
  | ({ kind: 'model_status' } & ModelStatus)
  | { kind: 'final'; report: string }
  /** `code` is that of a failed model call. */
  | { kind: 'error'; message?: string; code?: string | undefined };

/** One JSON line of standard input. */
export interface Interjection {
  text: string;
  kind: string;
}

export const formatOrchestratorLine = (event: OrchestratorEvent) =>
  `${ORCHESTRATOR_MARKER}${JSON.stringify(event)}\n`;

/** Undefined for a line without the marker, or with broken JSON after it. */
export function parseOrchestratorLine(line: string): OrchestratorEvent | undefined {
  const start = line.indexOf(ORCHESTRATOR_MARKER);
  if (start < 0) return undefined;
  const event = parseRecord(line.slice(start + ORCHESTRATOR_MARKER.length));
  return event as OrchestratorEvent | undefined;
}
