import { createHash } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { readDeclaredJobs, syncAppJobs } from './app-jobs.ts';
import { DeterministicClock } from './deterministic-clock.ts';
import { createJobIdentityHash, createNotificationJobIdentity } from './job-identity.ts';
import { type RuntimeGrant, RuntimeGrantSqliteStore } from './runtime-grant-sqlite-store.ts';
import { type RuntimeJobPersistence, RuntimeJobScheduler } from './runtime-job-scheduler.ts';
import {
  type RuntimeJobEvent,
  type RuntimeJobSnapshot,
  transitionJobState,
} from './runtime-job-state-machine.ts';
import { InMemoryRuntimeJobStore, RuntimeJobStore } from './runtime-job-store.ts';
import { RuntimeRecordStore } from './runtime-record-store.ts';
import { MAX_IN_MEMORY, RuntimeRecords } from './runtime-records.ts';

const appId = 'app.local.unit';
const { jobs: declared } = readDeclaredJobs(appId, {
  format_version: 2,
  wake: { triggers: [60, 600].map((intervalSec) => ({ type: 'schedule', intervalSec })) },
  concurrency: { maxConcurrentRuns: 1, dedupeWindowSec: 30 },
  recoveryBehavior: { maxRetries: 2 },
});

function startScheduler(store: RuntimeJobPersistence, clock = new DeterministicClock(1000)) {
  const scheduler = new RuntimeJobScheduler(clock);
  scheduler.attachStore(store);
  syncAppJobs(scheduler, appId, declared);
  return scheduler;
}

function closedAtEnd<Store extends { close(): void }>(store: Store): Store {
  onTestFinished(() => store.close());
  return store;
}

test('the stored identity hash covers lane, source and key, in that order', () => {
  const identity = createNotificationJobIdentity({ appId: 'a', notificationId: 'n', actionId: '' });
  const expected = createHash('sha256').update('["notification","a:n:click","n:click"]');
  expect(createJobIdentityHash(identity)).toBe(expected.digest('hex'));
});

test('a job moves through its states, and a late start is rejected', () => {
  const run = (waitMs: number, ...events: RuntimeJobEvent[]) => {
    const clock = new DeterministicClock(1000);
    const admitted = transitionJobState({ state: 'PENDING' }, { type: 'admit' }, clock);
    clock.advance(waitMs);
    return [{ type: 'start' } as const, ...events].reduce<RuntimeJobSnapshot>(
      (snapshot, event) => transitionJobState(snapshot, event, clock),
      admitted,
    );
  };
  const done = { type: 'cleanupDone' } as const;
  expect([
    run(5000),
    run(5001),
    run(0, { type: 'fail' }, done),
    run(0, { type: 'fail', reason: 'TIMEOUT' }, done),
    run(0, { type: 'checkpoint' }, { type: 'suspend' }, { type: 'resume' }),
  ]).toEqual([
    { state: 'RUNNING' },
    { state: 'REJECTED', rejectReason: 'STALE_ADMISSION' },
    { state: 'COMPLETED' },
    { state: 'FAILED', rejectReason: 'TIMEOUT' },
    { state: 'PENDING' },
  ]);
  expect(() => run(0, { type: 'suspend' })).toThrow('transition: RUNNING + suspend');
});

test('a due job is taken once, and its next run survives a restart', async () => {
  const store = closedAtEnd(new RuntimeJobStore(await useTemporaryUserData()));
  const clock = new DeterministicClock(1000);
  const scheduler = startScheduler(store, clock);
  const dueCounts = [59_999, 1, 0].map((ms) => {
    clock.advance(ms);
    return scheduler.takeDueJobs().length;
  });
  expect(dueCounts).toEqual([0, 1, 0]);
  const restarted = startScheduler(store).list();
  expect(restarted).toEqual(scheduler.list().map((job) => ({ ...job, runtime: undefined })));
  expect(restarted[0]).toMatchObject({ taskId: 'wake:schedule-0', nextRunAt: 121_000 });
});

test("an app's policy throttles and retries its jobs", () => {
  const scheduler = startScheduler(new InMemoryRuntimeJobStore());
  const [job, other] = scheduler.list();
  if (!job || !other) throw new Error('jobs are missing');
  const fail = () => scheduler.recordDispatchFailure(job.id).shouldRetry;
  expect([fail(), fail(), fail()]).toEqual([true, true, false]);
  scheduler.recordDispatchSuccess(job.id, 1_000_000);
  expect(fail()).toBe(true);
  expect(scheduler.shouldThrottle(job, 1_005_000)).toBe('dedupe window 30s (5s elapsed)');
  expect(scheduler.shouldThrottle(job, 1_031_000)).toBeNull();
  scheduler.admit(other.id);
  expect(scheduler.shouldThrottle(job, 1_031_000)).toBe('maxConcurrentRuns 1 (1 running)');
});

test('after months of wakes, only the newest records are in memory', () => {
  const records = new RuntimeRecords();
  const decision = { appId, plane: 'control', policyVersion: 'v', verdict: 'allow' } as const;
  const runIds = Array.from({ length: MAX_IN_MEMORY + 5 }, () => {
    const { decisionId } = records.createDecision(decision);
    return records.startRun({ appId, decisionId }).runId;
  });
  expect(records.listRuntimeRuns().map(({ runId }) => runId)).toEqual(runIds.slice(5));
  expect(records.listDecisionLogs()).toHaveLength(MAX_IN_MEMORY);
});

test('checkpoints and grants outlive the process that wrote them', async () => {
  const userData = await useTemporaryUserData();
  const openRecords = () => new RuntimeRecords(closedAtEnd(new RuntimeRecordStore(userData)));
  const records = openRecords();
  const decision = { appId, plane: 'control', policyVersion: 'v', verdict: 'allow' } as const;
  const { decisionId } = records.createDecision(decision);
  const { runId } = records.startRun({ appId, jobId: 'job', decisionId });
  expect(records.saveRuntimeCheckpoint({ appId: 'other', runId, checkpoint: 1 })).toBeNull();
  records.saveRuntimeCheckpoint({ appId, runId, checkpoint: { page: 3 } });
  records.finishRun(runId, 'completed');
  const latest = openRecords().getLatestRuntimeCheckpoint(appId, 'job');
  expect(latest).toMatchObject({ runId, checkpoint: { page: 3 } });

  const grant: RuntimeGrant = {
    grantId: 'g',
    appId,
    capability: 'fs:bookmark',
    kind: 'file',
    access: 'read',
    platform: 'linux',
    degraded: true,
    bookmarkStrict: false,
    createdAt: '2026-01-01T00:00:00.000Z',
  };
  const revoked = { ...grant, revokedAt: '2026-02-01T00:00:00.000Z' };
  const grants = closedAtEnd(new RuntimeGrantSqliteStore(userData));
  for (const saved of [grant, revoked]) grants.saveGrant(saved);
  expect(closedAtEnd(new RuntimeGrantSqliteStore(userData)).loadAll()).toEqual([revoked]);
});
