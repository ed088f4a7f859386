// Planned runs with the real server, tool, agent and desktop. Only the model is scripted.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { AuthoringPlan } from '../../contracts/authoring/plan.ts';
import type { PlannedRunRequest } from '../../contracts/authoring/run-request.ts';
import { counterPage, editPage, MODEL_KEY, runRequest, writePage } from '../authoring-script.ts';
import { collectRunEvents, startAuthoringServer } from '../authoring-server.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../model-server.ts';
import {
  fakeTheWatchdogClock,
  planAnswer,
  readPlannedRun,
  serveInProcess,
} from '../planned-runs.ts';

const milestones =
  /^(auto_repair_start|host_auto_deliver_(start|failed)|gates_complete|create_branch|visual.*blocked|capability_plan|evidence_capsule|app_preview)/;
const throwsOnClick = counterPage('window.renderList();');

let desktop: OpenDesktop;
beforeAll(async () => {
  desktop = await openDesktop();
});
afterAll(() => desktop.close());

const call = (name: string, input: Record<string, unknown>): ModelTurn => ({
  tools: [{ name, input, id: `call_${crypto.randomUUID()}` }],
});
const markTodo = (todoId: string, status: string) =>
  call('mcp__kivostrell__authoring_todo_update', { todoId, status });

async function setUp(appId: string, env?: Record<string, string>) {
  const server = await startAuthoringServer({
    home: desktop.home,
    env,
  });
  let script: (ModelTurn | (() => Promise<ModelTurn>))[] = [];
  const model = await startModelServer({
    apiKey: MODEL_KEY,
    slices: 'events',
    turns() {
      const turn = script.shift() ?? { status: 400, error: 'the script has ended' };
      return typeof turn === 'function' ? turn() : turn;
    },
  });
  onTestFinished(model.close);

  async function run(fields: Partial<PlannedRunRequest>, turns: typeof script, path = '/api/chat') {
    script = [...turns];
    const response = await server.post(path, { ...runRequest(model, { appId }), ...fields });
    return readPlannedRun(await collectRunEvents(response));
  }
  async function approve(planId: unknown) {
    const response = await server.post(`/api/authoring-plans/${planId}/approve`);
    const { plan } = (await response.json()) as { plan: AuthoringPlan };
    return { approvedPlanId: plan.planId, approvedPlanToken: plan.executionToken };
  }
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body);
  return { server, model, run, approve, lastRequest };
}

function installed(appId: string, path: string): string | undefined {
  const file = join(desktop.userData, 'apps', appId, path);
  return existsSync(file) ? readFileSync(file, 'utf8') : undefined;
}

const readJson = (path: unknown) => JSON.parse(readFileSync(String(path), 'utf8'));

test('plan, feedback, approval, execution, one repair, promotion, capsule; then an edit', async () => {
  const appId = 'app.local.app-planned';
  const { server, model, run, approve, lastRequest } = await setUp('APP-planned');

  // The prompt policy bans this word only in the platform's own text.
  const drafted = await run({ prompt: 'Make a one-turn counter' }, [planAnswer('Write the page')]);
  const { planId } = drafted.end;
  expect(drafted.course(/^(draft|plan_waiting|done)$/)).toEqual(['draft', 'plan_waiting', 'done']);
  expect(drafted.end).toMatchObject({ planOnly: true, status: 'waiting_plan_approval' });

  // The chat page posts feedback and approval to the orchestrator's route.
  const feedback = { planFeedbackPlanId: String(planId), planFeedback: 'Test it as well' };
  const steps = ['Write the page', 'Merge into main', 'Probe the app'];
  const revised = await run(feedback, [planAnswer(...steps)], '/api/orchestrator-create');
  expect(revised.all('revision')).toMatchObject([{ plan: { planId, revision: 2, steps } }]);
  expect(lastRequest()).toContain('Test it as well');

  const early = await run({ approvedPlanId: String(planId), approvedPlanToken: 'guess' }, []);
  expect(early.end).toMatchObject({ event: 'error', reason: 'approved_plan_required' });
  expect(readdirSync(join(server.config.draftsRoot, 'APP-planned'))).toEqual([]);
  expect(existsSync(join(desktop.userData, 'apps', appId))).toBe(false);

  const approval = await approve(planId);
  expect((await run(feedback, [])).end).toMatchObject({ reason: 'approved_plan_immutable' });
  const otherApp = await run({ ...approval, appId: 'APP-other' }, []);
  expect(otherApp.end).toMatchObject({ reason: 'approved_plan_app_mismatch' });

  let repeated: unknown;
  const executed = await run(approval, [
    // The same token again, while its run is under way, is refused and stops nothing.
    async () => {
      const response = await server.post('/api/chat', {
        ...runRequest(model, { appId: 'APP-planned' }),
        ...approval,
      });
      repeated = readPlannedRun(await collectRunEvents(response)).end;
      return markTodo('todo-1', 'in_progress');
    },
    ...writePage(counterPage('eval("1");')).slice(0, 1),
    { text: 'Installed!\n```card:done\n{}\n```' },
    call('Edit', {
      file_path: 'index.html',
      old_string: 'eval("1");',
      new_string: 'count.textContent = ++clicks;',
    }),
    markTodo('todo-1', 'completed'),
    { text: 'Fixed. Would you like a dark mode too?' },
  ]);
  expect(repeated).toMatchObject({ event: 'error', reason: 'approved_plan_token_already_used' });
  expect(executed.end, server.output()).toMatchObject({ event: 'done', ok: true, appId });
  expect(executed.course(milestones)).toEqual([
    'host_auto_deliver_start',
    'host_auto_deliver_failed',
    'auto_repair_start',
    'host_auto_deliver_start',
    'app_preview_ready',
    'gates_complete',
    'create_branch_promote_started',
    'create_branch_promote_completed',
    'capability_plan_passed',
    'evidence_capsule',
  ]);
  expect(lastRequest()).toMatch(/one-turn counter.*Failure kind: repair-validate/);
  expect(
    JSON.stringify(executed.all('message').filter(({ type }) => type === 'assistant')),
  ).not.toContain('card:done');
  expect(executed.all('delivery_event').at(-1)).toMatchObject({ counts: { passed: 8, total: 8 } });
  expect(executed.all('visual_runtime_evidence_collect_done')).toMatchObject([
    { interactionOk: true, blockerCount: 0 },
  ]);
  expect(installed(appId, 'main/index.html')).toBe(counterPage());
  expect(readJson(executed.end.evidenceRef)).toMatchObject({
    status: 'passed',
    todoSummary: { allComplete: true },
  });
  expect(readJson(join(server.config.planRoot, 'plans', `${planId}.json`))).toMatchObject({
    status: 'completed',
    runLineage: { executionRunId: executed.end.runId },
  });
  const runState = join(desktop.home, '.kivostrell/events', appId, 'run-state.json');
  expect(readJson(runState)).toMatchObject({ state: 'Sealed', runId: executed.end.runId });
  expect((await run(approval, [])).end.reason).toBe('approved_plan_token_already_used');

  // An edit needs no plan, resumes the conversation, and waits for the answer to its question.
  const runId = 'edit-1';
  const editing = run({ runId, existingApp: true, prompt: 'Add a style sheet' }, [
    { text: 'Which colour would you like?' },
    call('Write', { file_path: 'code/app.css', content: 'h1 { color: teal; }' }),
    { text: 'Added.' },
  ]);
  await vi.waitUntil(() => server.output().includes(`runId=${runId} result:success`));
  await server.post(`/api/chat/${runId}/input`, { prompt: 'Teal', clientInputId: 'answer-1' });
  const edited = await editing;
  expect(edited.end, server.output()).toMatchObject({ event: 'done', appId });
  expect(edited.course(/plan_skipped|live_input|create_branch|todo|deliver_start/)).toEqual([
    'plan_skipped',
    'live_input_consumed',
    'host_auto_deliver_start',
  ]);
  expect(lastRequest()).toMatch(/one-turn counter.*Initial Debug v3 evidence.*follow-up:\\nTeal/);
  expect(installed(appId, 'branch/code/app.css')).toContain('teal');
  expect(installed(appId, 'main/code/app.css') ?? '').not.toContain('teal');

  // A request for options, or for what the app does already, ends with the agent's plain answer.
  for (const prompt of ['给我几个配色方案', 'Make the heading teal']) {
    const { end } = await run({ existingApp: true, prompt }, [{ text: 'Teal suits it.' }]);
    expect(end).toMatchObject({ event: 'done', chatOnly: true });
  }
  expect(server.output()).not.toContain(MODEL_KEY);
});

test('a repair after the gates reaches main, also when it overflows the context', async () => {
  const appId = 'app.local.final-repair';
  // Without the outside agent's SDK, ours runs in its place, through the loopback proxy.
  const outsideAgent = { KIVO_AGENT: 'outside', KIVO_CLAUDE_CODE_EXECUTABLE: process.execPath };
  const { server, run, approve, lastRequest } = await setUp(appId, outsideAgent);
  const approval = await approve((await run({}, [planAnswer('Write the page')])).end.planId);
  const overflow = { status: 400, error: 'prompt is too long: 210000 tokens' };
  const repaired = await run(approval, [
    ...writePage(throwsOnClick),
    // Three times what it has to do, and four times the summary of it.
    ...Array.from({ length: 7 }, () => overflow),
    ...editPage('window.renderList();', 'count.textContent = ++clicks;'),
  ]);
  expect(repaired.end, server.output()).toMatchObject({ event: 'done', appId });
  expect(repaired.course(/proxy_enabled|promote_completed|blocked|^recoverable/)).toEqual([
    'anthropic_compat_proxy_enabled',
    'create_branch_promote_completed',
    'visual_runtime_evidence_blocked_done',
    'recoverable_context_overflow',
    'create_branch_promote_completed',
  ]);
  expect(lastRequest()).toMatch(/latestUserGoal: Make a counter.*renderList is not a function/);
  expect(installed(appId, 'main/index.html')).toBe(counterPage());

  // A repair can also take the change back.
  const undone = await run({ existingApp: true }, [
    ...editPage('count.textContent = ++clicks;', 'window.renderList();'),
    ...editPage('window.renderList();', 'count.textContent = ++clicks;'),
  ]);
  expect(undone.end, server.output()).toMatchObject({ event: 'done', appId });
  expect(installed(appId, 'branch/index.html')).toBe(counterPage());

  // An edit that stays broken gets two repairs, and no "done".
  const excuse = { text: 'It looks fine to me.' };
  const broken = await run({ existingApp: true }, [...writePage(throwsOnClick), excuse, excuse]);
  expect(broken.end.message).toMatch(/^应用已安装，但运行界面仍有错误证据：.*renderList/);
  expect(broken.course(/blocked_done|capability_plan|evidence_capsule/)).toHaveLength(3);
  expect(installed(appId, 'main/index.html')).toBe(counterPage());
});

test('an app that lacks a capability of its plan is not reported as done', async () => {
  const { run, approve } = await setUp('app.local.no-storage');
  const approval = await approve((await run({}, [planAnswer('Write the page')])).end.planId);
  const { end } = await run(approval, [
    call('Edit', { file_path: 'manifest.json', old_string: '"storage"', new_string: '"ui"' }),
    ...writePage(counterPage()),
  ]);
  expect(end).toMatchObject({ event: 'error', reason: 'capability_plan_failed' });
  expect(end.message).toContain('storage');
  expect(readJson(end.evidenceRef)).toMatchObject({ status: 'failed' });
});

test('an agent that writes the app and then falls silent still gets it delivered', async () => {
  const appId = 'app.local.silent-author';
  const turns: ModelTurn[] = [...writePage(counterPage()).slice(0, 1), { end: 'stall' }];
  const { model, start } = await serveInProcess({ appId, turns, home: desktop.home });
  fakeTheWatchdogClock();
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 2 && run.hasSent('tool_result'));
  await vi.advanceTimersByTimeAsync(66_000);
  const { end, all, record } = await run.ended();
  expect(end).toMatchObject({ event: 'done', appId });
  expect(all('host_auto_deliver_start')).toMatchObject([
    { reason: 'authored_entry_missing_gates' },
  ]);
  expect(record).toMatchObject({ status: 'completed', evidenceRef: end.evidenceRef });
  expect(installed(appId, 'main/index.html')).toBe(counterPage());
});

test('a new app that a stopped run left installed is promoted by the next one', async () => {
  const appId = 'app.local.unpromoted';
  const script = writePage(counterPage());
  const { start, post } = await serveInProcess({
    appId,
    home: desktop.home,
    turns: (_request, index) => script[index] ?? { text: 'It is complete.' },
  });
  const stopped = await start();
  await vi.waitUntil(() => stopped.hasSent('host_auto_deliver_start'));
  await post(`/api/chat/${stopped.runId}/abort`, {});
  expect((await stopped.ended()).end).toMatchObject({ event: 'aborted' });
  await expect.poll(() => installed(appId, 'branch/index.html')).toBe(counterPage());
  expect(installed(appId, 'main/index.html')).toBeUndefined();

  const { end, course } = await (await start()).ended();
  expect(end).toMatchObject({ event: 'done', appId });
  expect(course(/deliver_start|repair_start|promote_completed/)).toEqual([
    'auto_repair_start',
    'host_auto_deliver_start',
    'create_branch_promote_completed',
  ]);
  expect(installed(appId, 'main/index.html')).toBe(counterPage());
});

test('a follow-up that arrives during the last delivery is finished and delivered too', async () => {
  const appId = 'app.local.late-remark';
  const gatesPassed = Promise.withResolvers<void>();
  const script = [...writePage(counterPage()).slice(0, 1), ...editPage('>Add one<', '>Plus one<')];
  const { model, start, post } = await serveInProcess({
    appId,
    home: desktop.home,
    async turns(_request, index) {
      if (index === 1) await gatesPassed.promise;
      return script[index] ?? { text: 'All done.' };
    },
  });
  fakeTheWatchdogClock();
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 2 && run.hasSent('tool_result'));
  await vi.advanceTimersByTimeAsync(66_000);
  await post(`/api/chat/${run.runId}/input`, { prompt: 'Say Plus', clientInputId: 'late' });
  await vi.waitUntil(() => run.hasSent('gates_complete'));
  gatesPassed.resolve();

  const { end, all } = await run.ended();
  expect(end).toMatchObject({ event: 'done', appId });
  expect(all('live_input_consumed')).toMatchObject([{ clientInputId: 'late' }]);
  expect(installed(appId, 'main/index.html')).toContain('Plus one');
});
