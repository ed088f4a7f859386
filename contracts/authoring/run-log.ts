// Node only. Writes a run's event log and state file, for the tool and for the server's seal.
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { KIVOSTRELL_EVENTS_SCHEMA, type WorkflowEvent } from './workflow-events.ts';
import { RUN_STATE_SCHEMA, type RunStateRecord } from './workspace.ts';

/** The last line that parses, so a half-written one is skipped. */
export function readLastJsonlEvent(path: string): Record<string, unknown> | null {
  return lastRecordOf(readOrEmpty(path));
}

/** Numbers the event after the last one in the file, and returns it as written. */
export function appendWorkflowEvent(
  eventsPath: string,
  fields: Omit<WorkflowEvent, 'schema' | 'seq'>,
): WorkflowEvent {
  const earlier = readOrEmpty(eventsPath);
  const lastSeq = lastRecordOf(earlier)?.seq;
  const event: WorkflowEvent = {
    schema: KIVOSTRELL_EVENTS_SCHEMA,
    seq: Number.isInteger(lastSeq) ? Number(lastSeq) + 1 : 1,
    ts: new Date().toISOString(),
    ...fields,
  };
  // After a crash the file may end in the middle of a line.
  const separator = earlier === '' || earlier.endsWith('\n') ? '' : '\n';
  mkdirSync(dirname(eventsPath), { recursive: true });
  appendFileSync(eventsPath, `${separator}${JSON.stringify(event)}\n`);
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

function lastRecordOf(text: string): Record<string, unknown> | null {
  for (const line of text.split('\n').reverse()) {
    try {
      return JSON.parse(line);
    } catch {
      // Try the line before.
    }
  }
  return null;
}

function readOrEmpty(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
