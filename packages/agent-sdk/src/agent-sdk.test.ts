// Host, transport and client together, with frames passed in memory and a scripted run.
import type { KivoAgentEvent } from '@kivostrell/kivoagent';
import { expect, onTestFinished, test, vi } from 'vitest';
import { AgentSession, type ChatMessage } from './client/index.ts';
import { AgentHost, type AgentHostOptions } from './host/index.ts';
import { applyRunEvent } from './transcript.ts';
import { type AgentIpcShim, createDesktopIpcClient } from './transport/index.ts';

const appId = 'app.local.notes';
const delta = (text: string): KivoAgentEvent => ({ type: 'delta', text });

function openHost(run: AgentHostOptions['run'], stored: ChatMessage[] = []) {
  return new AgentHost({
    run,
    checkAccess() {},
    listHostTools: () => [],
    exportedTools: { has: () => false, invoke: async () => ({ ok: false, error: 'none' }) },
    transcripts: { load: () => stored, save() {} },
    toolTimeoutMs: 60_000,
    windowSize: 32,
    stallTimeoutMs: 60_000,
  });
}

function openFrame(host: AgentHost, sender: { kind: string; appId?: string } = { kind: 'shell' }) {
  const gone = new Set<() => void>();
  let deliver: Parameters<AgentIpcShim['on']>[1] = () => {};
  const frame = {
    eventCount: 0,
    isFrozen: false,
    isGone: false,
    leave() {
      frame.isGone = true;
      for (const run of gone) run();
    },
  };
  const peer: Parameters<AgentHost['receive']>[0] = {
    ...sender,
    frameId: crypto.randomUUID(),
    isAlive: () => !frame.isGone,
    send(_channel, message) {
      if (message.kind === 'event') frame.eventCount++;
      setImmediate(deliver, undefined, message);
    },
    onGone(listener) {
      gone.add(listener);
      return () => gone.delete(listener);
    },
  };
  const transport = createDesktopIpcClient({
    send: (_channel, message) => frame.isFrozen || setImmediate(() => host.receive(peer, message)),
    on: (_channel, listener) => {
      deliver = listener;
    },
  });
  return Object.assign(frame, { transport });
}

test('every frame gets the answer, and one that stalls is paced and catches up', async () => {
  const host = openHost(async function* () {
    for (let count = 0; count < 1_500; count++) yield delta('x');
  });
  const [panel, page] = [openFrame(host), openFrame(host)];
  const session = await AgentSession.open(panel.transport, { appId });
  const follower = await AgentSession.join(page.transport, session.id);
  page.isFrozen = true;

  const runId = await session.send('Go');
  expect((await session.waitForAnswer(runId)).content).toHaveLength(1_500);
  expect(page.eventCount).toBeLessThanOrEqual(64);

  page.isFrozen = false;
  page.transport.ack(session.id, 32);
  await follower.waitForAnswer(runId);
  expect(follower.getMessages()).toEqual(session.getMessages());
});

test('runs queue up, a repeated run id starts nothing, and a failure ends only its run', async () => {
  const host = openHost(async function* (_session, { text }) {
    if (text === 'Fail') throw new Error('quota');
    yield delta(text);
  });
  const session = await AgentSession.open(openFrame(host).transport, { appId });
  const sends = ['Fail', 'Task', 'Task'].map((text) => session.send(text, { runId: text }));
  await Promise.all(sends);
  await session.waitForAnswer('Task');
  await session.send('Task', { runId: 'Task' });
  await session.waitForAnswer(await session.send('Last'));
  const answers = session.getMessages().filter(({ role }) => role === 'assistant');
  expect(answers.map(({ content, error }) => error ?? content)).toEqual(['quota', 'Task', 'Last']);
});

test('a message that waits for its turn is shown, and outlasts the program', async () => {
  const host = openHost(
    () => ({ [Symbol.asyncIterator]: () => ({ next: () => new Promise(() => {}) }) }) as never,
  );
  const session = await AgentSession.open(openFrame(host).transport, { appId });
  for (const text of ['Coffee 3.50', 'Tea 2.80']) await session.send(text, { runId: text });
  const shown = () => session.getMessages().map(({ content, error }) => error ?? content);
  await expect.poll(shown).toEqual(['Coffee 3.50', '', 'Tea 2.80']);
  const next = openHost(async function* () {}, [...session.getMessages()]);
  const restored = await AgentSession.open(openFrame(next).transport, { appId });
  const closed = 'the program was closed';
  expect(restored.getMessages().map(({ content, error }) => error ?? content)).toEqual([
    ...['Coffee 3.50', closed, 'Tea 2.80', closed],
  ]);
});

test('a message and its answer stand above those that still wait', () => {
  const kinds = ['run_started', 'run_queued', 'run_queued', 'run_started'] as const;
  const messages = ['a', 'b', 'c', 'b'].reduce<readonly ChatMessage[]>(
    (all, runId, timestamp) =>
      applyRunEvent(all, {
        type: kinds[timestamp] ?? 'run_started',
        runId,
        displayMessage: runId,
        timestamp,
      }),
    [],
  );
  const byTime = messages.toSorted((one, other) => one.timestamp - other.timestamp);
  expect(byTime.map(({ id }) => id)).toEqual([
    ...['user:a', 'assistant:a', 'user:b', 'assistant:b', 'user:c'],
  ]);
});

test('a run that was stored unfinished counts as failed', async () => {
  const stored = { id: 'assistant:r1', role: 'assistant', content: '', timestamp: 1 } as const;
  const host = openHost(async function* () {}, [{ ...stored, status: 'running' }]);
  const session = await AgentSession.open(openFrame(host).transport, { appId });
  expect(await session.waitForAnswer('r1')).toMatchObject({ status: 'error' });
});

test('a conversation goes on with a summary after hours, and without its messages if begun anew', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  const asked: unknown[] = [];
  const host = openHost(async function* (_session, { text, earlierMessages }) {
    asked.push(earlierMessages);
    if (text === 'Fail') throw new Error('no network');
    if (text !== 'Refused') return yield delta('Noted');
    // The engine has taken the request into the conversation.
    yield { type: 'phase', phase: 'thinking', elapsedMs: 0 };
    yield { type: 'error', error: 'No money', code: 'insufficient_credit', recoverable: false };
    yield { type: 'run_ended', reason: 'error' } as KivoAgentEvent;
  });
  const session = await AgentSession.open(openFrame(host).transport, { appId });
  const say = async (text: string) => session.waitForAnswer(await session.send(text));
  await say('Coffee 3.50');
  await say('Tea 2.80');
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 9 * 3_600_000);
  for (const text of ['Fail', 'Lunch 12', 'Cake 4']) await say(text);
  for (let count = 0; count < 2; count++) await session.restart();
  for (const text of ['Fail', 'Bread 3', 'Milk 1']) await say(text);
  expect(asked).toEqual([
    ...[undefined, undefined, 'summary', 'summary', undefined],
    ...['none', 'none', undefined],
  ]);
  expect(session.getMessages()).toHaveLength(17);

  await session.restart();
  expect(await say('Refused')).toMatchObject({ errorCode: 'insufficient_credit' });
  await say('I have paid now');
  expect(asked.slice(-2)).toEqual(['none', undefined]);
});

test("an app's frame gets no events of others' sessions, until the owning frame is gone", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const host = openHost(async function* () {
    yield delta('Secret');
  });
  const owner = openFrame(host, { kind: 'app', appId });
  const sibling = openFrame(host, { kind: 'app', appId });
  const stranger = openFrame(host, { kind: 'app', appId: 'app.local.spy' });
  const ofShell = await AgentSession.open(openFrame(host).transport, { appId });
  const ofPage = await AgentSession.open(owner.transport);
  for (const session of [ofShell, ofPage]) {
    for (const { transport } of [sibling, stranger]) {
      transport.ack(session.id, 0);
      await expect(AgentSession.join(transport, session.id)).rejects.toThrow('SESSION_UNAVAILABLE');
    }
    await session.waitForAnswer(await session.send('Hello'));
  }
  expect([sibling.eventCount, stranger.eventCount]).toEqual([0, 0]);
  await expect(ofPage.send('Read', { attachedPaths: ['/'] })).rejects.toThrow('FORBIDDEN');

  owner.leave();
  // Its last message arrives late.
  await expect(AgentSession.open(owner.transport)).rejects.toThrow('SESSION_UNAVAILABLE');
  expect((await AgentSession.open(sibling.transport)).getMessages()).toHaveLength(2);
});

test("a page's tool serves its own session's runs only, and fails when the page goes", async () => {
  const host = openHost(async function* (_session, { text, runContext }) {
    const call = { appId, op: 'app-chat', runContext, toolCallId: 'c1', name: 'shout', args: text };
    yield delta((await host.toolRouter.invokeTool(call)).content);
  });
  const page = openFrame(host, { kind: 'app', appId });
  const session = await AgentSession.open(page.transport);
  await session.registerTool({ name: 'shout', description: '', inputSchema: {} }, (args) => {
    if (args === 'throw') throw new Error('bad args');
    if (args === 'leave') page.leave();
    return { ok: true, data: String(args).toUpperCase() };
  });
  const forged = { appId, op: 'app-chat', runContext: { source: 'app-agent' } };
  expect(await host.toolRouter.listTools(forged)).toEqual([]);

  const observer = await AgentSession.join(openFrame(host).transport, session.id);
  const cases: [string, string][] = [
    ['hi', 'HI'],
    ['throw', 'bad args'],
    ['leave', 'The page was closed during the call.'],
    ['hi', 'There is no tool shout.'],
  ];
  for (const [text, content] of cases) {
    expect(await observer.waitForAnswer(await observer.send(text))).toMatchObject({ content });
  }
});

test('an unanswered request ends by its timeout, its signal or the closing', async () => {
  const transport = createDesktopIpcClient({ send() {}, on() {} });
  const stop = new AbortController();
  const outcomes = [{ timeout: 1 }, { signal: stop.signal }, { timeout: 0 }].map((options) =>
    transport.request('ping', {}, options).catch(({ message }) => message),
  );
  stop.abort();
  await outcomes[0];
  transport.close();
  expect(await Promise.all(outcomes)).toEqual([
    'rpc timeout after 1ms (method=ping)',
    'aborted',
    'transport closed',
  ]);
});
