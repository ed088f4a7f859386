import { RuntimeDatabase } from './runtime-database.ts';
import type {
  DecisionLogEntry,
  RunRecord,
  RuntimeCheckpointRecord,
  RuntimeRecordPersistence,
} from './runtime-records.ts';

const schema = `
CREATE TABLE IF NOT EXISTS decision_log (
  decision_id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  plane TEXT NOT NULL,
  policy_version TEXT NOT NULL,
  input_hash TEXT NOT NULL,
  verdict TEXT NOT NULL,
  reject_reason TEXT,
  inputs_json TEXT,
  created_at TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS run_records (
  run_id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  job_id TEXT,
  wake_event_id TEXT,
  wake_reason TEXT,
  started_at TEXT NOT NULL,
  finished_at TEXT,
  status TEXT NOT NULL,
  decision_ids_json TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS runtime_job_runs (
  id TEXT PRIMARY KEY,
  job_id TEXT NOT NULL,
  app_id TEXT NOT NULL,
  status TEXT NOT NULL,
  reject_reason TEXT,
  decision_id TEXT,
  checkpoint_json TEXT,
  started_at TEXT NOT NULL,
  finished_at TEXT,
  error TEXT,
  wake_event_id TEXT
)`;

export class RuntimeRecordStore implements RuntimeRecordPersistence {
  readonly #database: RuntimeDatabase;

  constructor(userDataDir: string) {
    this.#database = new RuntimeDatabase(userDataDir, 'runtime-records.sqlite', schema);
  }

  saveDecision(decision: DecisionLogEntry): void {
    this.#database.upsert(
      'decision_log',
      {
        decision_id: decision.decisionId,
        app_id: decision.appId,
        plane: decision.plane,
        policy_version: decision.policyVersion,
        input_hash: decision.inputHash,
        created_at: decision.createdAt,
      },
      {
        verdict: decision.verdict,
        reject_reason: decision.rejectReason,
        inputs_json: JSON.stringify(decision.inputs ?? null),
      },
    );
  }

  saveRun({ status, ...run }: RunRecord): void {
    const origin = { app_id: run.appId, job_id: run.jobId, started_at: run.startedAt };
    const outcome = { status, finished_at: run.finishedAt };
    this.#database.upsert(
      'run_records',
      { run_id: run.runId, ...origin, wake_event_id: run.wakeEventId, wake_reason: run.wakeReason },
      { ...outcome, decision_ids_json: JSON.stringify(run.decisionIds) },
    );
    if (!run.jobId) return;
    this.#database.upsert(
      'runtime_job_runs',
      { id: run.runId, ...origin },
      {
        ...outcome,
        reject_reason: status === 'rejected' || status === 'failed' ? status : undefined,
        decision_id: run.decisionIds[0],
        wake_event_id: run.wakeEventId,
      },
    );
  }

  saveCheckpoint({ runId, appId, jobId, checkpoint, createdAt }: RuntimeCheckpointRecord): void {
    this.#database.run(
      `UPDATE runtime_job_runs
       SET checkpoint_json = ?, status = 'checkpoint_written', finished_at = COALESCE(finished_at, ?)
       WHERE id = ? AND app_id = ? AND job_id = ?`,
      JSON.stringify(checkpoint ?? null),
      createdAt,
      runId,
      appId,
      jobId,
    );
  }

  getLatestCheckpoint(appId: string, jobId: string): RuntimeCheckpointRecord | null {
    const [row] = this.#database.all<{ runId: string; json: string; createdAt: string }>(
      `SELECT id AS runId, checkpoint_json AS json, COALESCE(finished_at, started_at) AS createdAt
       FROM runtime_job_runs WHERE app_id = ? AND job_id = ? AND checkpoint_json IS NOT NULL
       ORDER BY createdAt DESC, rowid DESC LIMIT 1`,
      appId,
      jobId,
    );
    if (!row) return null;
    const { runId, json, createdAt } = row;
    return { runId, appId, jobId, checkpoint: JSON.parse(json), createdAt };
  }

  close(): void {
    this.#database.close();
  }
}
