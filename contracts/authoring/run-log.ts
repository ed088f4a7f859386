// Node only. Writes a run's event log and state file, for the tool and for the server's seal.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { appendJsonLine, readJsonLines } from '@kivostrell/node-kit/json-lines';
import { KIVOSTRELL_EVENTS_SCHEMA, type WorkflowEvent } from './workflow-events.ts';
import { RUN_STATE_SCHEMA, type RunStateRecord } from './workspace.ts';

/** The last line that parses, so a half-written one is skipped. */
function readLastJsonlEvent(path: string): Record<string, unknown> | null {
  return readJsonLines<Record<string, unknown>>(path)?.at(-1) ?? null;
}

/** Numbers the event after the last one in the file, and returns it as written. */
export function appendWorkflowEvent(
  eventsPath: string,
  fields: Omit<WorkflowEvent, 'schema' | 'seq'>,
): WorkflowEvent {
  const lastSeq = readLastJsonlEvent(eventsPath)?.seq;
  const event: WorkflowEvent = {
    schema: KIVOSTRELL_EVENTS_SCHEMA,
    seq: Number.isInteger(lastSeq) ? Number(lastSeq) + 1 : 1,
    ts: new Date().toISOString(),
    ...fields,
  };
  appendJsonLine(eventsPath, event);
  return event;
}

export async function writeRunState(
  runStatePath: string,
  fields: Pick<RunStateRecord, 'appId' | 'runId' | 'sessionId' | 'state'>,
  now = new Date().toISOString(),
): Promise<void> {
  const record = { schema: RUN_STATE_SCHEMA, ...fields, heartbeatAt: now, updatedAt: now };
  mkdirSync(dirname(runStatePath), { recursive: true });
  await atomicWrite(runStatePath, `${JSON.stringify(record, null, 2)}\n`);
}
