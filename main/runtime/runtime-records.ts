// This process's admission decisions, runs and checkpoints, written through to a store if there is one.
import { createHash, randomUUID } from 'node:crypto';

export interface DecisionLogEntry {
  decisionId: string;
  appId: string;
  plane: 'ai' | 'data' | 'control' | 'job';
  policyVersion: string;
  inputHash: string;
  verdict: 'allow' | 'deny';
  rejectReason?: string;
  inputs?: unknown;
  createdAt: string;
}

export interface RunRecord {
  runId: string;
  appId: string;
  jobId?: string;
  wakeEventId?: string;
  wakeReason?: string;
  startedAt: string;
  finishedAt?: string;
  status: 'pending' | 'running' | 'completed' | 'failed' | 'rejected';
  decisionIds: string[];
}

export interface RuntimeCheckpointRecord {
  runId: string;
  jobId: string;
  appId: string;
  checkpoint: unknown;
  createdAt: string;
}

export interface RuntimeRecordPersistence {
  saveDecision(decision: DecisionLogEntry): void;
  saveRun(run: RunRecord): void;
  saveCheckpoint?(checkpoint: RuntimeCheckpointRecord): void;
  getLatestCheckpoint?(appId: string, jobId: string): RuntimeCheckpointRecord | null;
}

type NewDecision = Omit<DecisionLogEntry, 'decisionId' | 'createdAt' | 'inputHash'> & {
  inputHash?: string;
};
type NewRun = Pick<RunRecord, 'appId' | 'jobId' | 'wakeEventId' | 'wakeReason'> & {
  decisionId?: string;
};

/** An app may wake every minute, and the store keeps all records. */
export const MAX_IN_MEMORY = 10_000;

export class RuntimeRecords {
  readonly #decisions: DecisionLogEntry[] = [];
  readonly #runs = new Map<string, RunRecord>();
  readonly #checkpoints = new Map<string, RuntimeCheckpointRecord>();
  readonly #store: RuntimeRecordPersistence | undefined;

  constructor(store?: RuntimeRecordPersistence) {
    this.#store = store;
  }

  createDecision(input: NewDecision): DecisionLogEntry {
    const inputs = JSON.stringify(input.inputs ?? {});
    const inputHash = input.inputHash || createHash('sha256').update(inputs).digest('hex');
    const decision = { ...input, inputHash, decisionId: randomUUID(), createdAt: now() };
    this.#decisions.push(decision);
    if (this.#decisions.length > MAX_IN_MEMORY) this.#decisions.shift();
    this.#store?.saveDecision(decision);
    return decision;
  }

  startRun({ decisionId, ...input }: NewRun): RunRecord {
    return this.#saveRun({
      ...input,
      runId: randomUUID(),
      startedAt: now(),
      status: 'pending',
      decisionIds: decisionId ? [decisionId] : [],
    });
  }

  /** Null for a run of another process. */
  finishRun(runId: string, status: RunRecord['status']): RunRecord | null {
    const run = this.#runs.get(runId);
    return run ? this.#saveRun({ ...run, status, finishedAt: now() }) : null;
  }

  listRuntimeRuns(): RunRecord[] {
    return [...this.#runs.values()];
  }

  listDecisionLogs(): DecisionLogEntry[] {
    return [...this.#decisions];
  }

  /** Null unless the run is one of this process, belongs to the app and has a job. */
  saveRuntimeCheckpoint(
    input: Pick<RuntimeCheckpointRecord, 'appId' | 'runId' | 'checkpoint'>,
  ): RuntimeCheckpointRecord | null {
    const run = this.#runs.get(input.runId);
    if (!run?.jobId || run.appId !== input.appId) return null;
    const record = { ...input, jobId: run.jobId, createdAt: now() };
    this.#checkpoints.set(run.runId, record);
    this.#store?.saveCheckpoint?.(record);
    return record;
  }

  getLatestRuntimeCheckpoint(appId: string, jobId: string): RuntimeCheckpointRecord | null {
    const stored = this.#store?.getLatestCheckpoint?.(appId, jobId);
    if (stored) return stored;
    const own = [...this.#checkpoints.values()]
      .filter((record) => record.appId === appId && record.jobId === jobId)
      .sort((a, b) => a.createdAt.localeCompare(b.createdAt));
    return own.at(-1) ?? null;
  }

  #saveRun(run: RunRecord): RunRecord {
    this.#runs.set(run.runId, run);
    const [oldestId = ''] = this.#runs.keys();
    if (this.#runs.size > MAX_IN_MEMORY) {
      this.#runs.delete(oldestId);
      this.#checkpoints.delete(oldestId);
    }
    this.#store?.saveRun(run);
    return run;
  }
}

const now = () => new Date().toISOString();
