import { appendFile, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ErrorSample } from '../../contracts/log-events.ts';
import { stopAtEveryFileOperation } from '../../testing/failing-files.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import {
  getAppContainerDir,
  getAppsRoot,
  resolveAppLogPath,
  resolveAppRevMetaPath,
  setActiveAppMode,
} from '../app-home/app-paths.ts';
import { addTrialCopy, removeTrialCopy } from '../app-home/trial-copies.ts';
import { getUserDataDir } from '../core/paths.ts';
import { appendJsonlEvent, type LogFile } from './envelope.ts';
import type { FoldedError } from './error-debouncer.ts';
import { healthFrom } from './health-rules.ts';
import { createLogFacade } from './log-facade.ts';
import { readJsonlTail } from './log-reader.ts';
import { appendRevLog, readLastRevFromLog } from './revision-log.ts';
import { AppSeqAllocator } from './sequence.ts';

const flags = vi.hoisted(() => ({ LIFECYCLE_LOG_WRITER: true }));
vi.mock('../core/flags.ts', () => ({ getFlags: () => flags }));

const appId = 'app.local.notes';
const sample: ErrorSample = {
  kind: 'js_error',
  message: 'x is not defined',
  stack: 'ReferenceError: x\n    at run (chrome-extension://a/b.js:1:1)',
};

beforeEach(async () => {
  flags.LIFECYCLE_LOG_WRITER = true;
  await useTemporaryUserData();
});

async function readLog(log: LogFile): Promise<Record<string, unknown>[]> {
  const text = await readFile(resolveAppLogPath(appId, log), 'utf8');
  return text
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
}

const append = (allocator: AppSeqAllocator, payload: object, log: LogFile = 'lifecycle') =>
  appendJsonlEvent(allocator, log, {
    app_id: appId,
    app_rev: 3,
    source: 'main',
    event_type: 'note',
    payload,
  });

test('an event is one line: the envelope fields in order, then the payload', async () => {
  const allocator = new AppSeqAllocator();
  const event = append(allocator, { source: 'debug', a: undefined, b: null, c: 'ü' });
  append(allocator, {});
  const [line = '', next = ''] = (
    await readFile(resolveAppLogPath(appId, 'lifecycle'), 'utf8')
  ).split('\n');
  expect(line).toBe(
    `{"schema_version":1,"seq":0,"event_id":"${event.event_id}","ts":"${event.ts}","app_id":"${appId}","app_rev":3,"source":"debug","event_type":"note","b":null,"c":"ü"}`,
  );
  expect(JSON.parse(next).seq).toBe(1);
});

test('after a restart the sequence continues above the highest number in any log', async () => {
  await mkdir(getAppContainerDir(appId), { recursive: true });
  await writeFile(
    resolveAppLogPath(appId, 'feedback'),
    '{"seq":41}\n{"seq":7}\n\n{"x":1}\n{"seq":"99"}',
  );
  await writeFile(resolveAppLogPath(appId, 'debug-audit'), '{"seq":500}\n');
  // Events that arrive while the logs are being preloaded keep their numbers.
  const allocator = new AppSeqAllocator();
  const ahead = allocator.init(appId);
  expect(allocator.nextSeq(appId)).toBe(42);
  expect(await ahead).toBe(43);

  // An unreadable log fails the event instead of restarting the sequence at 0.
  await mkdir(resolveAppLogPath(appId, 'violations'));
  allocator.reset(appId);
  expect(() => append(allocator, {})).toThrow('EISDIR');
  await rm(resolveAppLogPath(appId, 'violations'), { recursive: true });
  expect(append(allocator, {}).seq).toBe(42);

  // A line can be longer than what is usually read of a log.
  await appendFile(
    resolveAppLogPath(appId, 'violations'),
    `{"seq":50,"x":"${'x'.repeat(2 ** 21)}"}\n`,
  );
  allocator.reset(appId);
  expect(allocator.nextSeq(appId)).toBe(51);
});

test('a line truncated by a crash does not corrupt other lines', async () => {
  const allocator = new AppSeqAllocator();
  const commit = (rev: number) =>
    appendRevLog(allocator, { app_id: appId, app_rev: rev, action: 'delete', file: 'a' });
  expect(readLastRevFromLog(appId)).toBeNull();
  commit(1);
  await appendFile(resolveAppLogPath(appId, 'rev-log'), '{"event_type":"APP_REV_COMMITTED","app_r');
  expect(readLastRevFromLog(appId)).toBe(1);
  commit(2);
  expect(readLastRevFromLog(appId)).toBe(2);
  await writeFile(resolveAppLogPath(appId, 'rev-log'), '\0\0\0\n\n');
  expect(readLastRevFromLog(appId)).toBe(-1);
});

test('an interrupted write does not lose other events', async () => {
  const texts = async () => (await readJsonlTail(appId, 'lifecycle')).map(({ text }) => text);
  await stopAtEveryFileOperation({
    prepare: () => append(new AppSeqAllocator(), { text: 'before' }),
    run: () => append(new AppSeqAllocator(), { text: 'stopped' }),
    check: async () => {
      append(new AppSeqAllocator(), { text: 'after' });
      expect([
        ['before', 'after'],
        ['before', 'stopped', 'after'],
      ]).toContainEqual(await texts());
    },
  });
});

test('logs are written only with the flag on; errors of the chat and the shell go to a system log; observers always see app errors', async () => {
  for (const isOn of [false, true]) {
    flags.LIFECYCLE_LOG_WRITER = isOn;
    const log = createLogFacade(new AppSeqAllocator());
    const seen: FoldedError[] = [];
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    log.registerErrorObserver(() => {
      throw new Error('broken observer');
    });
    const remove = log.registerErrorObserver((fold) => seen.push(fold));

    log.lifecycle(appId, { event_type: 'deleted', reason: 'user_action' });
    log.feedback(appId, { event_type: 'user_report', issue: 'blank', note: undefined });
    log.violations(appId, 'hash', []);
    log.lifecycle('', { event_type: 'deleted', reason: 'nobody' });
    log.feedback('main-chat', { event_type: 'user_report', issue: 'blank', note: undefined });
    for (const id of ['main-chat', 'desktop-shell']) log.runtimeError(id, sample);
    log.runtimeError(appId, sample);
    log.runtimeError(appId, sample);
    log.flushErrors();
    remove();
    log.runtimeError(appId, sample);
    log.flushErrors();
    expect(warn).toHaveBeenCalledTimes(2);
    warn.mockRestore();
    const ofShell = await readFile(join(getUserDataDir(), 'logs', 'shell-errors.jsonl'), 'utf8');
    expect(JSON.parse(ofShell.split('\n')[0] ?? '')).toMatchObject({
      app_id: 'main-chat',
      sample: { message: sample.message },
    });

    const cleaned = 'ReferenceError: x\n    [stack cleaned — some frames filtered as internal]';
    expect(seen).toMatchObject([{ count: 2, app_id: appId, sample: { stack: cleaned } }]);
    if (!isOn) {
      await expect(readdir(getAppsRoot())).rejects.toThrow('ENOENT');
      continue;
    }
    expect(await readdir(getAppsRoot())).toEqual([appId]);
    expect(await readLog('lifecycle')).toMatchObject([
      { seq: 0, source: 'main', event_type: 'deleted', reason: 'user_action' },
    ]);
    expect(await readLog('feedback')).toMatchObject([
      { seq: 1, source: 'renderer', event_type: 'user_report', issue: 'blank' },
    ]);
    expect(await readLog('violations')).toMatchObject([
      { seq: 2, event_type: 'scan_complete', contentHash: 'hash', violations: [] },
    ]);
    expect(await readLog('runtime-errors')).toMatchObject([
      { seq: 3, event_type: 'js_error', count: 2, sample: { stack: cleaned } },
      { seq: 4, count: 1 },
    ]);
  }
});

test('events carry the new revision of an app, also after the clock was set back', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const log = createLogFacade(new AppSeqAllocator());
  await mkdir(getAppContainerDir(appId), { recursive: true });
  for (const rev of [1, 2]) {
    await writeFile(resolveAppRevMetaPath(appId), `${rev}`);
    log.lifecycle(appId, { event_type: 'deleted', reason: 'user_action' });
    vi.setSystemTime(Date.now() - 86_400_000);
    vi.advanceTimersByTime(2_000);
  }
  expect((await readLog('lifecycle')).map((line) => line.app_rev)).toEqual([1, 2]);
});

test('errors of a trial copy are in the log of its app, and reach neither its health nor a repair', async () => {
  const app = { appId, isOfBranch: false, newAppRequest: undefined };
  const copy = addTrialCopy({ ...app, session: {} as Session });
  const log = createLogFacade(new AppSeqAllocator());
  const observe = vi.fn();
  log.registerErrorObserver(observe);
  log.runtimeError(copy.id, sample);
  log.runtimeError(appId, sample);
  log.flushErrors();
  const lines = await readLog('runtime-errors');
  expect(lines).toMatchObject([{ app_id: appId, sample: { isTrial: true } }, { app_id: appId }]);
  expect(observe).toHaveBeenCalledOnce();
  expect(
    healthFrom(lines.map((line) => JSON.stringify(line)).join('\n'), Date.now()),
  ).toMatchObject({ errorCount1h: 1 });
  removeTrialCopy(copy.id);
});

test('an error of the main copy is marked, and never folded with the same one of the branch', async () => {
  const log = createLogFacade(new AppSeqAllocator());
  for (const mode of ['main', 'branch'] as const) {
    setActiveAppMode(appId, mode);
    log.runtimeError(appId, sample);
  }
  log.flushErrors();
  const samples = (await readLog('runtime-errors')).map((line) => line.sample as ErrorSample);
  expect(samples.map(({ isOfMain }) => isOfMain)).toEqual([true, undefined]);
});

test('a log that an app has filled is cut to its newest events, and the numbering goes on', async () => {
  const path = resolveAppLogPath(appId, 'feedback');
  const lines = Array.from(
    { length: 8_500 },
    (_, seq) => `{"seq":${seq},"x":"${'x'.repeat(1000)}"}`,
  );
  await mkdir(getAppContainerDir(appId), { recursive: true });
  await writeFile(path, `${lines.join('\n')}\n`);
  const log = createLogFacade(new AppSeqAllocator());
  log.feedback(appId, { event_type: 'user_report', issue: 'blank' });
  const kept = await readLog('feedback');
  expect((await stat(path)).size).toBeLessThanOrEqual(4 * 1024 * 1024);
  expect(kept.length).toBeGreaterThan(4000);
  expect(kept.slice(-2)).toMatchObject([{ seq: 8_499 }, { seq: 8_500, issue: 'blank' }]);
});

test('a failed log write causes a warning, not an exception', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  await mkdir(join(getAppContainerDir(appId), 'lifecycle.jsonl'), { recursive: true });
  createLogFacade(new AppSeqAllocator()).lifecycle(appId, { event_type: 'deleted', reason: 'x' });
  expect(warn).toHaveBeenCalledWith(
    `[lifecycle-log] append failed for ${appId}/deleted:`,
    expect.stringContaining('EISDIR'),
  );
  warn.mockRestore();
});
