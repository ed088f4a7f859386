// The parts of the bridge script that no service drives yet, run against a scripted main process.
import { runInNewContext } from 'node:vm';
import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isBridgeMember } from '../../../contracts/static-checks/unknown-members.ts';
import type { Untyped } from './calls.ts';
import { buildAppBridge } from './script.ts';

function runScript(answer: (action: unknown) => unknown, address = 'kivostrell://apps/a/') {
  const main = new EventTarget();
  const window = new EventTarget();
  const globals: Untyped = {};
  const sent: unknown[] = [];
  const bridge: BridgeWorld = {
    address,
    call: async (_channel, action) => (action === 'broker.ready' ? { ok: true } : answer(action)),
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      const onMessage = ({ detail }: CustomEventInit) => listener(detail);
      main.addEventListener(channel, onMessage);
      return () => main.removeEventListener(channel, onMessage);
    },
    expose(names, value) {
      for (const name of [names].flat()) globals[name] = value;
    },
    dispatch: (type, detail) => window.dispatchEvent(new CustomEvent(type, { detail })),
  };
  const addEventListener = window.addEventListener.bind(window);
  const scope = { bridge, addEventListener, setTimeout, clearTimeout, console };
  runInNewContext(`(() => { ${buildAppBridge().source} })()`, scope);
  const push = (channel: string, detail: unknown) =>
    main.dispatchEvent(new CustomEvent(channel, { detail }));
  return { kivostrell: globals.kivostrell, window, sent, push };
}

test('the checks of apps know every member that the bridge has', () => {
  const listPaths = (value: object, path = ''): string[] =>
    Object.entries(value).flatMap(([name, member]) =>
      typeof member === 'function' ? [path + name] : listPaths(member, `${path}${name}.`),
    );
  const members = listPaths(runScript(() => ({})).kivostrell);
  expect(members).toContain('storage.get');
  expect(members.filter((path) => !isBridgeMember(path))).toEqual([]);
});

test('a stream delivers each record once and in order, even if a live one beats the replay', async () => {
  const record = (seq: number) => ({ threadId: 't', seq });
  const { kivostrell, push } = runScript(() => ({ events: [1, 2, 3].map(record) }));
  const seen: number[] = [];
  kivostrell.processStream.onEvent('t', ({ seq }: { seq: number }) => seen.push(seq));
  for (const data of [record(3), { threadId: 'other', seq: 9 }, record(4)]) {
    push('kivo:event', { event: 'process:stream', data });
  }
  await vi.waitFor(() => expect(seen).toEqual([1, 2, 3, 4]));
});

test('a LAN peer that connects before the server is announced reaches the page', async () => {
  const peer = { port: 8080, connId: 'c' };
  const { kivostrell, push } = runScript(async () => {
    await Promise.resolve();
    push('kivo:event', { event: 'ws:listen:connection', data: peer });
    push('kivo:event', { event: 'ws:listen:message', data: { ...peer, data: 'hi' } });
    return { port: 8080 };
  });
  const server = await kivostrell.ws.listen({ port: 8080 });
  const seen: string[] = [];
  server.onConnection((connection: Untyped) =>
    connection.onMessage((text: string) => seen.push(text)),
  );
  await vi.waitFor(() => expect(seen).toEqual(['hi']));
});

test('an app that starts to listen late still gets its wakes, each once', () => {
  const { kivostrell, push } = runScript(() => ({}));
  const wake = (runId: string) => push('kivo:event', { event: 'system:wake', data: { runId } });
  const seen: string[] = [];
  wake('early');
  kivostrell.lifecycle.onWake(({ runId }: Untyped) => seen.push(runId));
  wake('later');
  expect(seen).toEqual(['early', 'later']);
});

test('a tool call waits until the page is ready, and is answered once', () => {
  const { window, sent, push } = runScript(() => ({}));
  push('kivostrell:agent:invoke-tool', { invokeId: '1', name: 'add', args: 2 });
  window.addEventListener('kivo:agent:invoke-tool', ({ detail }: CustomEventInit) => {
    detail.resolve(detail.args + 1);
    detail.resolve('again');
  });
  window.dispatchEvent(new Event('kivo:agent:tools-ready'));
  expect(sent).toEqual([['kivostrell:agent:invoke-tool:reply', { invokeId: '1', result: 3 }]]);
});

test("a flood waits in the page, and slow calls don't hold it up for good", async () => {
  const arrived: unknown[] = [];
  const { kivostrell } = runScript((action) => new Promise(() => arrived.push(action)));
  const actions = Array.from({ length: 150 }, (_, n) => `slow.${n}`);
  for (const action of actions) kivostrell.invoke(action);
  expect(arrived.length).toBeLessThanOrEqual(64);
  await vi.waitFor(() => expect(arrived).toEqual(actions));
});

test('a web site gets no bridge', () => {
  expect(runScript(() => ({}), 'https://example.com/').kivostrell).toBeUndefined();
});

test('a flood of slow calls waits in the page, and none is refused', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let unanswered = 0;
  let most = 0;
  const { kivostrell } = runScript(async () => {
    most = Math.max(most, ++unanswered);
    await new Promise((resolve) => setTimeout(resolve, 60_000));
    unanswered--;
    return { ok: true };
  });
  const photos = Array.from({ length: 1_500 }, () => kivostrell.fs.appWrite('p.jpg', ''));
  await vi.advanceTimersByTimeAsync(200_000);
  expect(await Promise.all(photos)).toHaveLength(1_500);
  expect(most).toBeLessThanOrEqual(1_024);
});
