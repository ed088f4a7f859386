import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setBeingCreated } from './authoring/creations.ts';
import { useBuildProgress } from './build-progress.ts';
import type { BuildPhase } from './build-session.ts';
import { useChatStore } from './chat/chat-store.ts';
import { useUIStore } from './ui/ui-store.ts';

const kivoagentAbort = vi.hoisted(() => vi.fn(async () => ({ ok: true })));
vi.mock('../desktop-api.ts', () => ({ desktopAPI: () => ({ kivoagentAbort }) }));

const build = useBuildProgress.getState();
const session = () => useBuildProgress.getState().sessions.kivoagent;
const start = (appId = 'app.timer') => build.startSession('kivoagent', appId, appId, 'create');
const HOUR_MS = 3_600_000;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  kivoagentAbort.mockClear();
  useUIStore.setState({ locale: 'en' });
});
afterEach(() => {
  build.clearSession();
  vi.useRealTimers();
});

test('progress stays within its phase and only falls back after a pause', () => {
  start();
  const steps: [BuildPhase, number | null, BuildPhase, number][] = [
    ['coding', null, 'coding', 25],
    ['coding', 99, 'coding', 62],
    ['planning', null, 'coding', 62],
    ['paused', null, 'paused', 62],
    ['coding', null, 'coding', 25],
  ];
  for (const [asked, percent, phase, progressPct] of steps) {
    build.updatePhase('kivoagent', asked, percent);
    expect(session(), asked).toMatchObject({ phase, progressPct });
  }
  for (let call = 0; call < 30; call++) build.addToolActivity('kivoagent', 'write_file', 'a.js');
  vi.advanceTimersByTime(60_000);
  expect(session()).toMatchObject({ progressPct: 62, writeToolCount: 30, elapsedSec: 60 });
  expect([session()?.activities.length, session()?.scrollLog.length]).toEqual([2, 20]);
});

test('a placeholder takes the id of the app that it stood for, or is dropped', () => {
  build.updatePhase('kivoagent', 'coding');
  vi.advanceTimersByTime(301_000);
  expect(session()).toBeNull();
  build.updatePhase('kivoagent', 'coding');
  build.setDone('kivoagent', 'app.timer');
  expect(session()).toMatchObject({ appId: 'app.timer', phase: 'done', progressPct: 100 });
});

test('a finished build lingers, and its timer spares the next one', () => {
  start();
  build.setDone('kivoagent', 'app.other');
  expect(session()?.phase).toBe('exploring');
  build.setDone('kivoagent', 'app.timer');
  start();
  expect(session()?.phase).toBe('done');
  start('app.next');
  vi.advanceTimersByTime(5_000);
  expect(session()?.appId).toBe('app.next');
});

test("a silent build is aborted after an hour, unless it waits, was cancelled or is the app builder's", async () => {
  start();
  build.setPaused('kivoagent');
  await vi.advanceTimersByTimeAsync(2 * HOUR_MS);
  build.updatePhase('kivoagent', 'idle');
  await vi.advanceTimersByTimeAsync(2 * HOUR_MS);
  start();
  setBeingCreated('app.timer', true);
  await vi.advanceTimersByTimeAsync(2 * HOUR_MS);
  setBeingCreated('app.timer', false);
  expect(kivoagentAbort).not.toHaveBeenCalled();

  build.clearSession();
  start();
  // The computer sleeps for two nights. The second time, the agent's next event precedes the first tick.
  vi.setSystemTime(Date.now() + 8 * HOUR_MS);
  await vi.advanceTimersByTimeAsync(HOUR_MS - 1_000);
  expect(session()?.phase).toBe('exploring');
  vi.setSystemTime(Date.now() + 8 * HOUR_MS);
  build.updatePhase('kivoagent', 'exploring');
  await vi.advanceTimersByTimeAsync(HOUR_MS - 1_000);
  expect(session()?.phase).toBe('exploring');
  await vi.advanceTimersByTimeAsync(3_000);
  expect(session()?.errorMessage).toBe('Task timed out — no response for 60 minutes');
  await vi.advanceTimersByTimeAsync(5_000);
  expect(session()).toBeNull();
  expect(kivoagentAbort).toHaveBeenCalledOnce();
  expect(useChatStore.getState().getMessages('kivoagent-1')).toMatchObject([
    { content: expect.stringContaining('has not responded for 60 minutes') },
  ]);
});
