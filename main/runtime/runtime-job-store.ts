import type { JobIdentity } from './job-identity.ts';
import { RuntimeDatabase } from './runtime-database.ts';
import type { RuntimeJob, RuntimeJobPersistence } from './runtime-job-scheduler.ts';
import type { RuntimeJobSnapshot } from './runtime-job-state-machine.ts';

const schema = `CREATE TABLE IF NOT EXISTS runtime_jobs (
  id TEXT PRIMARY KEY,
  app_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  lane TEXT NOT NULL,
  source_event_id TEXT NOT NULL,
  idempotency_key TEXT NOT NULL,
  job_identity_hash TEXT NOT NULL UNIQUE,
  interval_ms INTEGER,
  next_run_at INTEGER,
  enabled INTEGER NOT NULL,
  state TEXT NOT NULL,
  reject_reason TEXT,
  admitted_at INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
)`;

type JobRow = Omit<RuntimeJob, 'identity' | 'snapshot' | 'enabled'> &
  JobIdentity &
  RuntimeJobSnapshot & { enabled: number };

export class RuntimeJobStore implements RuntimeJobPersistence {
  readonly #database: RuntimeDatabase;

  constructor(userDataDir: string) {
    this.#database = new RuntimeDatabase(userDataDir, 'runtime-jobs.sqlite', schema);
  }

  save({ identity, snapshot, ...job }: RuntimeJob): void {
    const fixed = {
      id: job.id,
      app_id: job.appId,
      task_id: job.taskId,
      lane: identity.lane,
      source_event_id: identity.sourceEventId,
      idempotency_key: identity.idempotencyKey,
      job_identity_hash: job.identityHash,
      created_at: job.createdAt,
    };
    const changing = {
      interval_ms: job.intervalMs,
      next_run_at: job.nextRunAt,
      enabled: Number(job.enabled),
      state: snapshot.state,
      reject_reason: snapshot.rejectReason,
      admitted_at: snapshot.admittedAt,
      updated_at: job.updatedAt,
    };
    this.#database.upsert('runtime_jobs', fixed, changing);
  }

  delete(jobId: string): void {
    this.#database.run('DELETE FROM runtime_jobs WHERE id = ?', jobId);
  }

  loadAll(): RuntimeJob[] {
    const rows = this.#database.all<JobRow>(
      `SELECT id, app_id AS appId, task_id AS taskId, lane, source_event_id AS sourceEventId,
         idempotency_key AS idempotencyKey, job_identity_hash AS identityHash,
         interval_ms AS intervalMs, next_run_at AS nextRunAt, enabled, state,
         reject_reason AS rejectReason, admitted_at AS admittedAt, created_at AS createdAt,
         updated_at AS updatedAt
       FROM runtime_jobs ORDER BY created_at`,
    );
    return rows.map(
      ({ lane, sourceEventId, idempotencyKey, state, rejectReason, admittedAt, ...job }) => ({
        ...job,
        enabled: job.enabled === 1,
        identity: { lane, sourceEventId, idempotencyKey },
        snapshot: { state, rejectReason, admittedAt },
      }),
    );
  }

  close(): void {
    this.#database.close();
  }
}

export class InMemoryRuntimeJobStore implements RuntimeJobPersistence {
  readonly #jobs = new Map<string, RuntimeJob>();

  save(job: RuntimeJob): void {
    this.#jobs.set(job.id, structuredClone(job));
  }

  delete(jobId: string): void {
    this.#jobs.delete(jobId);
  }

  loadAll(): RuntimeJob[] {
    return structuredClone([...this.#jobs.values()]);
  }
}
