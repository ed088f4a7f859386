import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readJsonLines } from '@kivostrell/node-kit/json-lines';
import { expect, test } from 'vitest';
import { formatApprovedPlanForPrompt } from './plan-prompt.ts';
import { AuthoringPlanStore, type ExecutionBinding } from './plan-store.ts';

const ids = { planId: 'p', runId: 'r1', appId: 'app', op: 'create', prompt: ' A timer ' } as const;
const openStore = () => new AuthoringPlanStore({ root: mkdtempSync(join(tmpdir(), 'plans-')) });
const typesIn = (path: string | null) =>
  readJsonLines<{ type: string }>(path ?? '')?.map(({ type }) => type);

test("a model's payload is reduced to texts within limits, and needs a step", () => {
  const store = openStore();
  const steps = [{ title: ' ', description: 'a' }, { other: 1 }, null, ...'bcdefg'];
  const capability_plan = {
    python: { required: 'true' },
    host_process: { required: true },
    manifestCapabilities: ['storage', 'fs.appWrite', 'telepathy', 'host.network.fetch'],
    sharedLibs: ['Chart.js', 'jQuery', 'highlight', 'dayjs'],
    x: 1,
  };
  const plannerPayload = { title: 't'.repeat(200), steps, risks: [{ risk: 'r' }], capability_plan };
  expect(store.createDraft({ ...ids, planId: '..', plannerPayload })).toBeNull();
  expect(() => store.createDraft({ ...ids, plannerPayload: { steps: [' '] } })).toThrow(
    'planner_steps_required',
  );
  expect(readdirSync(store.root)).toEqual([]);

  const plan = store.createDraft({ ...ids, plannerPayload });
  expect(store.readPlan('p')).toEqual(plan);
  expect(plan).toMatchObject({
    title: 't'.repeat(120),
    summary: 'A timer',
    steps: [...'abcde'],
    risks: ['r'],
    capabilityPlan: {
      manifestCapabilities: ['storage', 'host.network.fetch'],
      sharedLibs: ['chart.js', 'highlight.js', 'dayjs'],
      python: { required: false },
      hostProcess: { required: true },
      evidenceChecks: ['runtime_probe', 'runtime_snapshot', 'sandbox_interact'],
    },
  });
  expect(formatApprovedPlanForPrompt(plan)).toContain('5. e\ntodos:\n- todo-1: a\n');
  expect(formatApprovedPlanForPrompt(plan, 'en')).not.toMatch(/\p{Script=Han}/u);
});

test('a token fits one binding and starts one run, however often the plan is approved', () => {
  const store = openStore();
  const plannerPayload = { steps: ['a'] };
  store.createDraft({ ...ids, sessionId: 's', branchBaseAt: 'base', plannerPayload });
  const token = store.approve('p')?.executionToken;
  const binding = { token, appId: 'app', op: 'create', runId: 'r2', branchBaseAt: 'base' };
  const blockersOf = (change: ExecutionBinding) =>
    store.validateExecutionBinding('p', { ...binding, ...change }).blockers.join();
  const cases: [ExecutionBinding, string][] = [
    [{}, ''],
    [{ token: undefined }, 'approved_plan_token_mismatch'],
    [{ appId: 'other' }, 'approved_plan_app_mismatch'],
    [{ op: 'edit' }, 'approved_plan_op_mismatch'],
    [{ sessionId: 'other' }, 'approved_plan_session_mismatch'],
    [{ branchBaseAt: undefined }, 'approved_plan_branch_base_mismatch'],
  ];
  for (const [change, blockers] of cases) expect(blockersOf(change)).toBe(blockers);

  expect(store.revise('p', 'late', { steps: ['b'] })?.steps).toEqual(['a']);
  store.markExecutionStarted('p', 'r2');
  expect(store.approve('p')).toMatchObject({ status: 'executing', executionToken: token });
  expect(blockersOf({ runId: 'r3' })).toBe(
    'approved_plan_required,approved_plan_token_already_used,approved_plan_run_mismatch',
  );

  // A new revision needs a new approval.
  store.reject('p');
  store.revise('p', 'again', { steps: ['c'] });
  expect(store.approve('p')?.executionToken).not.toBe(token);
  expect(blockersOf({})).toBe('approved_plan_token_mismatch');
  expect(typesIn(store.eventsPath('p'))?.join(' ')).toBe(
    'draft approve revision_rejected execution_started approve reject feedback revision approve',
  );
});

test('at most one todo is in progress, and an unknown id changes nothing', () => {
  const store = openStore();
  store.createDraft({ ...ids, plannerPayload: { steps: ['a', 'b', 'c'] } });
  store.startNextTodo('p');
  store.updateTodo('p', 'todo-2', 'in_progress');
  store.updateTodo('p', 'todo-9', 'completed');
  store.updateTodo('p', null, 'completed', { note: 'done' });
  expect(store.todoSummary('p')).toMatchObject({
    counts: { blocked: 1, completed: 1, pending: 1 },
    allComplete: false,
    todos: [
      { blockedReason: 'new_in_progress_started_before_close' },
      { note: 'done', completedAt: expect.any(String) },
      { startedAt: null },
    ],
  });
  store.completeAllTodos('p');
  expect(store.todoSummary('p').allComplete).toBe(true);
  expect(store.todoSummary('missing').allComplete).toBe(false);
  expect(typesIn(store.todoEventsPath('p'))).toEqual([
    ...Array(2).fill('todo_started'),
    ...Array(3).fill('todo_completed'),
  ]);
});
