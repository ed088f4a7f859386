import {
  type RunEvent,
  type RunEventName,
  SSE_SCHEMA_VERSION,
} from '../../contracts/authoring/run-events.ts';
import { isRecord } from '../../contracts/records.ts';

/** One line of a run's event log. Only `event` and `data` reach readers; the rest is for diagnosis. */
export type RunEventRecord = RunEvent & { seq: number; [detail: string]: unknown };

export function createRunEventRecord(
  run: { runId: string; appId: string },
  seq: number,
  event: RunEventName,
  payload: object,
): RunEventRecord {
  const { runId, appId } = run;
  const stamped: Record<string, unknown> = { schemaVersion: SSE_SCHEMA_VERSION, ...payload };
  const data = { runId, ...(appId && { appId }), ...stamped, sseSeq: seq };
  const nested = (name: string, field: string) =>
    isRecord(stamped[name]) ? stamped[name][field] : undefined;
  return {
    seq,
    event,
    source: stamped.source || 'sdk-iframe',
    type: stamped.type || event,
    payload: data,
    ledgerRev:
      stamped.ledgerRev ??
      nested('deliveryLedger', 'rev') ??
      nested('ledger', 'rev') ??
      stamped.ledgerStatus ??
      null,
    backendId:
      stamped.backendId ??
      stamped.cliId ??
      nested('metadata', 'executor') ??
      stamped.executor ??
      'sdk-iframe',
    capabilityVersion:
      stamped.capabilityVersion ?? stamped.capabilityPlanVersion ?? 'capability-plan.v1',
    evidenceRef: stamped.evidenceRef ?? nested('evidence', 'ref') ?? null,
    data,
    ts: Date.now(),
  } as unknown as RunEventRecord;
}
