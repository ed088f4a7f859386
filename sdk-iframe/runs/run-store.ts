// What must outlive the server process: a record and an event log per run, and the agent's
// conversation per app. An operation on an unsafe id touches no file.
import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { readJsonObject } from '@kivostrell/node-kit/json-file';
import { appendJsonLine, readJsonLines } from '@kivostrell/node-kit/json-lines';
import { isSafeId } from '../../contracts/authoring/ids.ts';
import { type RunEvent, SSE_SCHEMA_VERSION } from '../../contracts/authoring/run-events.ts';
import {
  type AuthoringRunRecord,
  RUN_STATUSES,
  type RuntimeMode,
  TERMINAL_STATUSES,
} from '../../contracts/authoring/run-record.ts';
import type { RunEventRecord } from './event-record.ts';

/** A field that is present but undefined is removed from the record. */
export type RunPatch = Partial<AuthoringRunRecord>;

interface SessionFields {
  sessionId?: string;
  providerSessionId?: string;
  [field: string]: unknown;
}

/** Lets a later run resume the coding agent's conversation. */
interface ProviderSession extends SessionFields {
  providerSessionId: string;
  runtimeMode: RuntimeMode;
  appId: string;
  createdAt: string;
  updatedAt: string;
}

export class AuthoringRunStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  readRun(runId: string): AuthoringRunRecord | undefined {
    return readJsonObject(this.#path('runs', runId));
  }

  upsertRun(runId: string, patch: RunPatch): AuthoringRunRecord | undefined {
    if (patch.status !== undefined && !RUN_STATUSES.includes(patch.status)) {
      throw new Error(`AuthoringRunStore.upsertRun: unknown status '${patch.status}'`);
    }
    return mergeRecord(this.#path('runs', runId), { ...patch, runId });
  }

  markProcessLost(runId: string, reason = 'process_lost'): AuthoringRunRecord | undefined {
    const run = this.readRun(runId);
    if (!run || TERMINAL_STATUSES.has(run.status)) return run;
    return this.upsertRun(runId, {
      status: 'failed_recoverable',
      recoverableReason: reason,
      providerProcessLive: false,
    });
  }

  appendEvent(runId: string, record: RunEventRecord): void {
    const path = this.#path('events', runId, '.jsonl');
    if (!path) return;
    appendJsonLine(path, record);
    // Rewriting the record would be most of a delta's cost, and the whole answer always follows.
    if (record.event === 'message' && record.data.type === 'stream_event') return;
    this.upsertRun(runId, {
      lastSseSeq: record.seq,
      lastEvent: record.event,
      ...statusAfter(record),
    });
  }

  readEvents(runId: string, afterSeq = 0): RunEventRecord[] {
    const path = this.#path('events', runId, '.jsonl');
    const records = path ? readJsonLines<RunEventRecord>(path) : [];
    return records?.filter(({ seq }) => seq > afterSeq) ?? [];
  }

  readSession(mode: RuntimeMode, appId = ''): ProviderSession | undefined {
    return readJsonObject(this.#sessionPath(mode, appId));
  }

  /** Merges into the stored record. Writes nothing without a conversation id. */
  writeSession(
    runtimeMode: RuntimeMode,
    appId: string | undefined,
    fields: SessionFields,
  ): ProviderSession | undefined {
    const { providerSessionId } = fields;
    const sessionId = fields.sessionId || providerSessionId;
    const ids =
      runtimeMode === 'sdk'
        ? { sessionId, providerSessionId: providerSessionId || sessionId }
        : { providerSessionId };
    if (!ids.providerSessionId) return undefined;
    const forced = { ...ids, runtimeMode, appId: appId || 'default' };
    return mergeRecord(this.#sessionPath(runtimeMode, forced.appId), { ...fields, ...forced });
  }

  clearSession(mode: RuntimeMode, appId = ''): void {
    const path = this.#sessionPath(mode, appId);
    try {
      if (path) rmSync(path, { force: true });
    } catch (error) {
      console.warn(`[desktop-sdk-iframe] the session of ${appId} was not cleared:`, error);
    }
  }

  #sessionPath(mode: RuntimeMode, appId: string): string | undefined {
    return this.#path(join('sessions', mode), appId || 'default');
  }

  #path(folder: string, id: string, extension = '.json'): string | undefined {
    return isSafeId(id) ? join(this.#root, folder, id + extension) : undefined;
  }
}

/** Depends on the order of the fields. */
export function hashRunConfig(config: unknown): string {
  const text = JSON.stringify(config ?? {});
  return createHash('sha256').update(text).digest('hex').slice(0, 24);
}

function statusAfter({ event, data }: RunEvent): RunPatch {
  switch (event) {
    case 'plan_event':
      return data.type === 'draft' ? waitingForApproval(data) : {};
    case 'plan_waiting':
      return waitingForApproval(data);
    case 'done':
      return data.planOnly ? waitingForApproval(data) : completed;
    case 'cli_done':
      return data.isError || data.ok === false ? failed(data, 'cli_done_error') : completed;
    case 'error':
      return failed(data, 'error');
    case 'aborted':
      return { status: 'aborted', terminalReason: data.reason || 'aborted' };
    default:
      return {};
  }
}

const completed: RunPatch = { status: 'completed', terminalReason: null };

function waitingForApproval(data: { planId?: string | null; plan?: { planId?: string } }) {
  const planId = data.planId || data.plan?.planId;
  return { status: 'waiting_plan_approval', planId, terminalReason: null } satisfies RunPatch;
}

function failed(
  data: { recoverable?: boolean; message?: string; reason?: string },
  defaultReason: string,
): RunPatch {
  const reason = data.message || data.reason || defaultReason;
  return data.recoverable
    ? { status: 'failed_recoverable', recoverableReason: reason }
    : { status: 'failed_terminal', terminalReason: reason };
}

function mergeRecord<Stored>(path: string | undefined, patch: object): Stored | undefined {
  if (!path) return undefined;
  const now = new Date().toISOString();
  const defaults = { schemaVersion: SSE_SCHEMA_VERSION, createdAt: now };
  const next = { ...defaults, ...readJsonObject(path), ...patch, updatedAt: now };
  replaceFileSync(path, `${JSON.stringify(next, null, 2)}\n`);
  return next as Stored;
}
