// Jobs that apps schedule. They persist across restarts: an overdue job runs at the next start,
// once, however many occurrences it missed. So does a job whose model could not be reached for a while.
import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import { messageOf } from '@kivostrell/node-kit/message-of';
import { Cron } from 'croner';
import { openEngineDatabase } from '../files/database.ts';
import type {
  DueJob,
  JobReply,
  PushStore,
  ScheduleJobRequest,
  ToolFingerprint,
} from '../interface.ts';
import { ModelError } from '../model/errors.ts';

const schema = `CREATE TABLE IF NOT EXISTS cron_jobs (id TEXT PRIMARY KEY, name TEXT, prompt TEXT NOT NULL,
  skills TEXT, schedule_json TEXT NOT NULL, schedule_display TEXT, repeat_json TEXT,
  enabled INTEGER NOT NULL DEFAULT 1, state TEXT NOT NULL DEFAULT 'scheduled', created_at TEXT NOT NULL,
  next_run_at TEXT, last_run_at TEXT, last_status TEXT, last_error TEXT, last_delivery_error TEXT,
  deliver TEXT, app_id TEXT NOT NULL, response_mode TEXT, target_app_id TEXT,
  idempotency_key TEXT, context_json TEXT, preauth_json TEXT);`;

interface Job {
  id: string;
  app_id: string;
  prompt: string;
  schedule_json: string;
  next_run_at: string | null;
  idempotency_key: string | null;
  context_json: string | null;
  preauth_json: string | null;
}

/** What `schedule_json` holds. */
type Schedule = { kind: 'cron'; expression: string } | { kind: 'once'; at: string };

interface ListedJob {
  id: string;
  prompt: string;
  /** Null for what runs once. */
  cron: string | null;
  nextRun: Date;
  holdsOthersText: 0 | 1;
}

/** The `last_status` of a job whose model could not be reached. */
const unreached = 'unreached';
/** The waits before such a run is tried again. A laptop wakes before its network. */
const retryDelaysMs = [1, 5, 15].map((minutes) => minutes * 60_000);

export interface SchedulerOptions {
  path: string;
  /** Runs the job and returns the answer text. */
  runJob(job: DueJob): Promise<string>;
  pushStore: PushStore | undefined;
  onPushWaiting: ((appId: string) => void) | undefined;
}

export class Scheduler {
  readonly #options: SchedulerOptions;
  readonly #database: DatabaseSync;
  /** An overdue one-time job has an entry without a timer, because it still has to run. */
  readonly #timers = new Map<string, Cron | undefined>();
  readonly #retries = new Map<string, { count: number; timeout: NodeJS.Timeout }>();
  /** Overdue since an earlier start, at which their model could not be reached either. */
  readonly #lastTries = new Set<string>();

  constructor(options: SchedulerOptions) {
    this.#options = options;
    this.#database = openEngineDatabase(options.path, schema);
    const jobs = this.#database
      .prepare(`SELECT * FROM cron_jobs WHERE enabled = 1 AND state = 'scheduled'`)
      .all() as unknown as (Job & { last_status: string | null })[];
    for (const job of jobs) {
      const isOverdue = job.next_run_at !== null && Date.parse(job.next_run_at) <= Date.now();
      if (isOverdue && job.last_status === unreached) this.#lastTries.add(job.id);
      this.#arm(job);
      // The timer ignores fractions of a second, so it may still fire for a one-time job.
      const timer = this.#timers.get(job.id);
      const willFire = patternOf(job) instanceof Date && timer?.nextRun();
      if (isOverdue && !willFire) setTimeout(() => (timer ? timer.trigger() : this.#fire(job)));
    }
  }

  /** A repeated request changes nothing; a different one with the same key replaces the job. */
  schedule(request: ScheduleJobRequest, appId: string): JobReply {
    const { cron, fireAt, prompt, idempotencyKey, context, preauth } = request;
    const known = idempotencyKey ? this.#byKey(appId, idempotencyKey) : undefined;
    const schedule: Schedule = cron
      ? { kind: 'cron', expression: cron }
      : { kind: 'once', at: fireAt ?? '' };
    const job: Job = {
      id: known?.id ?? randomUUID(),
      app_id: appId,
      prompt,
      schedule_json: JSON.stringify(schedule),
      next_run_at: null,
      idempotency_key: idempotencyKey ?? null,
      context_json: context ? JSON.stringify(context) : null,
      preauth_json: preauth ? JSON.stringify(preauth) : null,
    };
    if (known && contentOf(known) === contentOf(job)) return { ok: true, scheduleId: known.id };
    try {
      job.next_run_at = nextRun(job)?.toISOString() ?? null;
    } catch (error) {
      return { ok: false, error: `INVALID_ARGS: ${(error as Error).message}` };
    }
    if (!job.next_run_at) return { ok: false, error: 'INVALID_ARGS: this time never comes' };
    this.#disarm(job.id);
    this.#database
      .prepare(
        `INSERT OR REPLACE INTO cron_jobs (id, prompt, schedule_json, schedule_display, created_at,
           next_run_at, deliver, app_id, response_mode, target_app_id, idempotency_key, context_json,
           preauth_json)
         VALUES (?, ?, ?, ?, ?, ?, 'app', ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        ...[job.id, prompt, job.schedule_json, cron ?? fireAt ?? '', new Date().toISOString()],
        ...[job.next_run_at, appId, request.responseMode, appId],
        ...[job.idempotency_key, job.context_json, job.preauth_json],
      );
    this.#arm(job);
    return { ok: true, scheduleId: job.id };
  }

  remove(scheduleId: string, appId: string): JobReply {
    const { changes } = this.#database
      .prepare('DELETE FROM cron_jobs WHERE id = ? AND app_id = ?')
      .run(scheduleId, appId);
    if (changes === 0) return { ok: false, error: 'NOT_FOUND: this app has no such schedule' };
    this.#disarm(scheduleId);
    return { ok: true, scheduleId };
  }

  /** Those that are still to come, the next one first. */
  list(appId: string): ListedJob[] {
    const jobs = this.#database
      .prepare(
        `SELECT id, prompt, schedule_json ->> 'expression' AS cron, next_run_at,
           context_json ->> 'holdsOthersText' IS 1 AS holdsOthersText
         FROM cron_jobs WHERE app_id = ? AND state = 'scheduled'`,
      )
      .all(appId) as (Omit<ListedJob, 'nextRun'> & { next_run_at: string })[];
    return (
      jobs
        // What is stored may have been worked out in the time zone before a journey.
        .map(({ next_run_at, ...job }) => ({
          ...job,
          nextRun: this.#timers.get(job.id)?.nextRun() ?? new Date(next_run_at),
        }))
        .sort((one, other) => one.nextRun.getTime() - other.nextRun.getTime())
    );
  }

  removeAll(appId: string): void {
    const jobs = this.#database.prepare('SELECT id FROM cron_jobs WHERE app_id = ?').all(appId);
    for (const { id } of jobs) this.remove(String(id), appId);
  }

  /** The tools that the app's waiting jobs may call. */
  listPreauths(appId: string): ToolFingerprint[] {
    return this.#database
      .prepare(`SELECT preauth_json FROM cron_jobs WHERE app_id = ? AND state = 'scheduled'`)
      .all(appId)
      .flatMap(({ preauth_json }) => JSON.parse(String(preauth_json ?? '[]')));
  }

  close(): void {
    for (const id of this.#timers.keys()) this.#disarm(id);
    this.#database.close();
  }

  #byKey(appId: string, key: string) {
    return this.#database
      .prepare('SELECT * FROM cron_jobs WHERE app_id = ? AND idempotency_key = ?')
      .get(appId, key) as Job | undefined;
  }

  #disarm(id: string) {
    this.#timers.get(id)?.stop();
    this.#timers.delete(id);
    this.#endWait(id);
  }

  /** Returns how often the job was tried again. */
  #endWait(id: string): number {
    const { count = 0, timeout } = this.#retries.get(id) ?? {};
    clearTimeout(timeout);
    this.#retries.delete(id);
    return count;
  }

  #arm(job: Job) {
    // A run that outlasts its period skips the next ones, or a stuck job would pile up paid runs.
    const options = { unref: true, protect: true };
    const start = () => new Cron(patternOf(job), options, () => this.#fire(job));
    this.#timers.set(job.id, nextRun(job) ? start() : undefined);
  }

  async #fire(job: Job) {
    if (!this.#timers.has(job.id)) return;
    const timer = this.#timers.get(job.id);
    const retryCount = this.#endWait(job.id);
    // The timer ignores fractions of a second, so a one-time job's moment may still lie ahead.
    const pattern = patternOf(job);
    const isOneTime = pattern instanceof Date;
    if (isOneTime) this.#timers.get(job.id)?.stop();
    const firedAt = new Date().toISOString();
    const context = job.context_json ? JSON.parse(job.context_json) : undefined;
    const preauth = job.preauth_json ? JSON.parse(job.preauth_json) : [];
    const { app_id: appId, prompt } = job;
    const dueAt = lastDue(pattern);
    const work = this.#options.runJob({ appId, prompt, context, preauth, dueAt });
    let isUnreached = false;
    const outcome = await work.then(
      (text) => ({ status: 'success', text }),
      (error) => {
        isUnreached = error instanceof ModelError && error.isTransient;
        return { status: 'error', error: messageOf(error) };
      },
    );
    // The engine may have been disposed, or the job removed, while it ran.
    if (!this.#timers.has(job.id)) return;
    const lastStatus = isUnreached ? unreached : outcome.status;
    this.#database
      .prepare('UPDATE cron_jobs SET last_run_at = ?, last_status = ?, last_error = ? WHERE id = ?')
      .run(firedAt, lastStatus, 'error' in outcome ? outcome.error : null, job.id);
    const isReplaced = this.#timers.get(job.id) !== timer;
    const delayMs = retryDelaysMs[retryCount];
    if (isUnreached && !isReplaced && delayMs) {
      const tryAgain = () => (isOneTime ? this.#fire(job) : timer?.trigger());
      const timeout = setTimeout(tryAgain, delayMs).unref();
      this.#retries.set(job.id, { count: retryCount + 1, timeout });
      return;
    }
    // One that was never tried at a later start stays due for that.
    const isLastTry = this.#lastTries.delete(job.id);
    if (!isReplaced && (!isUnreached || isLastTry)) this.#settle(job, isOneTime);
    this.#options.pushStore?.add({
      app_id: job.app_id,
      schedule_id: job.id,
      idempotency_key: null,
      payload_json: JSON.stringify({ scheduleId: job.id, firedAt, context, ...outcome }),
      fired_at: firedAt,
    });
    this.#options.onPushWaiting?.(job.app_id);
  }

  #settle(job: Job, isOneTime: boolean) {
    const next = isOneTime ? null : (nextRun(job)?.toISOString() ?? null);
    this.#database
      .prepare('UPDATE cron_jobs SET next_run_at = ?, state = ? WHERE id = ?')
      .run(next, next ? 'scheduled' : 'completed', job.id);
  }
}

/** What the app has asked for. */
const contentOf = ({ prompt, schedule_json, context_json, preauth_json }: Job) =>
  JSON.stringify([prompt, schedule_json, context_json, preauth_json]);

function patternOf({ schedule_json }: Job): string | Date {
  const schedule: Schedule = JSON.parse(schedule_json);
  if ('expression' in schedule) return schedule.expression;
  // A job with a date as its pattern runs once, so any other kind needs a line of its own.
  const { at } = schedule satisfies { kind: 'once' };
  return new Date(at);
}

const nextRun = (job: Job) => new Cron(patternOf(job), { paused: true }).nextRun();

/** The time that a run which starts now was due, the latest of those that it makes up for. */
function lastDue(pattern: string | Date): Date {
  if (pattern instanceof Date) return pattern;
  // The search leaves out its start, which the run may just have reached.
  const soon = new Date(Date.now() + 1000);
  return new Cron(pattern, { paused: true }).previousRuns(1, soon)[0] ?? new Date();
}
