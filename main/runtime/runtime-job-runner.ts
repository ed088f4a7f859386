// The clock of background work: turns due jobs into wakes.
import { messageOf } from '../../contracts/message-of.ts';
import type { RuntimeJob, RuntimeJobScheduler } from './runtime-job-scheduler.ts';
import type { RuntimeWakeManager } from './runtime-wake-manager.ts';

interface RunnerOptions {
  scheduler: RuntimeJobScheduler;
  wakes: Pick<RuntimeWakeManager, 'dispatchWake'>;
  intervalMs?: number;
}

const tag = '[runtime-job-runner]';
const maxBackOffMs = 30_000;

let stopRunning: (() => void) | undefined;

/** Replaces a runner that is running. Returns a function that stops it after the current tick. */
export function startRuntimeJobRunner(options: RunnerOptions): () => void {
  stopRunning?.();
  const runTick = () =>
    void tick(options).catch((error) => console.warn(`${tag} tick failed:`, messageOf(error)));
  const timer = setInterval(runTick, options.intervalMs ?? 5000).unref();
  runTick();
  stopRunning = () => clearInterval(timer);
  return stopRunning;
}

/** Ticks may overlap: taking a job moves its next run, so no due time is taken twice. */
async function tick({ scheduler, wakes }: RunnerOptions): Promise<void> {
  const now = Date.now();
  for (const job of scheduler.takeDueJobs()) {
    // Its app may have been deleted while an earlier one was loading.
    if (!scheduler.list(job.appId).includes(job)) continue;
    const throttle = scheduler.shouldThrottle(job, now);
    if (throttle) console.log(`${tag} throttled ${nameOf(job)}: ${throttle}`);
    else if (await dispatch(job, wakes)) scheduler.recordDispatchSuccess(job.id, now);
    else retryOrGiveUp(job, scheduler, now);
  }
}

async function dispatch(job: RuntimeJob, wakes: RunnerOptions['wakes']): Promise<boolean> {
  try {
    const { ok } = await wakes.dispatchWake({
      appId: job.appId,
      source: 'job',
      reason: 'background.due',
      payload: { taskId: job.taskId },
      jobIdentity: job.identity,
      jobId: job.id,
    });
    return ok;
  } catch (error) {
    console.warn(`${tag} dispatch threw ${nameOf(job)}:`, messageOf(error));
    return false;
  }
}

function retryOrGiveUp(job: RuntimeJob, scheduler: RuntimeJobScheduler, now: number): void {
  const { attempt, maxRetries, shouldRetry } = scheduler.recordDispatchFailure(job.id);
  const attempts = `${attempt}/${maxRetries}`;
  const isDropped = job.policy?.timeoutBehavior === 'drop';
  if (isDropped || !shouldRetry) {
    console.warn(`${tag} giving up ${nameOf(job)} after attempt ${attempts} (drop=${isDropped})`);
  } else if (job.intervalMs) {
    const backOffMs = Math.min(job.intervalMs / 2, maxBackOffMs);
    // In memory only: a restart falls back to the regular next run.
    job.nextRunAt = now + backOffMs;
    console.log(`${tag} retry ${attempts} for ${nameOf(job)} in ${Math.round(backOffMs)}ms`);
  }
}

const nameOf = ({ appId, taskId }: RuntimeJob) => `${appId}/${taskId}`;
