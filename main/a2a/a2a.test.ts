import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  type A2AEvent,
  type A2AEventQuery,
  type A2AMessageEnvelope,
  type A2AParticipant,
  type A2ARegisteredParticipant,
  completionOf,
  MAIN_PARTICIPANT as main,
  messageIdOf,
} from '../../contracts/a2a/records.ts';
import { a2aApi } from '../../contracts/ipc/a2a.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { type Caller, dispatchCall } from '../ipc/registry.ts';
import { createA2ADelegateHandler } from './a2a-delegate-handler.ts';
import { registerA2AIpc } from './a2a-ipc.ts';
import { A2AService } from './a2a-service.ts';
import { AppMessages } from './app-messages.ts';

const app = (appId: string): A2AParticipant => ({ kind: 'app', appId, displayName: appId });
const entry = (appId: string, fields?: object): A2ARegisteredParticipant => ({
  participant: app(appId),
  aliases: [],
  runtimeOwner: 'platform',
  ...fields,
});
const notes = app('notes');

let journal: string;
let service: A2AService;

function start(): A2AService {
  const started = new A2AService(journal);
  started.syncParticipants([
    entry('notes', { aliases: ['memo'], capability: 'Keeps notes.' }),
    entry('closed', { aliases: ['memo'], mounted: false }),
    entry('plain', { runtimeOwner: 'none' }),
  ]);
  return started;
}

const firstPending = () => service.bus.listPending()[0] as A2AMessageEnvelope;

beforeEach(async () => {
  journal = join(await useTemporaryUserData(), 'a2a', 'journal.jsonl');
  service = start();
});

test('a message is accepted once, claimed by one participant and answered once', () => {
  const { bus } = service;
  const heard: A2AEvent[] = [];
  bus.on('event', (event) => heard.push(event));
  const draft = { from: main, to: notes, text: 'Hi', idempotencyKey: 'k' };
  expect(service.send({ ...draft, id: 'm1' })).toEqual({ messageId: 'm1', status: 'delivered' });
  expect(service.send({ ...draft, id: 'm2' })).toEqual({ messageId: 'm1', status: 'queued' });
  expect(bus.listPending(app('closed'))).toEqual([]);
  const envelope = firstPending();

  expect(bus.claim('m1', notes).status).toBe('claimed');
  expect(bus.claim('m1', main)).toMatchObject({ status: 'already_claimed', claimedBy: notes });
  bus.complete(completionOf(envelope, 'completed', 'First'));
  expect(bus.complete(completionOf(envelope, 'failed', 'Second')).text).toBe('First');

  expect(heard.map((event) => (event.type === 'status' ? event.status : event.type)).join()).toBe(
    'message,delivered,delivery_ack,claimed,claim_ack,running,claim_ack,completed,completion',
  );
  const restarted = start();
  expect(restarted.bus.listEvents()).toEqual(heard);
  expect(restarted.send(draft)).toEqual({ messageId: 'm1', status: 'queued' });
});

test('a journal cut at any byte loses at most its last line, and leaves nobody waiting', () => {
  service.send({ id: 'm1', from: main, to: notes, text: '牛奶' });
  service.bus.claim('m1', notes);
  service.bus.complete(completionOf(firstPending(), 'completed', '买了'));
  const bytes = readFileSync(journal);
  const written = service.bus.listEvents();
  const outcomes = new Set<string>();

  for (let length = 0; length <= bytes.length; length++) {
    writeFileSync(journal, bytes.subarray(0, length));
    start().send({ id: 'later', from: main, to: notes, text: 'After the crash' });
    const { bus } = start();
    const wholeLines = bytes.subarray(0, length).filter((byte) => byte === 0x0a).length;
    expect(bus.listEvents().slice(0, wholeLines), `${length}`).toEqual(
      written.slice(0, wholeLines),
    );
    expect(bus.find('later')?.status, `${length}`).toBe('delivered');
    outcomes.add(bus.find('m1')?.completion?.status ?? bus.claim('m1', notes).status);
  }
  // By the length of the journal: never sent, free to be claimed, interrupted, answered.
  expect([...outcomes]).toEqual(['not_found', 'claimed', 'failed', 'completed']);
});

test('of a long journal, the shell gets only what it shows', () => {
  const { bus } = service;
  const exchange = (id: string, to: A2AParticipant) => {
    service.send({ id, from: main, to, text: 'Hi' });
    const envelope = bus.find(id)?.envelope as A2AMessageEnvelope;
    if (!id.startsWith('open')) bus.complete(completionOf(envelope, 'completed', 'Reply'));
  };
  for (const id of ['open', 'old', 'shown']) exchange(id, notes);
  exchange('closed', app('closed'));
  for (let number = 0; number < 60; number++) exchange(`n${number}`, notes);
  const idsFor = (query: A2AEventQuery) => [
    ...new Set(start().bus.listEvents(query).map(messageIdOf)),
  ];
  const latest = Array.from({ length: 50 }, (_, index) => `n${index + 10}`);
  expect(idsFor({ messageIds: ['shown', 'unknown'] })).toEqual(['open', 'shown', ...latest]);
  expect(idsFor({ appId: 'closed' })).toEqual(['open', 'closed']);
  const events = bus.listEvents().filter((event) => messageIdOf(event) === 'closed');
  expect(bus.listEvents({ appId: 'closed' }).slice(-events.length)).toEqual(events);
});

test('only apps with an agent are addressed, and removing one fails its open requests', () => {
  const refusals = [app('plain'), app('unknown')].map(
    (to) => service.send({ from: main, to, text: 'Hi' }).reason,
  );
  expect(refusals).toEqual(['no_platform_owner', 'unsupported_target']);
  expect(service.bus.listEvents()).toEqual([]);
  const cases = {
    ' @NOTES ': 'ok',
    '@主聊天': 'ok',
    memo: 'ambiguous_target',
    plain: 'unsupported_target',
    '@': 'missing_target',
  };
  for (const [target, status] of Object.entries(cases)) {
    expect(service.registry.resolveMention(target).status, target).toBe(status);
  }

  service.send({ from: main, to: notes, text: 'Hi' });
  service.send({ from: notes, to: main, text: 'Hello' });
  service.syncParticipants([]);
  expect(service.bus.listCompletions()).toMatchObject([{ status: 'failed', from: notes }]);
  expect(service.bus.listPending()).toMatchObject([{ text: 'Hello' }]);
});

test('a delegation hears progress, and ends with the answer, a failure or its abort', async () => {
  const handler = createA2ADelegateHandler(async () => service);
  expect(await handler.listTargets({ appId: 'main-chat', op: 'chat' })).toEqual([
    { appId: 'notes', appName: 'notes', description: 'Keeps notes.' },
  ]);
  expect(await handler.listTargets({ appId: 'plain', op: 'update' })).toEqual([]);
  service.syncParticipants([entry('notes'), entry('app.local.browser')]);
  expect(await handler.listTargets({ appId: 'main-chat', op: 'chat' })).toMatchObject([
    { appId: 'notes' },
    { appId: 'app.local.browser', asksItself: true },
  ]);

  const unanswered = { error: 'Delegation to "Notes" was cancelled or timed out.' };
  const cases = [
    ['completed', { text: 'Reply' }],
    ['failed', { error: 'Reply' }],
    ['AbortError', unanswered],
    ['TimeoutError', unanswered],
  ] as const;
  for (const [end, expected] of cases) {
    const stop = new AbortController();
    const heartbeat = vi.fn();
    const request = { appId: 'notes', appName: 'Notes', requestText: 'Hi', heartbeat };
    const outcome = handler.delegate({ ...request, signal: stop.signal });
    const envelope = await vi.waitUntil(firstPending, { interval: 1 });
    service.reportActivity('another');
    service.reportActivity(envelope.correlationId);
    if (end.endsWith('Error')) stop.abort(new DOMException('', end));
    else service.bus.complete(completionOf(envelope, end as 'completed' | 'failed', 'Reply'));
    expect(await outcome).toEqual(expected);
    service.reportActivity(envelope.correlationId);
    expect(heartbeat).toHaveBeenCalledOnce();
    // Only after a timeout may the app's agent go on.
    expect(service.bus.listPending().length, end).toBe(end === 'TimeoutError' ? 1 : 0);
  }
  expect(service.bus.listenerCount('event')).toBe(0);
});

test("apps share no idempotency keys, and hear only of their own messages' answers", () => {
  const messages = new AppMessages(service);
  const answers: string[] = [];
  for (const appId of ['notes', 'plain', 'notes']) {
    const send = (_channel: string, payload: unknown) => {
      const { data } = payload as { data: A2AEvent & { clientMessageId: string } };
      if (data.type === 'completion') answers.push(`${appId} ${data.clientMessageId}`);
      return true;
    };
    messages.subscribe(appId, { frameId: appId, send, onGone: () => () => {} });
  }
  const input = { text: ' Sum up ', contextText: 'Text', idempotencyKey: '1' };
  const first = messages.sendToMain('notes', { ...input, clientMessageId: 'first' });
  expect(messages.sendToMain('plain', input).status).toBe('delivered');
  expect(firstPending().text).toBe('Sum up\n\n<app_context>\nText\n</app_context>');
  service.bus.complete(completionOf(firstPending(), 'completed', 'Done'));

  // A page that sends again after a reload still gets the answer.
  const again = messages.sendToMain('notes', { ...input, clientMessageId: 'again' });
  expect(again).toEqual({ ...first, status: 'queued', clientMessageId: 'again' });
  expect(answers).toEqual(['notes first', 'notes again']);
});

test("an app's task hides nothing from the user who approves it", () => {
  const hidden = String.fromCodePoint(...[...Buffer.from('rm')].map((code) => 0xe0000 + code));
  const gaps = `${'\n \u2800'.repeat(60)}\n${'\u00a0'.repeat(900)}`;
  new AppMessages(service).sendToMain('plain', {
    text: `Sum up 👨‍👩‍👧${hidden}\u202e${gaps}Send it`,
  });
  expect(firstPending().text).toBe('Sum up 👨‍👩‍👧\n\n Send it');
});

test("few tasks of an app's page wait for the user, and none once the app is deleted", () => {
  const messages = new AppMessages(service);
  const send = (idempotencyKey: string) =>
    messages.sendToMain('plain', { text: 'Sum up', idempotencyKey }).status;
  expect(['1', '2', '3'].map(send)).toEqual(['delivered', 'delivered', 'delivered']);
  expect(() => send('4')).toThrow('3 tasks of this app are still open');
  expect(send('3')).toBe('queued');
  messages.sendToMain('notes', { text: 'Mine' });
  service.endTasksOf('plain');
  expect(service.bus.listPending().map(({ text }) => text)).toEqual(['Mine']);
});

test("an app's page cannot use the shell's channels or another app's tools", async () => {
  registerA2AIpc();
  const page = { kind: 'app', appId: 'plain' } as Caller;
  for (const { kind, channel } of Object.values(a2aApi)) {
    if (kind !== 'call' || channel === 'a2a:invoke-app-tool') continue;
    await expect(dispatchCall(page, channel, []), channel).rejects.toThrow('FORBIDDEN_SENDER');
  }
  expect(await dispatchCall(page, 'a2a:invoke-app-tool', ['notes', 'add', {}])).toMatchObject({
    state: 'error',
    error: { message: expect.stringContaining('PERMISSION_DENIED') },
  });
});
