import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { ShadowRegistryEntry } from '../../contracts/ipc/apps-index.ts';
import { makeEnvelope } from '../../contracts/ipc/mcp-envelope.ts';
import { POP_UP_REFUSAL } from '../../contracts/review/trial-errors.ts';
import { writeFiles } from '../../testing/sample-package.ts';
import { callAsShell } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { markUnattended } from '../app-access/unattended.ts';
import { removeShadowEntry, upsertShadowEntry } from '../app-index/shadow-registry.ts';
import { setDesktop } from '../core/desktop.ts';
import type { Caller } from '../ipc/registry.ts';
import { splitToolName } from './engine-transports.ts';
import { invokeAppTool, start } from './entry.ts';
import { getDesktopInlineConfirmHandle } from './inline-confirm.ts';
import { readToolKinds } from './tool-declarations.ts';
import { abortStream, startStream } from './tool-streams.ts';

beforeAll(() => void start());

test('a tool name is split after the longest installed id', () => {
  const installed = ['app.local.notes', 'app.local.notes.pro'];
  const cases = {
    'app.local.notes.add': { appId: 'app.local.notes', toolName: 'add' },
    'app.local.notes.pro.add': { appId: 'app.local.notes.pro', toolName: 'add' },
    'a.b.c': { appId: 'a', toolName: 'b.c' },
    '.b': undefined,
    plain: undefined,
  };
  for (const [name, split] of Object.entries(cases)) {
    expect(splitToolName(name, installed), name).toEqual(split);
  }
});

test('a tool runs unasked only if no copy of its app declares more than reading', async () => {
  const userData = await useTemporaryUserData();
  const sidecar = (tools: Record<string, string | undefined>) =>
    JSON.stringify({
      mcp: {
        internalProvides: [
          { expose: { tools: Object.entries(tools).map(([name, kind]) => ({ name, kind })) } },
        ],
      },
    });
  writeFiles(join(userData, 'apps', 'app.notes'), {
    'branch/.kivoagent/app-mcp.json': sidecar({ list: 'read', sync: 'read', plain: undefined }),
    'main/.kivoagent/app-mcp.json': sidecar({ list: 'read', sync: 'exec', added: 'read' }),
  });
  const kinds = ['list', 'sync', 'plain', 'added', 'unknown'].map(readToolKinds('app.notes'));
  expect(kinds).toEqual(['read', 'exec', 'write', 'read', 'write']);
});

test('bad requests are answered with errors', async () => {
  const request = { ...makeEnvelope(), app_id: 'missing', tool_name: 'add' };
  const failsWith = (code: string) => ({ error: { code } });
  const cases = [
    ['mcp:tool:call', undefined, { id: 'unknown', ...failsWith('E_PARAM') }],
    ['mcp:tool:call', { ...request, v: 2 }, { id: request.id, ...failsWith('E_PARAM') }],
    ['mcp:tool:call', { ...request, args: 'text' }, failsWith('E_PARAM')],
    ['mcp:tool:call', request, failsWith('E_APP_NOT_FOUND')],
    ['mcp:server:ensure_ready', request, { state: 'failed', ...failsWith('E_APP_NOT_FOUND') }],
    ['kivoagent:mcp:probe-sandbox', {}, { error: 'INVALID_INPUT: appId required' }],
    [
      'kivoagent:mcp:inline-confirm-reply',
      { requestId: 'forged', outcome: 'approved' },
      { error: 'NO_PENDING_REQUEST' },
    ],
  ] as const;
  for (const [channel, payload, reply] of cases) {
    expect(await callAsShell(channel, payload as never), channel).toMatchObject(reply);
  }
});

test('a page that a tool operates cannot raise a consent prompt', async () => {
  onTestFinished(markUnattended('app.operated'));
  const call = { toolUseId: '1', appId: 'app.notes', toolName: 'add', kind: 'write' } as const;
  const ask = (appId: string) =>
    getDesktopInlineConfirmHandle().request({ ...call, caller: { kind: 'app', appId } });
  expect([await ask('app.operated'), await ask('app.used')]).toEqual([
    { outcome: 'rejected', reason: POP_UP_REFUSAL },
    { outcome: 'rejected', reason: 'no_renderer_available' },
  ]);
});

test('a stream ends once, and only its own frame can abort it', async () => {
  const sent: unknown[] = [];
  const frame = (frameId: string): Caller => ({
    kind: 'shell',
    frameId,
    send: (channel, payload) => sent.push([frameId, channel, payload]) > 0,
    isAlive: () => true,
    onGone: () => () => {},
  });
  const answer = Promise.withResolvers<{ ok: true; result: number }>();
  const open = (frameId: string) => startStream(frame(frameId), 'id', () => answer.promise);
  expect([open('one'), open('two'), open('two')]).toMatchObject([
    { streaming: true },
    { streaming: true },
    { error: { message: 'duplicate stream id: id' } },
  ]);
  abortStream(frame('one'), 'id');
  answer.resolve({ ok: true, result: 7 });
  await answer.promise;
  expect(sent).toMatchObject([
    ['one', 'mcp:tool:stream:end:id', { done: true, error: { code: 'E_ABORTED' } }],
    ['two', 'mcp:tool:stream:id', { seq: 0, data: 7 }],
    ['two', 'mcp:tool:stream:end:id', { done: true }],
  ]);
});

test('a tool whose app may not run programs yet does not wait for an absent user without end', async () => {
  const userData = await useTemporaryUserData();
  const appId = 'app.local.served';
  writeFiles(join(userData, 'apps', appId), { 'branch/server.js': '' });
  upsertShadowEntry({ app_id: appId } as ShadowRegistryEntry);
  onTestFinished(() => void removeShadowEntry(appId));
  const { promise: never } = Promise.withResolvers();
  const message = vi.fn(() => never);
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const answer = invokeAppTool(appId, { invokeId: '1', toolName: 'add', timestamp: 0 });
  await vi.waitFor(() => expect(message).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await answer).toMatchObject({ error: { message: expect.stringContaining('desktop') } });
});
