import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { openPushStore } from '@kivostrell/kivoagent';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { WakeEvent } from '../../contracts/app-bridge/page-messages.ts';
import { writeApp } from '../../testing/app-views.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { setDesktop } from '../core/desktop.ts';
import { replayPendingPushes } from './agent-push-runtime.ts';
import { unregisterAppJobs } from './entry.ts';
import { type HardwareMetrics, HardwareMetricsProvider } from './hardware-metrics-provider.ts';
import { InferenceGateway } from './inference-gateway.ts';
import { syncInstalledJobs } from './installed-jobs.ts';
import { initNotifyBridge } from './notify-bridge.ts';
import { RecursionFuse } from './recursion-fuse.ts';
import { RuntimeGrantSqliteStore } from './runtime-grant-sqlite-store.ts';
import { RuntimeGrants } from './runtime-grant-store.ts';
import { startRuntimeJobRunner } from './runtime-job-runner.ts';
import * as permissions from './runtime-permission-store.ts';
import { RuntimeRecords } from './runtime-records.ts';
import { RuntimeWakeManager } from './runtime-wake-manager.ts';
import { closeRuntimeJobScheduler, getRuntimeJobScheduler } from './services.ts';

const [minute, hour] = [60_000, 3_600_000];
const start = Date.parse('2026-03-02T00:00:00Z');
let userData: string;

beforeEach(async () => {
  userData = await useTemporaryUserData();
  vi.useFakeTimers({ now: start, toFake: ['Date', 'setInterval', 'clearInterval'] });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  onTestFinished(() => {
    closeRuntimeJobScheduler();
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
});

function installApp(appId: string, intervalSec: number, sections: object = {}) {
  const wake = { triggers: [{ type: 'schedule', intervalSec }] };
  const handlers = JSON.stringify({ format_version: 2, tools: [], wake, ...sections });
  writeApp({ userData }, appId, { 'index.html': '', 'handlers.json': handlers });
}

function createAdmission(deliver: (appId: string) => boolean | Promise<boolean> = () => true) {
  const records = new RuntimeRecords();
  const fuse = new RecursionFuse(records);
  const hardware = new HardwareMetricsProvider();
  const events: WakeEvent[] = [];
  const wakes = new RuntimeWakeManager({
    ...{ records, fuse, hardware },
    deliver: (appId, event) => events.push(event) > 0 && deliver(appId),
  });
  const minutesOf = (appId: string) =>
    events
      .filter((event) => event.appId === appId)
      .map(({ createdAt }) => (Date.parse(createdAt) - start) / minute);
  const denials = () => records.listDecisionLogs().filter(({ verdict }) => verdict === 'deny');
  return { records, fuse, hardware, wakes, events, minutesOf, denials };
}

/** A start of the program, which keeps nothing of the previous one but its files. */
async function boot(wakes: RuntimeWakeManager, intervalMs = 5000) {
  closeRuntimeJobScheduler();
  const scheduler = getRuntimeJobScheduler();
  await syncInstalledJobs(scheduler);
  const stop = startRuntimeJobRunner({ scheduler, wakes, intervalMs });
  onTestFinished(stop);
  return stop;
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const jump = (ms: number) => vi.setSystemTime(Date.now() + ms);
const steps = (from: number, to: number, step: number) =>
  Array.from({ length: Math.floor((to - from) / step) + 1 }, (_, index) => from + index * step);

test('a changed interval counts from the last run, also after a restart', async () => {
  installApp('app.edited', 24 * 3600);
  const { wakes, minutesOf } = createAdmission();
  await boot(wakes, hour);
  await pass(30 * hour);
  installApp('app.edited', 2 * 3600);
  await syncInstalledJobs(getRuntimeJobScheduler());
  await boot(wakes, hour);
  await pass(4 * hour);
  installApp('app.edited', 12 * 3600);
  await syncInstalledJobs(getRuntimeJobScheduler());
  await pass(20 * hour);
  expect(minutesOf('app.edited').map((minutes) => minutes / 60)).toEqual([24, 30, 32, 34, 46]);
});

test('a week of restarts, sleep and clock jumps fires no job twice, in a burst or for a deleted app', async () => {
  installApp('app.often', 6 * 3600, { concurrency: { dedupeWindowSec: 60 } });
  for (const appId of ['app.daily', 'app.deleted', 'app.vanished']) installApp(appId, 24 * 3600);
  const { wakes, minutesOf } = createAdmission();
  const hoursOf = (appId: string) => minutesOf(appId).map((minutes) => minutes / 60);

  await boot(wakes, hour);
  await pass(24 * hour);
  // A restart right after a run doesn't repeat it.
  const stop = await boot(wakes, hour);
  await pass(6 * hour);
  for (const appId of ['app.deleted', 'app.vanished']) {
    rmSync(join(userData, 'apps', appId), { recursive: true });
  }
  await unregisterAppJobs('app.deleted');
  stop();
  jump(30 * hour); // Switched off until hour 60.
  await boot(wakes, hour);
  await pass(12 * hour);
  jump(49 * hour); // Asleep; the next tick is at hour 122.
  await pass(13 * hour);
  jump(-100 * hour); // The clock is set back from 134 to 34.
  await pass(34 * hour);

  expect(hoursOf('app.often')).toEqual([
    ...steps(6, 30, 6),
    ...steps(60, 72, 6),
    ...steps(122, 134, 6),
    ...steps(41, 68, 6),
  ]);
  expect(hoursOf('app.daily')).toEqual([24, 60, 122, 59]);
  expect([hoursOf('app.deleted'), hoursOf('app.vanished')]).toEqual([[24], [24]]);
});

test('retries, "drop" and the dedupe window still hold after a restart', async () => {
  installApp('app.retried', 600, { recoveryBehavior: { maxRetries: 2 } });
  installApp('app.dropped', 600, { recoveryBehavior: { maxRetries: 2, timeoutBehavior: 'drop' } });
  installApp('app.deduped', 300, { concurrency: { dedupeWindowSec: 400 } });
  const { wakes, minutesOf } = createAdmission((appId) =>
    appId === 'app.deduped' ? true : Promise.reject(new Error('load failed')),
  );
  await boot(wakes);
  await boot(wakes);
  await pass(25 * minute);
  expect(['app.retried', 'app.dropped', 'app.deduped'].map(minutesOf)).toEqual([
    [10, 10.5, 11, 21],
    [10, 20],
    [5, 15, 25],
  ]);
});

test('a slow load holds up no later tick, and an app deleted meanwhile is not woken', async () => {
  for (const appId of ['app.a-slow', 'app.b-deleted', 'app.c']) installApp(appId, 60);
  const load = Promise.withResolvers<boolean>();
  const { wakes, events } = createAdmission(() => load.promise);
  await boot(wakes);
  await pass(90_000);
  await unregisterAppJobs('app.b-deleted');
  load.resolve(true);
  await pass(5000);
  expect(events.map(({ appId }) => appId)).toEqual(['app.a-slow', 'app.c']);
});

test.each([
  ['overwritten', (bytes: Buffer) => bytes.fill('x')],
  ['damaged inside', (bytes: Buffer) => bytes.fill(0xff, 4096)],
])('a job database that is %s is set aside and rebuilt', async (_, damage) => {
  installApp('app.kept', 60);
  const { wakes, minutesOf } = createAdmission();
  await boot(wakes);
  closeRuntimeJobScheduler();
  const file = join(userData, 'runtime', 'runtime-jobs.sqlite');
  const damaged = damage(readFileSync(file));
  writeFileSync(file, damaged);
  await boot(wakes);
  await pass(minute);
  expect(minutesOf('app.kept')).toEqual([1]);
  const aside = readdirSync(join(userData, 'runtime')).find((name) => /damaged-\d+$/.test(name));
  expect(readFileSync(join(userData, 'runtime', `${aside}`)).equals(damaged)).toBe(true);
});

const click = (appId: string, chainId?: string) => ({
  appId,
  source: 'notification' as const,
  reason: 'notification.click',
  payload: {},
  jobIdentity: { lane: 'notification', sourceEventId: 's', idempotencyKey: 'k' },
  ...(chainId && { chainId }),
});

test('a chain of wakes is stopped by count or age, and the record says why', async () => {
  const { wakes, events, denials, records } = createAdmission((appId) => appId === 'app.a');
  for (let wake = 0; wake < 18; wake++) await wakes.dispatchWake(click('app.a', 'loop'));
  expect(events).toHaveLength(16);
  expect(denials()[0]).toMatchObject({ rejectReason: 'RECURSION_FUSE', inputs: { jobWakes: 17 } });

  const other = () => wakes.dispatchWake(click('app.b', 'loop'));
  expect(await other()).toMatchObject({ ok: true, delivered: false });
  const statuses = records.listRuntimeRuns().map(({ status }) => status);
  expect(statuses.slice(-2)).toEqual(['completed', 'pending']);
  jump(600_001);
  expect(await other()).toEqual({ ok: false, delivered: false, rejectReason: 'RECURSION_FUSE' });
});

test('pushes wait while the computer stays hot, and then arrive once', async () => {
  const deliver = vi.fn(() => true);
  const { wakes, hardware, events, denials } = createAdmission(deliver);
  const hot: HardwareMetrics = { ...hardware.read(), thermalState: 'critical' };
  const reading = vi.spyOn(hardware, 'read').mockReturnValue(hot);
  expect([0, 30_000].map((ms) => hardware.admit(start + ms).canStartWake)).toEqual([true, true]);
  jump(30_001);

  const store = openPushStore(join(userData, 'pushes.db'));
  onTestFinished(() => store.close());
  const row = { app_id: 'app.a', schedule_id: 's', idempotency_key: null, fired_at: 't' };
  for (const payload_json of ['{', '{"n":1}', '{"n":2}']) store.add({ ...row, payload_json });
  const replay = () => replayPendingPushes(store, wakes, 'app.a');
  await replay();
  expect(store.getPendingPayloads('app.a')).toHaveLength(2);
  expect(denials()).toMatchObject([1, 2].map(() => ({ rejectReason: 'THERMAL_LIMIT' })));

  reading.mockRestore();
  deliver.mockReturnValueOnce(true).mockImplementationOnce(() => {
    throw new Error('the page has crashed');
  });
  await Promise.all([replay(), replay()]);
  const jobIdentity = { sourceEventId: 'app.a:s:t', idempotencyKey: 's:t' };
  expect(events).toMatchObject([1, 2, 2].map((n) => ({ payload: { n }, jobIdentity })));
  expect(store.getPendingPayloads('app.a')).toEqual([]);
});

test('model calls stop at the budgets of a call, a day and a chain', async () => {
  const { records, fuse } = createAdmission();
  const gateway = new InferenceGateway(records, fuse);
  const call = async (tokens: number, more: object = {}, model = async () => 'answer') => {
    const manifestBudget = { dailyTokens: 1000, perRunTokens: 990 };
    const request = { appId: 'app.a', prompt: 'ten chars.', maxTokens: tokens - 3, manifestBudget };
    const result = await gateway.run({ ...request, ...more }, model);
    return result.ok ? result.answer : result.rejectReason;
  };
  await expect(call(500, {}, () => Promise.reject(new Error('down')))).rejects.toThrow('down');
  const refused = 'BUDGET_EXCEEDED';
  const outcomes = [await call(991), await call(990), await call(11), await call(10)];
  expect(outcomes).toEqual([refused, 'answer', refused, 'answer']);
  const manifestBudget = { dailyTokens: 1e9, perRunTokens: 1e9 };
  expect(await call(1e6, { manifestBudget })).toBe(refused);

  jump(24 * hour);
  for (let index = 0; index < 8; index++) expect(await call(9, { chainId: 'c' })).toBe('answer');
  expect(await call(9, { chainId: 'c' })).toBe('RECURSION_FUSE');
});

test("grants and permissions belong to one app, and end when they're revoked or expire", () => {
  const store = new RuntimeGrantSqliteStore(userData);
  onTestFinished(() => store.close());
  const { grantId } = new RuntimeGrants(store).createFileGrant({
    ...{ appId: 'a', scopePath: 'notes', degraded: false, bookmarkStrict: true },
    kind: 'file',
    access: 'read',
  });
  const revoke = (appId: string) => new RuntimeGrants(store).revokeRuntimeGrant(appId, grantId);
  expect(['b', 'a', 'a'].map(revoke)).toEqual([false, true, false]);

  permissions.grantRuntimePermission('a', 'brief', 'cross_webview', 1000);
  permissions.grantRuntimePermission('a', 'session', 'session');
  permissions.clearRuntimeSessionPermissions('a');
  const held = () =>
    ['brief', 'session'].filter((one) => permissions.hasRuntimePermission('a', one));
  jump(1000);
  expect(held()).toEqual(['brief']);
  jump(1);
  expect(held()).toEqual([]);
});

test('the notify endpoint takes only small posts with its token, and leaves nothing behind', async () => {
  vi.stubEnv('HOME', userData);
  const notify = vi.fn();
  setDesktop({ notify } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const records: unknown[] = [];
  const bridge = await initNotifyBridge((record) => records.push(record));
  if (!bridge) throw new Error('The bridge did not start');
  const token = /Token: (\w+)/.exec(readFileSync(bridge.helperPath, 'utf8'))?.[1] ?? '';
  const cases: [path: string, token: string, body: string, status: number][] = [
    ['/notify?a', token, 'title=a', 404],
    ['/notify', '0'.repeat(48), 'title=a', 401],
    ['/notify', token, 'title=a&x='.padEnd(16_385, 'x'), 413],
    ['/notify', token, 'title=+', 400],
    ['/notify', token, 'body=b&x='.padEnd(16_384, 'x'), 204],
  ];
  for (const [path, given, body, status] of cases) {
    const request = { method: 'POST', headers: { 'X-Kivostrell-Token': given }, body };
    expect((await fetch(`http://127.0.0.1:${bridge.port}${path}`, request)).status).toBe(status);
  }
  expect(notify.mock.calls).toMatchObject([[{ title: 'KivoAgent', body: 'b' }]]);
  expect(records).toEqual([{ title: '', body: 'b', receivedAt: start }]);

  const run = promisify(execFile);
  if (await run('curl', ['--version']).catch(() => undefined)) {
    const title = '@"a" & $(b) 100% 好';
    await run(`${process.env.KIVOSTRELL_DESKTOP_NOTIFY_CMD}`, [title]);
    expect(notify).toHaveBeenLastCalledWith(expect.objectContaining({ title, body: title }));
  }
  await bridge.close();
  expect(existsSync(bridge.helperPath)).toBe(false);
  expect(process.env.KIVOSTRELL_DESKTOP_NOTIFY_CMD).toBeUndefined();
});
