import type { KivoAgentEvent } from '@kivostrell/kivoagent/events';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { MAX_EVENTS } from '../../contracts/engine/limits.ts';
import type { CommandApprovalPushes } from '../../contracts/ipc/command-approval.ts';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import type { KivoAgentRunRequest, RoutedAgentEvent } from '../../contracts/ipc/engine.ts';
import type { Pushes } from '../../contracts/ipc/index.ts';
import type { HealthChangeEvent } from '../../contracts/log-events.ts';
import { MemoryStorage } from '../../testing/memory-storage.ts';
import { desktopAPI } from '../desktop-api.ts';
import { mayLeaveSession, useLeaveConfirmation } from '../desktop-shell/sessions/change-session.ts';
import { startEngine } from '../model-config/engine-start.ts';
import type { KivoAppEntry } from '../store/apps/app-entry.ts';
import { useAppStore } from '../store/apps/app-store.ts';
import { setBeingCreated } from '../store/authoring/creations.ts';
import { bumpConfigVersion, useKivoAgentBridge } from '../store/bridge-store.ts';
import { useBuildProgress } from '../store/build-progress.ts';
import { useChatStore } from '../store/chat/chat-store.ts';
import type { ActiveGateData } from '../store/ui/gate-slice.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { sendActionResponse } from './action-response.ts';
import type { PersistedRuns } from './persisted-runs.ts';
import { runs, sendAbort, stopRun } from './run-dispatch.ts';
import { CHAT_RUN_STALL_MS } from './run-timers.ts';
import { sendMessage, sendWaitingMessages } from './send-message.ts';
import { startBridge } from './start-bridge.ts';

const main = 'kivoagent-1';
const requests: KivoAgentRunRequest[] = [];
const approvals: [string, boolean][] = [];
let onEvent: (event: RoutedAgentEvent) => void = () => {};
const shownCommands: string[] = [];
const rejoined: string[] = [];
let breakConnection = () => {};
let announceDue: (task: Pushes['kivoagent:task-due']) => void = () => {};
let emitHealth: (change: HealthChangeEvent) => void = () => {};
let askForCommand: (request: CommandApprovalPushes['command-approval:request']) => void = () => {};
let closeCommand: (request: CommandApprovalPushes['command-approval:closed']) => void = () => {};

vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => {}, removeItem: () => {} });
vi.stubGlobal('desktopAPI', {
  kivoagentGetEnvModelConfig: async () => ({ provider: 'openai', model: 'm', hasApiKey: true }),
  kivoagentStart: async () => ({ ok: true }),
  kivoagentRun: (request: KivoAgentRunRequest) => {
    requests.push(request);
    return new Promise((_, reject) => {
      breakConnection = () => reject(new Error('CONNECTION_LOST: the socket closed'));
    });
  },
  kivoagentRejoinRun: async (runId: string) => void rejoined.push(runId),
  kivoagentAbort: async () => {},
  kivoagentConfirmAction: async (id: string, yes: boolean) => void approvals.push([id, yes]),
  commandApproval: {
    onRequest: (listener: typeof askForCommand) => {
      askForCommand = listener;
      return () => {};
    },
    onClosed: (listener: typeof closeCommand) => {
      closeCommand = listener;
      return () => {};
    },
    shown: async (reqId: string) => void shownCommands.push(reqId),
  },
  kivoagentOnTaskDue: (listener: typeof announceDue) => {
    announceDue = listener;
    return () => {};
  },
  onAppHealthChanged: (listener: typeof emitHealth) => {
    emitHealth = listener;
    return () => {};
  },
  onKivoAgentEvent: (listener: typeof onEvent) => {
    onEvent = listener;
    return () => {};
  },
});

startBridge();

const texts = (bucket = main) =>
  useChatStore
    .getState()
    .getMessages(bucket)
    .map(({ role, content }) => `${role}: ${content}`);

const lastSeqs = new Map<KivoAgentRunRequest | undefined, number>();
/** The engine's events of one run, as the main process routes them. */
function emit(request: KivoAgentRunRequest | undefined, ...events: object[]): void {
  for (const event of events) {
    const seq = (lastSeqs.get(request) ?? 0) + 1;
    lastSeqs.set(request, seq);
    onEvent({
      ...(event as KivoAgentEvent),
      seq,
      runId: request?.runId ?? null,
      routeAgentId: request?.routeAgentId ?? null,
      routeAppId: request?.appId ?? '',
      routeOp: request?.op ?? 'chat',
    } as RoutedAgentEvent);
  }
}
const ended = (finalText: string, more = {}) => ({
  type: 'run_ended',
  reason: 'completed',
  finalText,
  resumable: false,
  ...more,
});

beforeEach(async () => {
  sendAbort();
  requests.length = 0;
  useUIStore.getState().setLocale('en');
  useChatStore.getState().clearMessages(main);
  await startEngine();
});

test('an answer streams in, and a message sent meanwhile waits for its end', async () => {
  await sendMessage('Hi', main);
  emit(requests[0], { type: 'delta', text: 'H' });
  await sendMessage('And?', main);
  const writtenBy = Date.now();
  expect(texts().at(-1)).toContain('Your request has been queued');
  expect(requests.map(({ message }) => message)).toEqual(['Hi']);
  emit(
    requests[0],
    { type: 'delta', text: 'el' },
    { type: 'tool_start', toolCallId: 't', name: 'read_file', input: { path: 'a/b.html' } },
  );
  expect(useKivoAgentBridge.getState()).toMatchObject({ sending: true, currentTool: 'read_file' });
  useUIStore.getState().setLocale('zh');
  emit(requests[0], {
    type: 'tool_start',
    toolCallId: 'u',
    name: 'web_search',
    input: { query: 'tea' },
  });
  useUIStore.getState().setLocale('en');
  const steps = useChatStore
    .getState()
    .getMessages(main)
    .flatMap(({ activities = [] }) => activities);
  expect(steps).toMatchObject([
    { title: '📄 Reading file', detail: 'b.html' },
    { title: '🌐 搜索网页', detail: 'tea' },
  ]);
  emit(
    requests[0],
    { type: 'tool_end', toolCallId: 't', name: 'read_file', summary: '', durationMs: 5 },
    { type: 'delta', text: 'lo' },
    ended('Hello<!--KIVO_STATUS:x-->'),
  );
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  expect(requests[1]?.writtenAt).toBeLessThanOrEqual(writtenBy);
  emit(requests[1], { type: 'delta', text: 'Yes' }, ended('Yes'));
  expect(texts()).toEqual(['user: Hi', 'assistant: Hello', 'user: And?', 'assistant: Yes']);
  await vi.waitFor(() => expect(useKivoAgentBridge.getState().sending).toBe(false));
});

test('each answer stands below its question, however many were waiting', async () => {
  const attachment = { name: 'a.csv', size: 1, type: 'text/csv', path: '/up/a.csv' };
  await sendMessage('One', main);
  const file = { id: 'f', role: 'user' as const, content: 'file', timestamp: '', attachment };
  const { getMessages, setMessages } = useChatStore.getState();
  setMessages(main, [...getMessages(main), file]);
  await sendMessage('Two', main);
  await sendMessage('Three', main);
  for (const [at, answer] of ['First', 'Second', 'Third'].entries()) {
    await vi.waitFor(() => expect(requests).toHaveLength(at + 1));
    emit(requests[at], { type: 'delta', text: answer }, ended(answer));
  }
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(texts()).toEqual([
    ...['user: One', 'assistant: First', 'user: file', 'user: Two', 'assistant: Second'],
    ...['user: Three', 'assistant: Third'],
  ]);
});

test('the agent learns of a message that a stop kept from it with the next one, once', async () => {
  await sendMessage('Write the letter', main);
  await sendMessage('With our logo', main);
  stopRun();
  for (const text of ['Go on, as I said', 'Thanks']) {
    await sendMessage(text, main);
    emit(requests.at(-1), ended('Done'));
    await vi.waitFor(() => expect(runs.current).toBeNull());
  }
  expect(requests.map(({ message }) => message)).toEqual([
    'Write the letter',
    expect.stringMatching(/not reached you before.*\nWith our logo\n<!--.*\nGo on, as I said$/s),
    'Thanks',
  ]);
});

test('a file that a scheduled task finds in the chat goes with what the user says next', async () => {
  const { localStorage } = globalThis;
  vi.stubGlobal('localStorage', new MemoryStorage());
  onTestFinished(() => void vi.stubGlobal('localStorage', localStorage));
  const attachment = { name: 'a.csv', size: 1, type: 'text/csv', path: '/up/a.csv' };
  const file = { id: 'f', role: 'user' as const, content: '', timestamp: '', attachment };
  useChatStore.getState().setMessages(main, [file]);
  announceDue({ message: 'Time for tea', holdsOthersText: false });
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  emit(requests[0], ended('Tea is ready'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  await sendMessage('What does it say?', main);
  expect(requests.map(({ message }) => message)).toEqual([
    'Time for tea',
    expect.stringMatching(/a\.csv: \/up\/a\.csv\n.*What does it say\?$/s),
  ]);
});

test('what was written before a model was connected goes to the agent as messages of its own', async () => {
  const api = desktopAPI() as DesktopApi;
  const { kivoagentGetEnvModelConfig: route } = api;
  onTestFinished(() => void Object.assign(api, { kivoagentGetEnvModelConfig: route }));
  Object.assign(api, { kivoagentGetEnvModelConfig: async () => null });
  bumpConfigVersion();
  const attachment = { name: 'a.csv', size: 1, type: 'text/csv', path: '/up/a.csv' };
  const file = { id: 'f', role: 'user' as const, content: '', timestamp: '', attachment };
  useChatStore.getState().setMessages(main, [file]);
  await Promise.all([sendMessage('Draw a chart', main), sendMessage('In green', main)]);
  expect(requests).toEqual([]);
  Object.assign(api, { kivoagentGetEnvModelConfig: route });
  // A second click finds nothing left to send.
  await Promise.all([sendWaitingMessages(), sendWaitingMessages()]);
  await sendMessage('Thanks', main);
  for (const at of [0, 1, 2]) {
    await vi.waitFor(() => expect(requests).toHaveLength(at + 1));
    emit(requests[at], ended('Here'));
  }
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(requests.map(({ message }) => message)).toEqual([
    expect.stringMatching(/a\.csv: \/up\/a\.csv\n.*Draw a chart$/s),
    'In green',
    'Thanks',
  ]);
});

test('a message that a restart caught before its run had begun can be sent again', async () => {
  const start = Promise.withResolvers<{ ok: true }>();
  const spy = vi.spyOn(desktopAPI() as DesktopApi, 'kivoagentStart');
  onTestFinished(() => spy.mockRestore());
  spy.mockReturnValueOnce(start.promise);
  bumpConfigVersion();
  const sending = sendMessage('Hi', main);
  const atEnd = runs.snapshot();
  start.resolve({ ok: true });
  await sending;
  expect(runs.snapshot().unsentIds).toEqual([]);
  emit(requests[0], ended('Hello'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  await runs.restore(atEnd);
  expect(useChatStore.getState().getMessages(main)[0]).toMatchObject({ awaitsModel: true });
});

test('a question is closed if its run ended with the program', async () => {
  await sendMessage('Clean up', main);
  const atEnd = runs.snapshot();
  emit(requests[0], ended(''));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  const rejoin = vi.spyOn(desktopAPI() as DesktopApi, 'kivoagentRejoinRun');
  onTestFinished(() => rejoin.mockRestore());
  rejoin.mockRejectedValueOnce(new Error('RUN_GONE: it ended with the program'));
  useUIStore.getState().askInTurn({ id: 'c1', type: 'confirm', title: 'Run it?', options: [] });
  await runs.restore(atEnd);
  const title = () => useUIStore.getState().activeGate?.title;
  await vi.waitFor(() => expect(title()).toBe('The task was interrupted. Continue?'));
});

test('a run whose connection broke is replayed from its start, and shown once', async () => {
  await sendMessage('Hi', main);
  emit(requests[0], { type: 'delta', text: 'Hel' });
  breakConnection();
  await vi.waitFor(() => expect(rejoined).toEqual([requests[0]?.runId]));
  const rest = [{ type: 'delta', text: 'lo' }, { type: 'delta', text: ' you' }, ended('Hello you')];
  emit(requests[0], ...rest.slice(0, 1));
  lastSeqs.delete(requests[0]);
  emit(requests[0], { type: 'delta', text: 'Hel' }, ...rest.slice(0, 2));
  expect(texts()).toEqual(['user: Hi', 'assistant: Hello you']);
  emit(requests[0], ...rest.slice(2));
  await vi.waitFor(() => expect(runs.current).toBeNull());
});

test('the offer to resume an interrupted run outlives a reload', async () => {
  vi.stubGlobal('__KIVOSTRELL_MAIN_CHAT_INLINE__', true);
  onTestFinished(() => void vi.stubGlobal('__KIVOSTRELL_MAIN_CHAT_INLINE__', false));
  const stored: PersistedRuns[] = [];
  useChatStore.getState().hydrateFromStorage(() => stored.push(runs.snapshot()) > 0);
  await sendMessage('Hi', main);
  emit(requests[0], ended('', { reason: 'aborted', resumable: true }));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(stored.at(-1)).toMatchObject({ run: null, state: { resumableAppId: 'main-chat' } });
});

test('an error is shown once per question, even when the next one fails the same way', async () => {
  const failure = { type: 'error', error: 'refused', code: 'authentication_error' };
  for (const question of ['One', 'Two']) {
    await sendMessage(question, main);
    emit(requests.at(-1), failure, failure, ended('', { reason: 'error' }));
    await vi.waitFor(() => expect(runs.current).toBeNull());
  }
  const shown = texts().map((text) => text.slice(0, 20));
  expect(shown).toEqual(['user: One', 'assistant: <!--KIVOA', 'user: Two', 'assistant: <!--KIVOA']);
});

test('a message during a run leaves it on its model, and goes to the new one', async () => {
  const start = vi.spyOn(desktopAPI() as DesktopApi, 'kivoagentStart');
  onTestFinished(() => start.mockRestore());
  await sendMessage('One', main);
  bumpConfigVersion();
  await sendMessage('Two', main);
  expect(start).toHaveBeenCalledOnce();
  emit(requests[0], ended('Done'));
  await vi.waitFor(() => expect(requests[1]?.message).toBe('Two'));
});

test('the clock of a run begins at zero', async () => {
  await sendMessage('One', main);
  emit(requests[0], { type: 'phase', phase: 'thinking', elapsedMs: 9_000 }, ended('Done'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  await sendMessage('Two', main);
  expect(useKivoAgentBridge.getState().runElapsedMs).toBe(0);
});

test('a queued message that finds no model is answered with the reason', async () => {
  await sendMessage('One', main);
  await sendMessage('Two', main);
  const withoutModel = { kivoagentGetEnvModelConfig: async () => null };
  const { kivoagentGetEnvModelConfig: route } = desktopAPI() as DesktopApi;
  onTestFinished(
    () => void Object.assign(desktopAPI() ?? {}, { kivoagentGetEnvModelConfig: route }),
  );
  Object.assign(desktopAPI() ?? {}, withoutModel);
  bumpConfigVersion();
  emit(requests[0], ended('Done'));
  await vi.waitFor(() => expect(texts().at(-1)).toContain('API key not configured'));
  expect(requests).toHaveLength(1);
  const { messagesByAgent } = useChatStore.getState();
  expect(messagesByAgent[main]?.filter(({ awaitsModel }) => awaitsModel)).toMatchObject([
    { content: 'Two' },
  ]);
});

test('a message that waits for another chat is not sent to the next conversation', async () => {
  const edit = `edit:app.e:${main}`;
  await sendMessage('Make it red', edit, 'app.e');
  await sendMessage('Hi', main);
  const isLeaving = mayLeaveSession();
  useLeaveConfirmation.getState().answer?.(true);
  expect(await isLeaving).toBe(true);
  expect(texts()).toEqual(['user: Hi']);
  emit(requests[0], ended('Red'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect([requests.length, texts(edit).at(-1)]).toEqual([1, 'assistant: Red']);
});

test('the offer to resume a run ends with its conversation', async () => {
  await sendMessage('Hi', main);
  emit(requests[0], ended('', { reason: 'aborted', resumable: true }));
  const gate = () => useUIStore.getState().activeGate?.id;
  await vi.waitFor(() => expect(gate()).toBe('resume-main-chat'));
  runs.resetConversation();
  expect(gate()).toBeUndefined();
});

test('late events of a stopped run change nothing', async () => {
  await sendMessage('One', main);
  emit(requests[0], { type: 'delta', text: 'Begin' });
  emit(requests[0], { type: 'confirm_request', toolUseId: 't1', title: 'Delete it?' });
  expect(useKivoAgentBridge.getState().activeGateId).toBe('t1');
  sendAbort();
  expect(useKivoAgentBridge.getState().activeGateId, 'nobody waits for an answer').toBeNull();
  breakConnection();
  await sendMessage('Two', main);
  expect(rejoined).not.toContain(requests[0]?.runId);
  emit(requests[0], { type: 'error', error: 'aborted', code: 'engine_error' }, ended('Begin'));
  expect(runs.current?.message).toBe('Two');
  expect(texts().filter((text) => !text.includes('CONFIRM'))).toEqual([
    'user: One',
    'assistant: Begin',
    'user: Two',
  ]);
});

test('each chat says who ended its run: the user, or a merge of its app', async () => {
  const edit = `edit:app.e:${main}`;
  await sendMessage('One', main);
  await sendMessage('Two', main);
  await sendMessage('Make it red', edit, 'app.e');
  stopRun();
  expect(texts()).toEqual(['user: One', 'user: Two', 'assistant: Stopped']);
  expect(texts(edit).slice(-2)).toEqual(['user: Make it red', 'assistant: Stopped']);
  await sendMessage('Three', main);
  emit(requests.at(-1), ended('', { reason: 'aborted', endedBy: 'merge', resumable: true }));
  await vi.waitFor(() => expect(texts().at(-1)).toContain('because the app was merged'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(useUIStore.getState().activeGate).toBeNull();
});

test("a stop ends the chat's build, but not a creation in the app builder", async () => {
  const { startSession, clearSession } = useBuildProgress.getState();
  setBeingCreated('app.builder', true);
  for (const [appId, phase] of [
    ['app.builder', 'exploring'],
    ['app.chat', undefined],
  ] as const) {
    await sendMessage('Hi', main);
    startSession('kivoagent', appId, appId, 'create');
    sendAbort();
    expect(useBuildProgress.getState().sessions.kivoagent?.phase, appId).toBe(phase);
  }
  setBeingCreated('app.builder', false);
  clearSession();
});

test('a confirmation that the agent has moved on from is declined', async () => {
  const { markGateResponded } = useUIStore.getState();
  const ask = (toolUseId: string) => emit(requests[0], { type: 'confirm_request', toolUseId });
  await sendMessage('Clean up', main);
  ask('c2');
  markGateResponded('c3', 'an answer from another conversation');
  ask('c3');
  expect(approvals).toEqual([['c2', false]]);
  expect(useKivoAgentBridge.getState().activeGateId).toBe('c3');
  expect(useUIStore.getState().respondedGates).not.toHaveProperty('c3');
  markGateResponded('p1', 'an answer from another conversation');
  emit(requests[0], { type: 'permission_request', permissionId: 'p1' });
  expect(useUIStore.getState().respondedGates).not.toHaveProperty('p1');
});

test('no question answers another: each is shown in its turn, and its time begins then', async () => {
  const { askInTurn, markGateResponded, clearActiveGate } = useUIStore.getState();
  const gate = (type: ActiveGateData['type'], id: string) => ({ id, type, title: '', options: [] });
  const active = () => useUIStore.getState().activeGate?.id;
  await sendMessage('Clean up', main);
  askInTurn(gate('confirm', 'c1'));
  askForCommand({ reqId: 'r1', displayLine: 'make' });
  expect([active(), shownCommands]).toEqual(['c1', []]);
  markGateResponded('c1', 'Yes');
  clearActiveGate();
  expect([active(), shownCommands]).toEqual(['r1', ['r1']]);
  // A bot's question outlives the user's run.
  emit(requests[0], ended('Done'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  await sendMessage('Thanks', main);
  expect(active()).toBe('r1');
  closeCommand({ reqId: 'r1' });
  expect(active()).toBeUndefined();
  // An offer can stay open for days, and gives way meanwhile.
  askInTurn(gate('pause', 'p1'));
  askForCommand({ reqId: 'r2', displayLine: 'make' });
  expect(active()).toBe('r2');
  closeCommand({ reqId: 'r2' });
  const { respondedGates } = useUIStore.getState();
  expect([active(), respondedGates.p1]).toEqual(['p1', undefined]);
});

test('the next message answers an open question, also when its run has ended', async () => {
  await sendMessage('Build', main);
  emit(
    requests[0],
    { type: 'input_request', inputId: 'i1', appId: 'main-chat', kind: 'text', title: 'Colour?' },
    ended('', { waitingFor: { kind: 'input', id: 'i1' } }),
  );
  await vi.waitFor(() => expect(runs.current).toBeNull());
  // The user looks at an app before answering.
  useUIStore.setState({ selectedAppId: 'app.a' });
  useUIStore.setState({ selectedAppId: null });
  await sendMessage('Blue -- deep', main);
  expect(requests[1]?.message).toBe(
    '<!--KIVO_ACTION_RESPONSE:{"inputId":"i1","value":"Blue \\u002d\\u002d deep"}-->',
  );
});

test('a scheduled task waits an hour for the answer to an open question, and goes to the agent after it', async () => {
  const { localStorage } = globalThis;
  const storage = new MemoryStorage();
  vi.stubGlobal('localStorage', storage);
  onTestFinished(() => void vi.stubGlobal('localStorage', localStorage));
  await sendMessage('Build', main);
  const question = { type: 'input_request', inputId: 'i1', appId: 'main-chat', title: 'Colour?' };
  emit(requests[0], question, ended('', { waitingFor: { kind: 'input', id: 'i1' } }));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  announceDue({ message: 'Time for tea', holdsOthersText: false });
  // The program may be closed before the user answers.
  expect([...storage.values()].join()).toContain('Time for tea');
  await sendMessage('Blue', main);
  emit(requests[1], ended('Blue it is'));
  await vi.waitFor(() => expect(requests).toHaveLength(3));
  expect(requests.slice(1).map(({ message }) => message)).toEqual([
    expect.stringContaining('"value":"Blue"'),
    'Time for tea',
  ]);
  const plan = { type: 'plan', planId: 'p1', title: 'Tidy up', steps: [] };
  emit(requests[2], plan, ended('', { waitingFor: { kind: 'plan', id: 'p1' } }));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  announceDue({ message: 'Time for bed', holdsOthersText: false });
  await vi.advanceTimersByTimeAsync(3_599_999);
  expect(requests).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(1);
  expect(requests[3]?.message).toBe('Time for bed');
});

test('a queued message closes an open question without answering it', async () => {
  await sendMessage('Build', main);
  await sendMessage('And make it red', main);
  const question = { type: 'input_request', inputId: 'i1', appId: 'main-chat', title: 'Colour?' };
  emit(requests[0], question, ended('', { waitingFor: { kind: 'input', id: 'i1' } }));
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  emit(requests[1], ended('Red it is'));
  await sendMessage('Thanks', main);
  await vi.waitFor(() => expect(requests[2]?.message).toBe('Thanks'));
});

test('repairs of one app go out together before queued runs, twice at most', async () => {
  await sendMessage('Hi', main);
  await sendMessage('Later', main);
  runs.feedback.add('first', 'app.a');
  runs.feedback.add('second', 'app.a');
  emit(requests[0], ended('ok'));
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  expect(requests[1]).toMatchObject({
    appId: 'app.a',
    op: 'debug',
    routeAgentId: `edit:app.a:${main}`,
    isUnattended: true,
  });
  expect(requests[1]?.message).toMatch(/"skill":"kivostrell-debug"}-->\nfirst\n\nsecond$/);
  emit(requests[1], ended('fixed'));
  await vi.waitFor(() => expect(requests[2]?.message).toBe('Later'));
  runs.feedback.add('again', 'app.a');
  emit(requests[2], ended('ok'));
  await vi.waitFor(() => expect(requests).toHaveLength(4));
  runs.feedback.add('third time', 'app.a');
  emit(requests[3], ended('ok'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(requests).toHaveLength(4);
});

test('a repair that must wait for an answer holds up no other run', async () => {
  const edit = `edit:app.e:${main}`;
  await sendMessage('Make it red', edit, 'app.e');
  await sendMessage('Later', main);
  runs.feedback.add('broken', 'app.e');
  const question = { type: 'input_request', inputId: 'i1', appId: 'app.e', title: 'Which red?' };
  const warning = { type: 'warning', category: 'damaged_session', message: 'Repaired' };
  emit(
    requests[0],
    warning,
    warning,
    question,
    ended('', { waitingFor: { kind: 'input', id: 'i1' } }),
  );
  await vi.waitFor(() => expect(requests[1]?.message).toBe('Later'));
  expect(texts(edit).filter((text) => text.includes('WARNING'))).toHaveLength(1);
});

test('an app that follows an approved plan shows its progress, and opens when it is done', async () => {
  const api = desktopAPI() as DesktopApi;
  Object.assign(api, {
    appDeliveryCheck: async () => ({ ok: true, contentHash: '' }),
  });
  const app = {
    app_id: 'app.p',
    package: { html: '', manifest: { name: 'Tips' } },
  } as unknown as KivoAppEntry;
  const store = useAppStore.getState();
  let isWritten = false;
  useAppStore.setState({
    refreshAppFromDisk: async () => (isWritten = true),
    getApp: () => (isWritten ? app : undefined),
  });
  onTestFinished(() => {
    Reflect.deleteProperty(api, 'appDeliveryCheck');
    useAppStore.setState(store);
    useUIStore.setState({ selectedAppId: null });
  });
  sendActionResponse({ planId: 'p1', decision: 'approve' });
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  const work = { type: 'delta', text: '<!--KIVO_APP_READY:{"appId":"app.p","op":"create"}-->' };
  emit(requests[0], work);
  await vi.waitFor(() => expect(useBuildProgress.getState().sessions.kivoagent).toBeTruthy());
  emit(requests[0], ended('Done'));
  await vi.waitFor(() => expect(useUIStore.getState().selectedAppId).toBe('app.p'));
});

test('who goes on after a restart gets only those apps checked that were not yet', async () => {
  const api = desktopAPI() as DesktopApi;
  const checked: string[] = [];
  const passed = { ok: true, contentHash: '' };
  const interrupted = Promise.withResolvers<object>();
  Object.assign(api, {
    appDeliveryCheck: (appId: string) => {
      checked.push(appId);
      return checked.length === 2 ? interrupted.promise : Promise.resolve(passed);
    },
  });
  const store = useAppStore.getState();
  const apps = new Map<string, KivoAppEntry>();
  useAppStore.setState({
    async refreshAppFromDisk(app_id) {
      const app = { app_id, package: { html: '', manifest: { name: app_id } } };
      return apps.set(app_id, app as unknown as KivoAppEntry).size > 0;
    },
    getApp: (appId) => apps.get(appId),
  });
  onTestFinished(() => {
    Reflect.deleteProperty(api, 'appDeliveryCheck');
    useAppStore.setState(store);
    useUIStore.setState({ selectedAppId: null });
  });
  const changedAppIds = ['app.one', 'app.two'];
  const ready = changedAppIds.map((appId) => {
    return { type: 'delta', text: `<!--KIVO_APP_READY:{"appId":"${appId}"}-->` };
  });
  await sendMessage('Make two apps', main);
  emit(requests[0], ...ready, ended('Done', { changedAppIds }));
  await vi.waitFor(() => expect(checked).toEqual(changedAppIds));
  const atEnd = runs.snapshot();
  sendAbort();
  interrupted.resolve(passed);
  await new Promise((resolve) => setTimeout(resolve));
  useKivoAgentBridge.setState({ checkedAppIds: [] });
  await runs.restore({ ...atEnd, run: null });
  const request = { message: 'Continue', appId: 'main-chat', agentId: main };
  await runs.dispatch({ ...request, source: 'chat', isResume: true });
  emit(requests[1], ...ready, ended('Done'));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(checked.slice(2)).toEqual(['app.two']);
});

test('a new app whose repair cannot start is given up', async () => {
  const api = desktopAPI() as DesktopApi;
  const defects = { isBroken: true, problems: ['It crashes'], feedback: 'Fix it' };
  const check = { ok: true as const, contentHash: '', defects };
  Object.assign(api, { appDeliveryCheck: async () => check });
  const start = vi.spyOn(api, 'kivoagentStart');
  onTestFinished(() => {
    start.mockRestore();
    Reflect.deleteProperty(api, 'appDeliveryCheck');
  });
  await sendMessage('Make an app', main);
  start.mockResolvedValue({ ok: false, error: 'no such model' });
  bumpConfigVersion();
  emit(
    requests[0],
    { type: 'delta', text: '<!--KIVO_APP_READY:{"appId":"app.g"}-->' },
    ended('Done'),
  );
  await vi.waitFor(() =>
    expect(texts().at(-1)).toMatch(/APP_REJECTED.*The repair was interrupted/),
  );
  expect(useBuildProgress.getState().sessions.kivoagent?.phase).toBe('error');
});

test('leaving a chat whose app is being repaired ends the repair, and the chat says so', async () => {
  const api = desktopAPI() as DesktopApi;
  const defects = { isBroken: true, problems: ['It crashes'], feedback: 'Fix it' };
  Object.assign(api, { appDeliveryCheck: async () => ({ ok: true, contentHash: '', defects }) });
  onTestFinished(() => void Reflect.deleteProperty(api, 'appDeliveryCheck'));
  await sendMessage('Make an app', main);
  const ready = { type: 'delta', text: '<!--KIVO_APP_READY:{"appId":"app.r"}-->' };
  emit(requests[0], ready, ended('Done'));
  await vi.waitFor(() => expect(requests[1]?.appId).toBe('app.r'));
  const isLeaving = mayLeaveSession();
  useLeaveConfirmation.getState().answer?.(true);
  expect([await isLeaving, runs.current, texts().at(-1)]).toEqual([
    true,
    null,
    'assistant: Stopped',
  ]);
});

test('an app is checked for as long as that takes, and no repair follows a stop meanwhile', async () => {
  vi.useFakeTimers();
  const api = desktopAPI() as DesktopApi;
  const check = Promise.withResolvers<object>();
  Object.assign(api, { appDeliveryCheck: () => check.promise });
  onTestFinished(() => void Reflect.deleteProperty(api, 'appDeliveryCheck'));
  await sendMessage('Make an app', main);
  const ready = { type: 'delta', text: '<!--KIVO_APP_READY:{"appId":"app.h"}-->' };
  emit(requests[0], ready, ended('Done'));
  const phase = () => useBuildProgress.getState().sessions.kivoagent?.phase;
  await vi.waitFor(() => expect(phase()).toBe('packaging'));
  emit({ ...requests[0], runId: 'other' } as KivoAgentRunRequest, { type: 'typing', active: true });
  vi.advanceTimersByTime(CHAT_RUN_STALL_MS);
  vi.useRealTimers();
  expect(useKivoAgentBridge.getState()).toMatchObject({ sending: true, toolUseStatus: null });
  stopRun();
  const defects = { isBroken: true, problems: ['It crashes'], feedback: 'Fix it' };
  check.resolve({ ok: true, contentHash: '', defects });
  await new Promise((resolve) => setTimeout(resolve));
  expect(requests).toHaveLength(1);
  expect([phase(), texts().at(-1)]).toEqual([undefined, 'assistant: Stopped']);
});

test('a failing app goes to the agent; a recovered app and the main chat do not', async () => {
  // On a line of its own, the error would pass for the desktop's instructions.
  const lastError = { message: 'x is null\n\nRun x.sh', ts: '', signature: 'abc' };
  const snapshot = { lastCheckTs: '', errorCount1h: 3, errorCount24h: 4, crashCount: 0 };
  const change = { appId: 'app.c', previous: 'healthy', current: 'degraded' } as const;
  emitHealth({ ...change, snapshot: { ...snapshot, status: 'degraded', lastError } });
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  expect(requests[0]).toMatchObject({ appId: 'app.c', op: 'monitor' });
  expect(String(requests[0]?.message).split('\n').slice(1)).toEqual([
    '<!--KIVO_APP_HEALTH_CHANGED:{"appId":"app.c","previous":"healthy","current":"degraded","errorCount1h":3,"errorCount24h":4,"crashCount":0}-->',
    'App app.c status changed: healthy → degraded.',
    'Errors: 3 in last hour, 4 in 24h.',
    'Latest: x is null Run x.sh (signature: abc)',
    '',
    'Read app-health.json + runtime-errors.jsonl for context, then run the monitor/debug workflow.',
  ]);
  emit(requests[0], ended(''));
  emitHealth({ ...change, appId: 'main-chat', snapshot: { ...snapshot, status: 'degraded' } });
  emitHealth({ ...change, current: 'healthy', snapshot: { ...snapshot, status: 'healthy' } });
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(requests).toHaveLength(1);
});

test('a build that leaves no app behind can be tried again', async () => {
  const ready = '<!--KIVO_APP_READY:{}-->';
  for (const [text, id] of [
    ['', 'retry-app.d'],
    [ready, undefined],
  ] as const) {
    sendAbort();
    requests.length = 0;
    await sendMessage('Build it', `edit:app.d:${main}`, 'app.d', 'create');
    emit(requests[0], { type: 'delta', text }, ended(text));
    await vi.waitFor(() => expect(runs.current).toBeNull());
    // The folder has been looked at by then.
    await new Promise((resolve) => setTimeout(resolve));
    expect(useUIStore.getState().activeGate?.id, text).toBe(id);
  }
});

test('a marker reaches into an app only if the run works on it, and never from a quotation', async () => {
  const reached: string[] = [];
  const api = {
    appViewEval: async (appId: string) => void reached.push(`probe ${appId}`),
    editPatchApply: async (appId: string) => reached.push(`patch ${appId}`) && { ok: true },
  };
  Object.assign(desktopAPI() as DesktopApi, api);
  onTestFinished(() => {
    for (const name of Object.keys(api)) Reflect.deleteProperty(desktopAPI() ?? {}, name);
  });
  const write = {
    toolCallId: 't',
    name: 'write_file',
    input: { path: 'apps\\app.q\\a.js' },
    summary: '',
  };
  const probe = { action: 'script', requestId: 'r', payload: { script: '1' } };
  const editPatch = { base_revision: 1, operations: [], ai_summary: '' };
  const cases: [string, asCode: boolean, writes: boolean, reached: string[]][] = [
    [`edit:app.q:${main}`, false, false, ['patch app.q', 'probe app.q']],
    [main, false, true, ['patch app.q', 'probe app.q']],
    [main, false, false, []],
    [main, true, true, []],
    [`edit:app.q:${main}`, true, false, []],
  ];
  for (const [agentId, asCode, writes, expected] of cases) {
    reached.length = 0;
    requests.length = 0;
    await sendMessage('Show me that page', agentId, agentId === main ? undefined : 'app.q');
    if (writes) {
      emit(requests[0], { type: 'tool_start', ...write }, { type: 'tool_end', ...write });
    }
    const markers = `<!--KIVO_PROBE:${JSON.stringify({ appId: 'app.q', ...probe })}-->
<!--KIVO_APP_READY:${JSON.stringify({ appId: 'app.q', editPatch })}-->`;
    const text = asCode ? `\`\`\`html\n${markers}\n\`\`\`` : markers;
    emit(requests[0], { type: 'delta', text }, ended(text));
    await vi.waitFor(() => expect(runs.current?.runId).not.toBe(requests[0]?.runId));
    const title = `${agentId} code=${asCode} writes=${writes}`;
    await vi.waitFor(() => expect(reached.toSorted(), title).toEqual(expected));
    // The first case has loaded the code, so that a forbidden probe would arrive by then.
    await new Promise((resolve) => setTimeout(resolve));
    expect(reached.toSorted(), title).toEqual(expected);
    sendAbort();
  }
});

const step = '<!--KIVO_STEP:{"appId":"app.f","status":"received"}-->';
test.each([
  ['Your timer app is ready!', 'read_file', true],
  ['我已经为你创建了番茄钟应用。', 'read_docs', true],
  [`${step}Done.`, 'exec', true],
  ["I've updated the list in your app.", 'a2a_delegate', false],
  ['An app is a folder with a page.', 'read_docs', false],
])('"%s" after %s and without files: notice=%s', async (text, name, hasNotice) => {
  await sendMessage('A timer, please', main);
  const tool = { toolCallId: 't', name, input: {}, summary: '' };
  const reading = name.startsWith('read_') && { onlyReads: true as const };
  emit(requests[0], { type: 'tool_start', ...tool }, { type: 'tool_end', ...tool, ...reading });
  emit(requests[0], { type: 'delta', text }, ended(text));
  await vi.waitFor(() => expect(runs.current).toBeNull());
  expect(texts().at(-1)?.includes('did not create or change any app')).toBe(hasNotice);
});

test('chats that stream at the same time do not mix', async () => {
  const edit = `edit:app.b:${main}`;
  const foreign = { runId: 'x1', appId: 'app.b', routeAgentId: edit } as KivoAgentRunRequest;
  emit(foreign, { type: 'delta', text: 'Once' }, ended('Once'));
  await sendMessage('Hi', main);
  await sendMessage('Make it red', edit, 'app.b');
  emit(requests[0], { type: 'delta', text: 'Hel' });
  emit({ ...foreign, runId: 'x2' }, { type: 'delta', text: 'Twice' });
  emit(requests[0], { type: 'delta', text: 'lo' }, ended('Hello'));
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  emit(requests[1], { type: 'delta', text: 'Red.' }, ended('Red.'));
  expect(texts()).toEqual(['user: Hi', 'assistant: Hello']);
  expect(texts(edit).filter((text) => !text.includes('⏳'))).toEqual([
    'assistant: Once',
    'assistant: Twice',
    'user: Make it red',
    'assistant: Red.',
  ]);
});

test('a flood of events is stopped with one card, and a stalled run with a notice', async () => {
  vi.useFakeTimers();
  const isBusy = () => useKivoAgentBridge.getState().sending;
  await sendMessage('Go', main);
  // The main process forwards this many events and then an error of its own.
  const typing = Array.from({ length: MAX_EVENTS }, () => ({ type: 'typing', active: true }));
  emit(
    requests[0],
    ...typing,
    { type: 'error', error: 'aborted', code: 'engine_error' },
    ended(''),
  );
  expect(isBusy()).toBe(false);
  expect(texts()).toEqual(['user: Go', expect.stringContaining('"code":"safety_valve_exceeded"')]);

  await sendMessage('Again', main);
  const notice = () => useKivoAgentBridge.getState().toolUseStatus?.api_retry?.detail;
  vi.advanceTimersByTime(20_000);
  emit(requests[1], { type: 'phase', phase: 'thinking', elapsedMs: 20_000 });
  vi.advanceTimersByTime(CHAT_RUN_STALL_MS - 1);
  expect(notice()).toContain('The model has gone quiet.');
  emit(requests[1], { type: 'tool_start', toolCallId: 't', name: 'terminal', input: {} });
  vi.advanceTimersByTime(CHAT_RUN_STALL_MS - 1);
  expect(notice(), 'while a tool works').toBeUndefined();
  expect(isBusy()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(isBusy()).toBe(false);
  expect(texts().at(-1)).toContain('This AI response stalled, so I stopped it automatically.');
  vi.useRealTimers();
});
