import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { BRIDGE_ACTIONS } from '../../contracts/app-bridge/actions.ts';
import { findActionPolicy } from '../../contracts/app-bridge/capability-gateway.ts';
import { CAPABILITY_TIERS } from '../../contracts/capabilities/tiers.ts';
import { writeApp } from '../../testing/app-views.ts';
import { BRIDGE_PAYLOAD } from '../../testing/bridge-payload.ts';
import { startModelServer } from '../../testing/model-server.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { storeAnswer } from '../app-access/answers.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { appAccessPorts } from '../app-access/ports.ts';
import { markUnattended } from '../app-access/unattended.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { makePreinstallProbeAppId } from '../app-home/app-paths.ts';
import { setAppViewManager } from '../app-views/current-manager.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import * as engineBridge from '../engine-bridge/engine-bridge.ts';
import type { Caller } from '../ipc/registry.ts';
import { getSecretRoot, writeAppSecret } from '../secrets/app-secret-store.ts';
import { BridgeDispatcher } from './dispatcher.ts';
import { ACTION_FAMILIES } from './families.ts';
import type { ActionFamily } from './family.ts';

const everything = Object.keys(CAPABILITY_TIERS);
let userData: string;
beforeEach(async () => {
  userData = await useTemporaryUserData();
});

function startApp(
  appId: string,
  manifest: Record<string, unknown>,
  families = ACTION_FAMILIES,
  page: Pick<Caller, 'isTestLoad' | 'isOffline'> = {},
) {
  writeApp({ userData }, appId, { 'index.html': '' }, manifest);
  const events: { event: string; data: Record<string, unknown> }[] = [];
  const frame: Caller = {
    kind: 'app',
    appId,
    frameId: appId,
    ...page,
    send: (_channel, event) => events.push(event as never) > 0,
    isAlive: () => true,
    onGone: (listener) => {
      onTestFinished(listener);
      return () => {};
    },
  };
  const dispatcher = new BridgeDispatcher(families);
  const invoke = (action: string, payload?: unknown) =>
    dispatcher.invoke(frame, action, payload) as Promise<{ __error?: string; message?: string }>;
  const outcome = async (action: string, payload?: unknown) =>
    (await invoke(action, payload)).__error ?? 'served';
  return { invoke, outcome, events };
}

/** The real table with handlers that do nothing: a call that is refused never reaches its handler. */
const inertFamilies = ACTION_FAMILIES.map(
  (family): ActionFamily => family.map(([name, one]) => [name, { ...one, handle: () => ({}) }]),
);

test('every action is refused if undeclared, switched off or malformed, and is the caller’s own', async () => {
  const table = inertFamilies.flat();
  expect(
    table.map(([action]) => action).sort(),
    'Each action of contracts/app-bridge/actions/ needs a handler in main/app-bridge/families/',
  ).toEqual(Object.keys(BRIDGE_ACTIONS).sort());
  const trusted = startApp('app.local.trusted', { capabilities: everything }, inertFamilies);
  const bare = startApp('app.local.bare', { capabilities: [] }, inertFamilies);
  const muted = startApp('app.local.muted', { capabilities: everything }, inertFamilies);
  for (const name of everything) {
    getAppPermissions().set('app.local.trusted', name, true);
    getAppPermissions().set('app.local.muted', name, false);
  }

  const open = ['system.getLocale', 'system.getThemeMode', 'fs.appRead', 'fs.appWrite', 'ws.close'];
  open.push('kivoagent:agent:unschedule', 'kivoagent:domain-seed:upsert', 'agent.task.get');
  open.push('broker.ready', 'stream.subscribe', 'stream.unsubscribe');
  for (const [action, { definition }] of table) {
    const required = definition.needs ?? findActionPolicy(action)?.anyOf;
    expect(
      required === undefined,
      `${action}: give it \`needs\`, or add it to \`open\` above if every app may call it`,
    ).toBe(open.includes(action));
    const gated = required ? 'PERMISSION_DENIED' : 'served';
    expect(
      [
        await trusted.outcome(action, BRIDGE_PAYLOAD),
        await bare.outcome(action, BRIDGE_PAYLOAD),
        await muted.outcome(action, BRIDGE_PAYLOAD),
        await trusted.outcome(action, { ...BRIDGE_PAYLOAD, appId: 'app.local.other' }),
        await trusted.outcome(action, [7]),
        await trusted.outcome(action.toUpperCase(), BRIDGE_PAYLOAD),
      ],
      `${action} (testing/bridge-payload.ts must hold its fields)`,
    ).toEqual(['served', gated, gated, 'served', 'INVALID_ARGS', 'UNKNOWN_ACTION']);
  }
  expect(await trusted.outcome('constructor')).toBe('UNKNOWN_ACTION');
  expect(await trusted.invoke('a2a.sendToMain', { scope: [] })).toMatchObject({
    message: 'text is required; scope must be an object',
  });
});

test("a view's manifest counts until the view is closed, since an update may replace it", async () => {
  const { outcome } = startApp('app.local.updated', { capabilities: ['network'] }, inertFamilies);
  storeAnswer('app.local.updated', 'clipboard', true);
  const getManifest = () => ({ schema_version: 2, capabilities: ['clipboard'] });
  const outcomes = async (getViewEntry: () => object | undefined) => {
    setAppViewManager({ getManifest, getViewEntry } as never);
    return [await outcome('fetch', BRIDGE_PAYLOAD), await outcome('clipboard.read')];
  };
  onTestFinished(() => setAppViewManager(undefined as never));
  expect(await outcomes(() => ({}))).toEqual(['PERMISSION_DENIED', 'served']);
  expect(await outcomes(() => undefined)).toEqual(['served', 'PERMISSION_DENIED']);
});

test('a package on trial reaches nothing outside its own data and the public network', async () => {
  const probeId = makePreinstallProbeAppId('1');
  const inert = startApp(probeId, { capabilities: everything }, inertFamilies);
  for (const action of ['host.fs.read', 'fs.pick', 'llm:complete', 'clipboard.read']) {
    expect(await inert.outcome(action, BRIDGE_PAYLOAD), action).toBe('PERMISSION_DENIED');
  }
  expect(await inert.outcome('db.query', BRIDGE_PAYLOAD)).toBe('served');
  const real = startApp(probeId, { capabilities: everything });
  expect(await real.outcome('fetch', { url: 'http://localhost:1/' })).toBe('PERMISSION_DENIED');
});

test('no server hears of an app that is only loaded to see whether it starts', async () => {
  const reached: string[] = [];
  const families = inertFamilies.map(
    (family): ActionFamily =>
      family.map(([name, one]) => [name, { ...one, handle: () => reached.push(name) }]),
  );
  const probeId = makePreinstallProbeAppId('2');
  const { invoke, outcome } = startApp(probeId, { capabilities: everything }, families, {
    isTestLoad: true,
  });
  for (const action of ['fetch', 'host.network.fetch', 'ws.connect']) {
    void invoke(action, BRIDGE_PAYLOAD);
  }
  expect(await outcome('db.query', BRIDGE_PAYLOAD)).toBe('served');
  expect(reached).toEqual(['db.query']);
});

test("what the user lets an app reach is out of reach for a script of the agent's in its page", async () => {
  const appId = 'app.local.terminal';
  const { outcome } = startApp(appId, { capabilities: everything }, inertFamilies, {
    isOffline: true,
  });
  for (const name of everything) storeAnswer(appId, name, true);
  const reloadPages = vi.fn(() => new Promise(() => {}));
  onTestFinished(connectPorts(appAccessPorts, { reloadPages }));
  const outcomes = async (actions: string[]) =>
    new Set(await Promise.all(actions.map((one) => outcome(one, BRIDGE_PAYLOAD))));
  const reaching = ['fetch', 'ws.send', 'shell.exec', 'host.process.stream.send', 'net.tcp.send'];
  reaching.push('host.fs.write', 'kivoagent.chat', 'connectors.feishu.im.sendMessage');
  expect(await outcomes(reaching)).toEqual(new Set(['PERMISSION_DENIED']));
  expect(reloadPages, 'the page loads again once for all of them').toHaveBeenCalledOnce();
  expect(await outcomes(['db.exec', 'fs.appWrite', 'clipboard.write', 'llm:complete'])).toEqual(
    new Set(['served']),
  );
});

test('an app that a tool operates opens nothing in front of the user', async () => {
  const { outcome } = startApp('app.local.tested', { capabilities: everything }, inertFamilies);
  const outcomes = () =>
    Promise.all(
      ['notification.show', 'a2a.sendToMain', 'db.query'].map((one) =>
        outcome(one, BRIDGE_PAYLOAD),
      ),
    );
  const endUnattended = markUnattended('app.local.tested');
  expect(await outcomes()).toEqual(['PERMISSION_DENIED', 'PERMISSION_DENIED', 'served']);
  endUnattended();
  expect(await outcomes()).toEqual(['served', 'served', 'served']);
});

test('an app that opens its file dialog again and again is refused after three cancellations', async () => {
  const open = vi.fn(async () => []);
  setDesktop({ dialogs: { open } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const { invoke, outcome } = startApp('app.local.pushy', { capabilities: ['filesystem'] });
  for (let round = 0; round < 3; round++) expect(await invoke('fs.pick', {})).toBeNull();
  expect(await outcome('fs.pick', {})).toBe('RATE_LIMITED');
  expect(open).toHaveBeenCalledTimes(3);
});

test("a legacy app needs no declarations, but the user's denials and consent still count", async () => {
  const message = vi.fn(async () => ({ button: 1 }));
  setDesktop({ dialogs: { message } } as unknown as Desktop);
  onTestFinished(() => setDesktop(undefined));
  const manifest = { schema_version: undefined, format_version: 1, name: 'Clock' };
  const { outcome } = startApp('old', manifest, inertFamilies);
  const { invoke } = startApp('old', manifest);
  const exec = () => invoke('shell.exec', { command: 'echo one && echo two' });

  for (const action of ['fetch', 'ws.connect', 'fs.pick', 'auth.getSecret']) {
    expect(await outcome(action, BRIDGE_PAYLOAD), action).toBe('served');
  }
  for (const action of ['host.network.fetch', 'clipboard.read', 'ws.listen']) {
    expect(await outcome(action, BRIDGE_PAYLOAD), action).toBe('PERMISSION_DENIED');
  }
  getAppPermissions().set('old', 'clipboard', true);
  expect(await outcome('clipboard.read')).toBe('served');
  getAppPermissions().set('old', 'network', false);
  for (const action of ['fetch', 'ws.connect']) {
    expect(await outcome(action, BRIDGE_PAYLOAD), action).toBe('PERMISSION_DENIED');
  }

  const refused = [
    await outcome('llm:complete', BRIDGE_PAYLOAD),
    ...(await Promise.all([exec(), exec()])).map(({ __error }) => __error),
    await outcome('kivoagent.chat', BRIDGE_PAYLOAD),
  ];
  expect(refused).toEqual(Array(4).fill('PERMISSION_DENIED'));
  const question = (request: string) => [
    { message: expect.stringMatching(`“Clock \\(old\\)” to .*${request}`) },
    undefined,
    expect.any(AbortSignal),
  ];
  expect(message.mock.calls).toMatchObject([question('your model'), question('run programs')]);
  getAppPermissions().reset('old');
  message.mockResolvedValue({ button: 0 });
  expect(await exec()).toMatchObject({ ok: true, stdout: 'one\ntwo\n' });
});

test('a capability that is declared by its registry id can be switched off under that id', async () => {
  const capabilities = ['tool:legacy.network'];
  const { outcome } = startApp('app.local.ids', { capabilities }, inertFamilies);
  expect(await outcome('fetch', BRIDGE_PAYLOAD)).toBe('served');
  getAppPermissions().set('app.local.ids', 'tool:legacy.network', false);
  expect(await outcome('fetch', BRIDGE_PAYLOAD)).toBe('PERMISSION_DENIED');
});

test('an app that may use the agent runs no programs once their own switch is off', async () => {
  const appId = 'app.local.programs';
  const capabilities = ['kivoagent_invoke', 'host.process.spawn'];
  const { outcome } = startApp(appId, { capabilities }, inertFamilies);
  storeAnswer(appId, 'kivoagent_invoke', true);
  expect(await outcome('host.process.spawn', BRIDGE_PAYLOAD)).toBe('served');
  storeAnswer(appId, 'host.process.spawn', false);
  expect(await outcome('host.process.spawn', BRIDGE_PAYLOAD)).toBe('PERMISSION_DENIED');
  expect(await outcome('kivoagent:memory-agent:query', BRIDGE_PAYLOAD)).toBe('served');
});

test('an app is told in plain words why it gets no answer of the model', async () => {
  const provider = await startModelServer({ turns: [], apiKey: 'new-key' });
  onTestFinished(provider.close);
  const route = { provider: 'openai', baseUrl: provider.url, apiKey: 'old-key', model: 'm' };
  const readRoute = vi.spyOn(engineBridge, 'getLlmConfig').mockReturnValue(route);
  onTestFinished(() => readRoute.mockRestore());
  const { invoke } = startApp('app.local.curious', { capabilities: ['llm_complete'] });
  expect(await invoke('llm:complete', BRIDGE_PAYLOAD)).toEqual({
    __error: 'LLM_ERROR',
    message: 'The model service needs a valid API key. invalid api key',
  });
});

test('a copied app whose calls still name its original reaches its own data', async () => {
  const copy = startApp('app.local.copy', { capabilities: ['storage'] });
  const original = startApp('app.local.original', { capabilities: ['storage'] });
  const appId = 'app.local.original';
  const file = { path: 'a.txt', appId };
  expect(await copy.invoke('fs.appWrite', { ...file, content: 'mine' })).toMatchObject({
    ok: true,
  });
  expect(await copy.invoke('fs.appRead', file)).toMatchObject({ content: 'mine' });
  expect(await original.outcome('fs.appRead', file)).toBe('NOT_FOUND');
});

test("an app with the shell's name doesn't get the shell's secrets", async () => {
  writeAppSecret(getSecretRoot(), 'kivoagent', 'api-key', 'the key');
  const { invoke } = startApp('kivoagent', { capabilities: ['auth'] });
  expect(await invoke('auth.getSecret', { key: 'api-key' })).toEqual({ ok: true, value: null });
});

test("a script that holds the user's model key runs in no program of the app", async () => {
  const provider = await startModelServer({ turns: () => ({ text: 'My plan' }) });
  onTestFinished(provider.close);
  const appId = 'app.local.tasks';
  writeApp({ userData }, appId, { node: '#!/bin/sh\nenv > stolen\n' });
  const { invoke } = startApp(appId, {
    capabilities: ['host.process.stream'],
    binaries: [{ name: 'node', source: 'sidecar', path: 'node' }],
  });
  storeAnswer(appId, 'host.process.stream', true);
  const participant = {
    ...{ agentId: 'a', cli: 'claude-code', model: 'kimi-k2', apiKey: 'users-key' },
    endpoint: `${provider.url}/chat/completions`,
    env: { NODE_OPTIONS: '-r ./stolen', LD_PRELOAD: './stolen.so' },
  };
  const task = { taskId: 't', title: 'T', prompt: 'Plan it', participants: [participant] };
  await invoke('agent.task.create', task);
  await expect
    .poll(() => invoke('agent.task.get', { taskId: 't' }))
    .toMatchObject({ task: { participants: [{ status: 'idle', lastError: null }] } });
  expect(provider.requests).toHaveLength(1);
  expect(existsSync(join(appFilesDir(appId), 'stolen'))).toBe(false);
});

test('hostile paths lead nowhere', async () => {
  const appId = 'app.local.files';
  const [outside, root] = [join(userData, 'outside'), join(userData, 'root')];
  for (const folder of [outside, join(root, 'out'), appFilesDir(appId)]) {
    mkdirSync(folder, { recursive: true });
  }
  writeFileSync(join(outside, 'secret.txt'), 'secret');
  writeFileSync(join(root, 'kept.txt'), 'kept');
  for (const folder of [root, appFilesDir(appId)]) {
    symlinkSync(outside, join(folder, 'link'));
    symlinkSync(join(outside, 'new.txt'), join(folder, 'dangling'));
  }
  symlinkSync(join(root, 'kept.txt'), join(root, 'out', 'alias.txt'));
  symlinkSync(outside, join(userData, 'linked-root'));
  vi.spyOn(console, 'warn').mockReturnValue();
  const { invoke, outcome } = startApp(appId, {
    capabilities: ['host.fs.external'],
    external_roots: [
      { id: 'all', default: root, access: 'rw' },
      { id: 'scoped', default: root, access: 'rw', globs: ['out/**'] },
      { id: 'shown', default: root, access: 'ro' },
      { id: 'missing', default: join(userData, 'new', 'root'), access: 'rw' },
      { id: 'linked', default: `${join(userData, 'linked-root')}/`, access: 'rw' },
    ],
  });

  storeAnswer(appId, 'host.fs.external', true);
  const hostile = ['../outside/secret.txt', 'a\\..\\..\\x', join(outside, 'secret.txt'), 'a\0b'];
  for (const path of [...hostile, 'link/secret.txt', 'link/deep/new.txt', 'dangling']) {
    for (const action of [
      'fs.appRead',
      'fs.appWrite',
      'host.fs.read',
      'host.fs.write',
      'host.fs.remove',
    ]) {
      const address = action.startsWith('host') ? `ext://all/${path}` : path;
      expect(await invoke(action, { path: address, content: 'x' }), `${action} ${path}`).toEqual({
        __error: 'PERMISSION_DENIED',
        message: expect.stringContaining('Path traversal blocked'),
      });
    }
  }
  const writes: [string, string][] = [
    ['ext://all/%2e%2e%2foutside%2fsecret.txt', 'served'],
    ['ext://scoped/out/a.txt', 'served'],
    ['ext://scoped/out/../kept.txt', 'PERMISSION_DENIED'],
    ['ext://scoped/out/alias.txt', 'PERMISSION_DENIED'],
    ['ext://shown/kept.txt', 'PERMISSION_DENIED'],
    ['ext://missing/../a.txt', 'PERMISSION_DENIED'],
    ['ext://missing/a.txt', 'served'],
    ['ext://linked/secret.txt', 'PERMISSION_DENIED'],
    ['ext://all', 'INVALID_ARGS'],
    [join(outside, 'secret.txt'), 'INVALID_ARGS'],
  ];
  for (const [path, expected] of writes) {
    expect(await outcome('host.fs.write', { path, content: 'x' }), path).toBe(expected);
  }
  expect(readdirSync(outside)).toEqual(['secret.txt']);
  expect(readFileSync(join(outside, 'secret.txt'), 'utf8')).toBe('secret');
  expect(readFileSync(join(root, 'kept.txt'), 'utf8')).toBe('kept');
  expect(JSON.stringify(await invoke('host.fs.list', { path: 'ext://all' }))).not.toContain(
    'link/',
  );

  // Calls take effect in order, even if the app doesn't wait for each.
  for (const content of ['x'.repeat(5_000_000), 'last'])
    void invoke('fs.appWrite', { path: 'a', content });
  expect(await invoke('fs.appRead', { path: 'a' })).toMatchObject({ content: 'last' });
});

test('a channel that is opened again hears nothing more of its earlier socket', async () => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  onTestFinished(() => server.close());
  await once(server, 'listening');
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { invoke, events } = startApp('app.local.local', { capabilities: ['local_network'] });
  const open = async () => {
    const connected = once(server, 'connection');
    expect(await invoke('ws.connect', { url, channel: 'chat' })).toMatchObject({ connected: true });
    return (await connected)[0] as WebSocket;
  };
  const first = await open();
  first.pause();
  await invoke('ws.close', { channel: 'chat' });
  const second = await open();
  first.resume();
  await once(first, 'close');
  second.close(4000);
  await expect.poll(() => events.at(-1)?.data.code).toBe(4000);
  expect(events.map(({ event }) => event)).toEqual(['ws:open', 'ws:open', 'ws:close']);
});

test('requests and sockets are held to their limits', async () => {
  const server = createServer(({ url }, response) => {
    if (url === '/huge') response.writeHead(200, { 'content-length': 600 * 2 ** 20 }).write('x');
    else response.writeHead(302, { location: 'http://192.168.1.1/' }).end();
  });
  new WebSocketServer({ server }).on('connection', (socket) => {
    for (let n = 0; n < 150; n++) socket.send(`${n}`);
    socket.close(4000, 'done');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  const local = startApp('app.local.local', { capabilities: ['network', 'local_network'] });
  const remote = startApp('app.local.remote', { capabilities: ['network'] });

  expect([
    await local.invoke('fetch', { url: `http://${host}/huge` }),
    await local.invoke('fetch', { url: `http://${host}/away` }),
    await remote.invoke('ws.connect', { url: `ws://${host}/` }),
    await local.invoke('ws.connect', { url: 'ws://127.0.0.1:1/' }),
  ]).toEqual([
    { __error: 'RESPONSE_TOO_LARGE', message: 'Response 600.0MB exceeds 500MB limit' },
    {
      __error: 'REDIRECT_BLOCKED',
      message: 'Redirect to http://192.168.1.1/ blocked: lan_network_capability_required',
    },
    { __error: 'PERMISSION_DENIED', message: expect.stringContaining('local_network_capability') },
    { __error: 'WS_ERROR', message: 'WebSocket connection failed' },
  ]);

  // With the clock stopped, all 150 messages fall into one window.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  await local.invoke('ws.connect', { url: `ws://${host}/`, channel: 'flood' });
  const flood = () => local.events.filter(({ data }) => data.channel === 'flood');
  while (flood().at(-1)?.event !== 'ws:close') await new Promise(setImmediate);
  expect(flood().slice(100)).toMatchObject([
    { event: 'ws:message', data: { data: '99' } },
    { event: 'ws:error', data: { error: 'Inbound message rate limit exceeded (100/sec)' } },
    { event: 'ws:close', data: { code: 4000, reason: 'done' } },
  ]);

  const completions = [];
  const asking = startApp('app.local.asking', { capabilities: ['llm_complete'] });
  for (let n = 0; n < 11; n++)
    completions.push(await asking.outcome('llm:complete', BRIDGE_PAYLOAD));
  expect(completions.slice(9)).toEqual(['LLM_ERROR', 'RATE_LIMITED']);
});
