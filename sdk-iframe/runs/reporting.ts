// How the supervisors and gates of a run report to it.
import type { RunEventName, RunEventPayloads } from '../../contracts/authoring/run-events.ts';

export type Send = <Name extends RunEventName>(event: Name, data: RunEventPayloads[Name]) => void;

/** The run keeps its recent failures for repair prompts and failure fingerprints. */
type RunFailure = {
  source: 'sdk-server';
  kind: string;
  reason?: string;
  error?: string;
  gate?: string;
  state?: 'failed';
};

export interface Diagnostic {
  appId: string;
  code: string;
  message: string;
  diagnostic: string;
}

export interface RunReporting {
  appId: string;
  runId: string;
  send?: Send | undefined;
  recordFailure?: ((failure: RunFailure) => void) | undefined;
  uploadDiagnostic?: ((report: Diagnostic) => void) | undefined;
}

export function reportHealth(
  { runId, appId, send }: RunReporting,
  kind: string,
  details?: object,
): void {
  send?.('health_event', { kind, runId, appId, ...details });
}

/** One "name: value" line for each field. */
export const diagnosticLines = (fields: Record<string, string | number | boolean>): string =>
  Object.entries(fields)
    .map(([name, value]) => `${name}: ${value}`)
    .join('\n');
