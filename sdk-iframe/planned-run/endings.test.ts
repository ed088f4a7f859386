// How a run ends when its agent misbehaves. The agent and `kivoapp` are real, and no desktop is there.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MODEL_KEY, runRequest, writePage } from '../../testing/authoring-script.ts';
import type { ModelScript, ModelTurn } from '../../testing/model-server.ts';
import { fakeTheWatchdogClock, serveInProcess } from '../../testing/planned-runs.ts';

const appId = 'app.local.unruly';
const stall: ModelTurn = { end: 'stall' };
const overflow: ModelTurn = { status: 400, error: 'prompt is too long: 210000 tokens' };
const read = (index = 0): ModelTurn => ({
  tools: [{ name: 'Read', input: { file_path: 'index.html' }, id: `read_${index}` }],
});

const write = (body: string): ModelTurn => writePage(`<!doctype html>${body}`)[0] ?? stall;

const setUp = (turns: ModelScript['turns'], env?: Record<string, string>) =>
  serveInProcess({ appId, turns, env });

test('an agent that falls silent is nudged, reminded, and given up after three minutes', async () => {
  fakeTheWatchdogClock();
  const { server, model, start } = await setUp([read(), stall]);
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 2 && run.hasSent('tool_result'));
  await vi.advanceTimersByTimeAsync(170_000);
  expect(run.hasSent('authoring_stall_terminal')).toBe(false);
  await vi.advanceTimersByTimeAsync(15_000);

  const { end, course, record } = await run.ended();
  expect(course(/stall|fallback|silence/)).toEqual([
    'authoring_stall_nudge',
    'authoring_stall_nudge',
    'host_fallback_authoring_blocked',
    'authoring_silence_reactivation',
    'authoring_stall_terminal',
  ]);
  expect(end).toMatchObject({ event: 'error', reason: 'watchdog_authoring_silence_terminal' });
  const terminalReason = end.reason;
  expect(record).toMatchObject({ status: 'stuck', terminalReason, evidenceRef: end.evidenceRef });
  expect(JSON.parse(readFileSync(String(end.evidenceRef), 'utf8')).status).toBe('failed');
  expect(server.sessions.readSdkSessionId(appId)).toBeNull();
});

test('an agent that never begins is stopped after a minute', async () => {
  fakeTheWatchdogClock();
  const { model, start } = await setUp([stall]);
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 1 && run.hasSent('"init"'));
  await vi.advanceTimersByTimeAsync(65_000);
  const { end, course, record } = await run.ended();
  expect(course(/stall/)).toEqual(['authoring_stall_nudge', 'host_intent_stall']);
  expect(end).toMatchObject({ event: 'aborted', reason: 'intent-stall-detected' });
  expect(record).toMatchObject({ status: 'stuck', terminalReason: 'intent_stall_timeout' });
});

test('the host delivers for an agent that wrote the app and fell silent; the deadline ends it', async () => {
  fakeTheWatchdogClock();
  const timeouts = vi.spyOn(globalThis, 'setTimeout');
  const [write = stall] = writePage('<!doctype html><h1>Hi</h1><script>eval("1")</script>');
  const { server, model, start } = await setUp([write, stall]);
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 2 && run.hasSent('tool_result'));
  await vi.advanceTimersByTimeAsync(66_000);
  await vi.waitUntil(() => run.hasSent('host_auto_deliver_failed'));

  const [reachDeadline] =
    timeouts.mock.calls.find(([, ms]) => ms === server.config.runTimeoutMs) ?? [];
  reachDeadline?.();
  const { end, all, course, record } = await run.ended();
  expect(record).toMatchObject({ status: 'stuck', terminalReason: 'runDeadline' });
  expect(all('host_auto_deliver_start')[0]).toMatchObject({
    reason: 'authored_entry_missing_gates',
  });
  expect(course(/./).slice(-2)).toEqual(['authoring_hard_stop', 'error']);
  expect(end).toMatchObject({ reason: 'runDeadline', evidenceRef: expect.any(String) });
});

test("an agent's fix is delivered at once; without a desktop, the run then ends unrepaired", async () => {
  fakeTheWatchdogClock();
  const failure = Promise.withResolvers<void>();
  const { model, start } = await setUp(async (_request, index) => {
    if (index === 0) return write('<h1>Hi</h1><script>eval("1")</script>');
    if (index === 1) await failure.promise;
    return index === 2 ? write('<h1>Hi</h1>') : { text: 'Done.' };
  });
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 2 && run.hasSent('tool_result'));
  await vi.advanceTimersByTimeAsync(66_000);
  await vi.waitUntil(() => run.hasSent('host_auto_deliver_failed'));
  failure.resolve();
  const { end, course } = await run.ended();
  expect(course(/deliver_start|repair_start/)).toEqual([
    'host_auto_deliver_start',
    'host_auto_deliver_start',
  ]);
  const message = expect.stringContaining('KivoStrell is not running');
  expect(end).toMatchObject({ event: 'error', reason: 'host_delivery_failed', message });
});

test('a remark that the agent has taken survives an overflow of its context', async () => {
  const remark = Promise.withResolvers<void>();
  const { model, post, start } = await setUp(async (_request, index) => {
    if (index === 0) await remark.promise;
    // The agent first tries again, twice, with a shorter conversation.
    return index < 3 ? overflow : stall;
  });
  const run = await start();
  await vi.waitUntil(() => model.requests.length === 1);
  await post(`/api/chat/${run.runId}/input`, { prompt: 'And green', clientInputId: 'remark-1' });
  await vi.waitUntil(() => run.hasSent('live_input_consumed'));
  remark.resolve();
  await vi.waitUntil(() => model.requests.length === 4);
  expect(run.hasSent('fresh_session_continuation')).toBe(true);
  expect(JSON.stringify(model.requests[3]?.body)).toContain('And green');
  await post(`/api/chat/${run.runId}/abort`, {});
  await run.ended();
});

test('another request with a live run id takes over; a repeated one only reads along', async () => {
  const { model, start, post } = await setUp([stall, stall]);
  const fields = { runId: 'create-run-1', prompt: 'A red clock' };
  const first = await start(fields);
  await vi.waitUntil(() => model.requests.length === 1);
  await start(fields);
  const other = await start({ ...fields, prompt: 'A blue clock' });
  await vi.waitUntil(() => first.hasSent('superseded by'));
  await vi.waitUntil(() => model.requests.length === 2);
  expect(JSON.stringify(model.requests[1]?.body)).toContain('A blue clock');
  await post('/api/chat/create-run-1/abort', {});
  await vi.waitUntil(() => other.hasSent('user-abort'));
  expect(other.hasSent('superseded by')).toBe(false);
  const late = runRequest(model, { ...fields, appId, prompt: 'A green clock' });
  expect((await post('/api/chat', late)).status).toBe(409);
});

test('an outside agent that answers each message by itself gets to the last one', async () => {
  const base = mkdtempSync(join(tmpdir(), 'kivo-outside-'));
  onTestFinished(() => rmSync(base, { recursive: true }));
  const sdk = join(base, 'node_modules', '@anthropic-ai', 'claude-agent-sdk');
  mkdirSync(sdk, { recursive: true });
  writeFileSync(join(sdk, 'package.json'), '{ "type": "module", "exports": "./index.js" }');
  // It answers the first message only after the second has arrived.
  writeFileSync(
    join(sdk, 'index.js'),
    `export async function* query({ prompt }) {
      const messages = [];
      let arrived = () => {};
      (async () => { for await (const one of prompt) { messages.push(one); arrived(); } })();
      while (messages.length < 2) await new Promise((resolve) => (arrived = resolve));
      for (const { message } of messages) {
        await new Promise((resolve) => setTimeout(resolve, 100));
        const text = 'Heard: ' + message.content.slice(-9);
        yield { type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] } };
        yield { type: 'result', subtype: 'success', is_error: false, result: text, usage: {} };
      }
      await new Promise(() => {});
    }`,
  );
  const { post, start } = await setUp([], { KIVO_AGENT: 'outside', KIVO_SDK_REQUIRE_BASE: base });
  const run = await start();
  const input = { prompt: 'And green', clientInputId: 'remark-2' };
  const send = () => post(`/api/chat/${run.runId}/input`, input);
  await vi.waitUntil(async () => (await send()).ok);
  await vi.waitUntil(() => run.hasSent('Heard: And green'));
  await post(`/api/chat/${run.runId}/abort`, {});
  await run.ended();
});

test('an app that an interrupted run left complete is delivered by the next one', async () => {
  const turns: ModelTurn[] = [write('<h1>Hi</h1>'), { status: 401 }];
  const { start } = await setUp((_request, index) => turns[index] ?? { text: 'It is complete.' });
  expect((await (await start()).ended()).end).toMatchObject({ reason: 'run_failed' });
  const { course } = await (await start()).ended();
  expect(course(/deliver_start|repair_start/)).toEqual([
    'auto_repair_start',
    'host_auto_deliver_start',
  ]);
});

test.each<[string, ModelScript['turns'], object, string[]]>([
  [
    'loops',
    (_request, index) => read(index),
    { message: '应用还没准备好，你可以再发一次，我会接着把它完成。' },
    [],
  ],
  [
    'overflows its context twice',
    () => overflow,
    { message: '这次没能继续，你可以再试一次。' },
    ['recoverable_context_overflow'],
  ],
  [
    'claims success without files',
    () => ({ text: 'The app is installed and all gates passed.' }),
    { reason: 'retryExhausted', message: expect.stringContaining('validate, pack') },
    ['auto_repair_start', 'auto_repair_start', 'authoring_stall_terminal'],
  ],
  [
    'is refused with an error that quotes the key',
    () => ({ status: 401, error: `bad key ${MODEL_KEY}` }),
    { reason: 'run_failed', detail: expect.stringContaining('bad key') },
    [],
  ],
])('an agent that %s ends in one error', async (_name, turns, error, expected) => {
  const { start } = await setUp(turns, { SDK_MAX_TURNS: '4' });
  const { end, course, record } = await (await start()).ended();
  expect(end).toMatchObject({ event: 'error', ...error });
  expect(course(/^recoverable|repair_start|stall|deliver_start/)).toEqual(expected);
  const status = expected.includes('authoring_stall_terminal') ? 'stuck' : 'failed_terminal';
  expect(record).toMatchObject({ status, providerProcessLive: false });
});

test('a ledger that cannot be written stops the run for good', async () => {
  const { server, start } = await setUp(writePage('<!doctype html><h1>Hi</h1>'));
  const folder = join(server.config.ledgerRoot, appId);
  mkdirSync(dirname(folder), { recursive: true });
  writeFileSync(folder, 'not a folder');
  const { end, course } = await (await start()).ended();
  expect(end).toMatchObject({ reason: 'ledger_append_failed', gate: 'validate' });
  expect(course(/delivery_event|repair_start/)).toEqual([]);
});

test('a stop, and a newer run of the app, end a run as aborted', async () => {
  const { model, post, start } = await setUp(() => stall);
  const planning = await start({});
  await vi.waitUntil(() => model.requests.length === 1);
  const executing = await start();
  await vi.waitUntil(() => model.requests.length === 2);
  await post(`/api/chat/${executing.runId}/abort`, {});
  const ends = [await planning.ended(), await executing.ended()];
  expect(ends).toMatchObject([
    { end: { event: 'aborted', reason: `superseded by ${appId}` } },
    { end: { event: 'aborted', reason: 'user-abort' }, record: { status: 'aborted' } },
  ]);
});

test('a request that cannot start leaves the token unused', async () => {
  const { server, model, post, start, approvePlan } = await setUp([{ status: 401 }], {
    ...{ HTTPS_PROXY: '', https_proxy: '', HTTP_PROXY: '', http_proxy: '' },
    ...{ ANTHROPIC_API_KEY: '', KIVOSTRELL_MODEL_API_KEY: '' },
  });
  const approval = approvePlan();
  const valid = { ...runRequest(model, { appId }), ...approval };
  const refusals: [object, string][] = [
    [{ permissionMode: 'yolo' }, 'permissionMode must be one of'],
    [{ cliId: 'other:agent' }, 'unsupported cliId'],
    [{ runId: 'a b' }, 'invalid runId'],
    [{ runId: 'run-1' }, 'must start with "create-run-"'],
    [{ appId: '.history' }, 'invalid appId'],
    [{ approvedPlanId: undefined, prompt: ' ' }, 'prompt required'],
    [{ apiKey: '', baseUrl: 'https://model.example/v1?key=x' }, 'must not include credentials'],
  ];
  for (const [fields, error] of refusals) {
    const response = await post('/api/chat', { ...valid, ...fields });
    expect([response.status, await response.text()]).toEqual([400, expect.stringContaining(error)]);
  }
  expect((await post('/api/chat', valid, 'text/plain')).status).toBe(415);

  const failures: [object, object][] = [
    [{ apiKey: '' }, { message: expect.stringContaining('没有拿到 API Key') }],
    [
      { baseUrl: 'https://model.invalid', locale: 'en' },
      { message: expect.stringContaining('model.invalid was not found') },
    ],
    [{ approvedPlanToken: 'guess' }, { reason: 'approved_plan_token_mismatch' }],
    [{ approvedPlanId: undefined, planFeedbackPlanId: 'none' }, { reason: 'plan_not_found' }],
    [{ approvedPlanId: undefined }, { reason: 'plan_generation_failed', recoverable: true }],
  ];
  for (const [fields, error] of failures) {
    const { end } = await (await start({ ...approval, ...fields })).ended();
    expect(end).toMatchObject({ event: 'error', ...error });
  }
  expect(server.plans.readPlan(approval.approvedPlanId ?? '')?.status).toBe('approved');
});
