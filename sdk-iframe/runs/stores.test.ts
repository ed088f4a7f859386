import { mkdtempSync, readdirSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  createLedger,
  LEDGER_GATES,
  missingHardGates,
  setStatus,
  statusTransition,
  transitionGate,
} from '../../contracts/authoring/delivery-ledger.ts';
import { type RunEventName, readRunEvents } from '../../contracts/authoring/run-events.ts';
import type { WorkflowEvent } from '../../contracts/authoring/workflow-events.ts';
import { createRunEventRecord } from './event-record.ts';
import { LedgerStore } from './ledger-store.ts';
import { RUN_EVENT_BUFFER_LIMIT } from './run-event-stream.ts';
import { AuthoringRunStore } from './run-store.ts';
import { RunStreams } from './run-streams.ts';
import { eventToLegacySse, readWorkflowEventsFromWorkspace } from './workflow-events.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'runs-'));

test("a run's status follows its last deciding event", () => {
  const store = new AuthoringRunStore(newFolder());
  const waiting = { status: 'waiting_plan_approval', planId: 'p1' };
  const cases: [RunEventName, object, object][] = [
    ['cli_text', {}, { status: 'agent_running', lastEvent: 'cli_text', lastSseSeq: 1 }],
    ['done', { ok: false }, { status: 'completed', terminalReason: null }],
    ['done', { planOnly: true, planId: 'p1' }, waiting],
    ['plan_event', { type: 'draft', plan: { planId: 'p1' } }, waiting],
    [
      'cli_done',
      { isError: true, message: 'no' },
      { status: 'failed_terminal', terminalReason: 'no' },
    ],
    [
      'cli_done',
      { ok: false, recoverable: true },
      { status: 'failed_recoverable', recoverableReason: 'cli_done_error' },
    ],
    ['error', { reason: 'stall' }, { status: 'failed_terminal', terminalReason: 'stall' }],
  ];
  for (const [index, [event, data, expected]] of cases.entries()) {
    const runId = `run-${index}`;
    store.upsertRun(runId, { status: 'agent_running' });
    store.appendEvent(runId, createRunEventRecord({ runId, appId: '' }, 1, event, data));
    expect(store.readRun(runId), event).toMatchObject(expected);
  }
  expect(store.markProcessLost('run-1')?.status).toBe('completed');
  expect(store.upsertRun('..', { status: 'running' })).toBeUndefined();
});

test('a replay begins with the first event, however long the run', async () => {
  const streams = new RunStreams(new AuthoringRunStore(newFolder()));
  const { stream } = streams.start('run-long', {});
  const delta = { type: 'stream_event' };
  for (let seq = 1; seq <= RUN_EVENT_BUFFER_LIMIT + 5; seq++) stream.append('message', delta);
  stream.append('done', { ok: true });
  const numbers: number[] = [];
  for await (const { data } of readRunEvents(stream.subscribe(2))) numbers.push(data.sseSeq);
  expect(numbers).toEqual(
    Array.from({ length: RUN_EVENT_BUFFER_LIMIT + 4 }, (_, index) => index + 3),
  );
});

test('records merge, an undefined field is removed, and a session needs a conversation id', () => {
  const store = new AuthoringRunStore(newFolder());
  store.upsertRun('run-1', { providerSessionId: 's1', appId: 'demo' });
  store.upsertRun('run-1', { providerSessionId: undefined, planId: null });
  expect(store.readRun('run-1')).toMatchObject({ appId: 'demo', planId: null });
  expect(store.readRun('run-1')).not.toHaveProperty('providerSessionId');

  expect(store.writeSession('cli', 'demo', { sessionId: 's1' })).toBeUndefined();
  store.writeSession('sdk', 'demo', { sessionId: 's1', cwd: 'here' });
  store.writeSession('sdk', 'demo', { providerSessionId: 's2' });
  expect(store.readSession('sdk', 'demo')).toMatchObject({ sessionId: 's2', cwd: 'here' });
  store.clearSession('sdk', 'demo');
  expect(store.readSession('sdk', 'demo')).toBeUndefined();
});

test('a ledger recovers from a failed gate, and is done only with all eight', () => {
  const ledger = createLedger({ runId: 'run-1', appId: 'demo' });
  const steps: [string, 'passed' | 'failed', boolean, string][] = [
    ['validate', 'passed', true, 'running'],
    ['validate', 'failed', false, 'running'],
    ['intent', 'passed', false, 'running'],
    ['pack', 'failed', true, 'failed'],
    ['install', 'failed', false, 'failed'],
    ['install', 'passed', true, 'failed'],
    ['pack', 'passed', true, 'running'],
  ];
  for (const [gate, state, changed, status] of steps) {
    const result = transitionGate(ledger, { gate, state });
    expect([result.changed, ledger.status], `${gate} ${state}`).toEqual([changed, status]);
  }
  for (const gate of missingHardGates(ledger)) transitionGate(ledger, { gate, state: 'passed' });
  expect([setStatus(ledger, 'aborted'), ledger.status]).toEqual([false, 'done']);
});

test('ledger files are settled once, rotated when huge, and removed when old and finished', () => {
  const root = newFolder();
  const store = new LedgerStore(root);
  const pass = (runId: string, gate: (typeof LEDGER_GATES)[number]) =>
    store.appendTransition('demo', runId, { ts: '', gate, state: 'passed', reason: null });
  for (const gate of LEDGER_GATES) pass('complete', gate);
  store.appendTransition('demo', 'complete', statusTransition('failed', 'server_restart'));
  store.appendTransition('demo', 'stopped', statusTransition('aborted', 'user-abort'));
  pass('lost', 'pack');
  expect([store.sweepRunningLedgersOnStartup(), store.sweepRunningLedgersOnStartup()]).toEqual([
    2, 0,
  ]);
  expect(
    ['complete', 'stopped', 'lost'].map(
      (id) => store.readLedgerSnapshot('demo', id)?.at(-1)?.reason,
    ),
  ).toEqual(['startup_backfill', 'user-abort', 'server_restart']);
  expect(pass('..', 'pack')).toEqual({ ok: false, reason: 'invalid id' });

  pass('live', 'validate');
  truncateSync(join(root, 'demo', 'live.jsonl'), 50 * 1024 * 1024);
  pass('live', 'pack');
  expect(store.readLedgerSnapshot('demo', 'live')).toMatchObject([{ gate: 'pack' }]);
  const longAgo = new Date(Date.now() - 25 * 3_600_000);
  for (const name of readdirSync(join(root, 'demo'))) {
    if (name !== 'lost.jsonl') utimesSync(join(root, 'demo', name), longAgo, longAgo);
  }
  expect(store.gcTerminalLedgers()).toBe(3);
  expect(readdirSync(join(root, 'demo')).sort()).toEqual(['live.jsonl', 'lost.jsonl']);
});

test('workflow events map to run events, and are replayed only for their own run', () => {
  const event = (fields: Partial<WorkflowEvent>): WorkflowEvent => ({
    schema: 'kivostrell.events.v1',
    runId: 'run-1',
    ...fields,
  });
  const install = event({ type: 'gate', gate: 'install', state: 'passed' });
  const ready = event({ type: 'gate', gate: 'host_ready', state: 'passed', runState: 'Sealed' });
  const ends = [event({ type: 'terminate', runState: 'Aborted' }), event({ type: 'terminate' })];
  expect([install, ready, ...ends].flatMap(eventToLegacySse)).toMatchObject([
    { event: 'delivery_event', data: { ledgerStatus: 'running', reason: null } },
    { event: 'progress_event', data: { phase: 'install' } },
    { event: 'delivery_event', data: { ledgerStatus: 'done' } },
    { event: 'error', data: { message: 'KivoStrell delivery failed' } },
    { event: 'done' },
  ]);

  const cwd = newFolder();
  const replay = (options?: object) =>
    readWorkflowEventsFromWorkspace({ cwd, runId: 'run-1', ...options });
  expect(replay().reason).toBe('missing_workspace_lock');
  const lock = { schema: 'kivostrell.workspace.v1', runId: 'run-1', eventsPath: 'events.jsonl' };
  writeFileSync(join(cwd, '.kivostrell-workspace.json'), JSON.stringify(lock));
  expect(replay().reason).toBe('read_failed');
  const lines = [event({ runId: 'old' }), install, ready].map((line) => JSON.stringify(line));
  writeFileSync(join(cwd, 'events.jsonl'), lines.join('\r\n'));
  expect(replay()).toMatchObject({ events: [install, ready], truncated: false });
  const installedId = 'app.local.app-draft';
  const named = event({ appId: installedId, type: 'gate' });
  writeFileSync(join(cwd, 'events.jsonl'), JSON.stringify(named));
  expect(['APP-draft', installedId, 'APP-other'].map((appId) => replay({ appId }).events)).toEqual([
    [named],
    [named],
    [],
  ]);
  writeFileSync(join(cwd, 'events.jsonl'), lines.join('\r\n'));
  expect(replay({ maxBytes: 150 })).toMatchObject({ events: [ready], truncated: true });
  expect(replay({ runId: 'run-2' })).toMatchObject({ events: [], reason: 'run_id_mismatch' });
});
