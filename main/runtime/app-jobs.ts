// Turns the wake triggers of an app's handlers file into durable jobs.
import { isOneOf, isRecord } from '../../contracts/records.ts';
import type {
  RuntimeJobPolicy,
  RuntimeJobRegistration,
  RuntimeJobScheduler,
} from './runtime-job-scheduler.ts';

type Handlers = Record<string, unknown>;

interface DeclaredJobs {
  jobs: RuntimeJobRegistration[];
  /** Valid triggers of a kind that nothing delivers yet. */
  skipped: string[];
}

const minIntervalSec = 60;

/** Throws for a malformed trigger. */
export function readDeclaredJobs(appId: string, handlers: Handlers | undefined): DeclaredJobs {
  const declared: DeclaredJobs = { jobs: [], skipped: [] };
  if (handlers?.format_version !== 2) return declared;
  const { triggers = [] } = sectionOf(handlers, 'wake');
  const malformed = (problem: string) => new Error(`handlers.json ${problem} for ${appId}`);
  if (!Array.isArray(triggers)) throw malformed('wake.triggers must be array');

  const policy = readPolicy(handlers);
  for (const [index, trigger] of triggers.entries()) {
    const field = `wake.triggers[${index}]`;
    if (!isRecord(trigger)) throw malformed(`${field} must be object`);
    const { type, intervalSec } = trigger;
    if (type === 'file_change' || type === 'notification') {
      declared.skipped.push(`${field}.type=${type}`);
    } else if (type !== 'schedule') {
      throw malformed(`${field}.type must be schedule|file_change|notification`);
    } else if (typeof intervalSec !== 'number' || intervalSec < minIntervalSec) {
      throw malformed(`${field}.intervalSec must be number ≥${minIntervalSec}`);
    } else {
      declared.jobs.push({ ...scheduleJob(appId, declared.jobs.length, intervalSec), policy });
    }
  }
  return declared;
}

/** Registers the declared jobs and drops the app's others. Existing ones only get a fresh policy. */
export function syncAppJobs(
  scheduler: RuntimeJobScheduler,
  appId: string,
  jobs: readonly RuntimeJobRegistration[],
): void {
  const wanted = new Set(jobs.map((job) => scheduler.register(job)));
  for (const job of scheduler.list(appId)) {
    if (job.identity.lane === 'durable_job' && !wanted.has(job)) scheduler.unregister(job.id);
  }
}

function scheduleJob(appId: string, number: number, intervalSec: number): RuntimeJobRegistration {
  const taskId = `wake:schedule-${number}`;
  return {
    appId,
    taskId,
    intervalMs: intervalSec * 1000,
    identity: {
      lane: 'durable_job',
      sourceEventId: `${appId}:wake:${number}`,
      idempotencyKey: `${appId}:${taskId}`,
    },
  };
}

function readPolicy(handlers: Handlers): RuntimeJobPolicy {
  const { maxConcurrentRuns, dedupeWindowSec } = sectionOf(handlers, 'concurrency');
  const { maxRetries, timeoutBehavior, oomFallback } = sectionOf(handlers, 'recoveryBehavior');
  const number = (value: unknown) => (typeof value === 'number' ? value : undefined);
  const word = <const T>(words: readonly T[], value: unknown) =>
    isOneOf(words, value) ? value : undefined;
  return {
    maxConcurrentRuns: number(maxConcurrentRuns),
    dedupeWindowSec: number(dedupeWindowSec),
    maxRetries: number(maxRetries),
    timeoutBehavior: word(['fail', 'checkpoint_resume', 'drop'], timeoutBehavior),
    oomFallback: word(['reduce_model', 'fail'], oomFallback),
  };
}

function sectionOf(handlers: Handlers, name: string): Record<string, unknown> {
  const section = handlers[name];
  return isRecord(section) ? section : {};
}
