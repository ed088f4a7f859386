// Apps in the real desktop run programs, and none of these outlives its app.
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, lstatSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import { resolveDownloadTarget } from '../../main/code-runtime/download-targets.ts';
import { allowRights, openApp, writeApp } from '../app-views.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type DownloadSite, startDownloadSite, tarballOf } from '../download-site.ts';
import { answerMessageBox } from '../message-box.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { sha256 } from '../sample-package.ts';
import { openScriptedChat, say } from '../scripted-chat.ts';

// biome-ignore lint/suspicious/noExplicitAny: apps use the page global untyped
type Untyped = any;
declare const kivostrell: Untyped;

const indexHtml = `<pre id="out"></pre><script>
  window.seen = [];
  addEventListener('kivostrell:event', ({ detail }) => seen.push(detail));
  window.watch = (threadId) => kivostrell.processStream.onEvent(threadId, (event) =>
    out.append(event.chunk ?? '[' + event.type + ' ' + (event.exitCode ?? event.code ?? '') + ']'));
</script>`;
/** Obeys SIGTERM itself, and writes down the id of a child that doesn't. */
const stubborn = (pidFile: string) => ({
  command: 'sh',
  args: ['-c', `sh -c 'trap "" TERM; echo $$ > ${pidFile}; echo up; exec sleep 300' & wait`],
});

let site: DownloadSite;
let model: ModelServer;
let desktop: OpenDesktop;

beforeAll(async () => {
  site = await startDownloadSite();
  site.releaseNode('22.1.0');
  await site.publishNode('22.1.0');
  const calculate = { tools: [{ name: 'execute_code', input: { language: 'python', code: '1' } }] };
  model = await startModelServer({
    turns: [calculate, { text: 'No Python.' }, calculate, { text: 'Calculated.' }],
  });
  const env = { ...site.env, OWN_SETTING: 'kept', PATH: pathWithoutPython() };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  desktop = await openScriptedChat(model);
});
afterAll(async () => {
  await desktop?.close();
  await model?.close();
  site?.close();
});

function pathWithoutPython(): string {
  const bin = join(site.folder, 'bin');
  for (const folder of (process.env.PATH ?? '').split(delimiter).filter((one) => existsSync(one))) {
    for (const name of readdirSync(folder).filter((one) => !one.startsWith('python'))) {
      const link = join(bin, name);
      if (!lstatSync(link, { throwIfNoEntry: false })) symlinkSync(join(folder, name), link);
    }
  }
  return bin;
}

async function open(appId: string, ready_condition: object = { stdout_regex: '^up' }) {
  await allowRights(desktop, appId, 'host.process.spawn');
  return openNew(appId, ready_condition);
}

function openNew(appId: string, ready_condition?: object) {
  const binaries = [
    { name: 'sh', source: 'system' },
    { name: 'node', source: 'managed_runtime', runtime: 'node' },
    { name: 'tool', source: 'sidecar', path: 'tool.sh' },
    { name: 'broken', source: 'sidecar', path: 'broken.sh' },
  ];
  writeApp(
    desktop,
    appId,
    {
      'index.html': indexHtml,
      'tool.sh': '#!/bin/sh\necho "own $1"',
      'broken.sh': '#!/missing/interpreter',
    },
    {
      capabilities: ['host.process.spawn', 'host.process.stream', 'host.process.daemon'],
      runtimes: [{ kind: 'node', version: '>=22' }],
      binaries,
      process_lifecycle: { ready_condition },
    },
  );
  return openApp(desktop, appId);
}

const invoke = (page: Page, action: string, payload: object): Promise<Untyped> =>
  page.evaluate(
    ([name, given]) => kivostrell.invoke(`host.process.${name}`, given),
    [action, payload],
  );
const eventsOf = (page: Page, name: string) =>
  page.evaluate(`seen.filter(({ event }) => event === 'host.process.${name}').map((e) => e.data)`);

/** A killed orphan stays a zombie until the system reaps it. */
function isRunning(pid: number): boolean {
  const state = spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`])
    .stdout.toString()
    .trim();
  return state !== '' && !state.startsWith('Z');
}

test('the card in the chat installs Python for the agent, but not from a changed download', async () => {
  const url = resolveDownloadTarget('python', process.platform, process.arch)?.tarballUrl ?? '';
  const path = ['python', ...url.split('/').slice(-2)].join('/');
  // Its "pip" fails for one package.
  const python =
    '#!/bin/sh\necho "portable python, key=$KIVOSTRELL_MODEL_API_KEY."\n[ "$6" != pypdf ]';
  const archive = tarballOf({ 'python/bin/python3': python });
  site.put({ [path]: 'changed', [`${path}.sha256`]: `${sha256(archive).toUpperCase()}  name\n` });
  const { shell } = desktop;
  await say(shell, 'Calculate something');
  const card = shell.locator('.notice-card');
  await card.getByRole('button').first().click();
  await card.getByText('sha256 mismatch').waitFor();

  site.put({ [path]: archive });
  await card.getByRole('button').first().click();
  await expect.poll(() => card.innerText()).toMatch(/installed.*office/is);
  await shell.getByText('No Python.').waitFor();
  await say(shell, 'Try again');
  await shell.getByText('Calculated.').waitFor();
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('portable python, key=.');
});

test('a page runs declared programs, watches their output and writes to them', async () => {
  const page = await open('app.local.runner');
  const script = 'JSON.stringify([process.cwd(), process.env])';
  const { stdout } = await invoke(page, 'spawn', { command: 'node', args: ['-p', script] });
  const [cwd, env] = JSON.parse(stdout);
  expect(cwd).toMatch(/app-data.app_local_runner.files$/);
  expect(env).toMatchObject({ FAKE_NODE: '22.1.0', OWN_SETTING: 'kept' });
  expect(env.PATH).toMatch(/^[^:]*node-22.1.0.bin:/);
  expect(stdout).not.toContain('test-key');

  const shell = (line: string, more = {}) => ({ command: 'sh', args: ['-c', line], ...more });
  const minimal = { envProfile: 'minimal', env: { A: 'a' } };
  const cases: [object, object][] = [
    [shell('echo $A$OWN_SETTING >&2; exit 3', minimal), { ok: false, exitCode: 3, stderr: 'a\n' }],
    [shell('sleep 300', { timeout: 50 }), { ok: false, timedOut: true }],
    [shell('head -c 11000000 /dev/zero | tr "\\0" x >&2'), { ok: true, truncated: true }],
    [{ command: 'rm' }, { __error: 'PERMISSION_DENIED' }],
    // The files were written without the executable bit.
    [
      { command: 'tool', args: ['tool'] },
      { ok: true, stdout: 'own tool\n' },
    ],
    [{ command: 'broken' }, { __error: 'PROCESS_ERROR' }],
  ];
  for (const [request, reply] of cases) {
    expect(await invoke(page, 'spawn', request)).toMatchObject(reply);
  }

  const stdin = { data: '字'.repeat(70_000) };
  const { threadId } = await invoke(page, 'stream.spawn', shell('cat', { stdin }));
  await page.evaluate(`void watch('${threadId}')`);
  const shown = () => page.locator('#out').textContent();
  await expect.poll(async () => (await shown()) === stdin.data).toBe(true);

  const other = await open('app.local.other');
  expect([
    await invoke(other, 'stream.send', { threadId, data: 'foreign' }),
    await invoke(other, 'stream.abort', { threadId }),
    await invoke(other, 'stream.replay', { threadId }),
  ]).toMatchObject([{ __error: 'NOT_FOUND' }, { __error: 'NOT_FOUND' }, { events: [] }]);

  await invoke(page, 'stream.send', { threadId, data: 'end', closeAfterWrite: true });
  await expect.poll(async () => (await shown())?.slice(69_999)).toBe('字end[exit 0]');

  const flood = await invoke(page, 'stream.spawn', shell('yes'));
  const replay = async () => (await invoke(page, 'stream.replay', flood)).events;
  await expect.poll(async () => (await replay())[0]?.seq).toBeGreaterThan(1);
  expect(await invoke(page, 'stream.abort', flood)).toMatchObject({ ok: true, remainingPids: [] });
  await expect.poll(replay).toContainEqual(expect.objectContaining({ exitCode: 128, end: true }));
});

test('the user is asked once before an app runs programs', async () => {
  const echo = { command: 'sh', args: ['-c', 'echo up'] };
  const cases = { "Don't Allow": { __error: 'PERMISSION_DENIED' }, Allow: { ok: true } };
  for (const [answer, outcome] of Object.entries(cases)) {
    const page = await openNew(`app.local.new-${answer.length}`);
    const [first] = await Promise.all([
      invoke(page, 'spawn', echo),
      answerMessageBox(desktop, answer),
    ]);
    expect(first).toMatchObject(outcome);
    for (const action of ['spawn', 'stream.spawn', 'daemon.spawn']) {
      expect(await invoke(page, action, echo), action).toMatchObject(outcome);
    }
  }
});

test('a daemon reports when its port is open, and obeys only its own app', async () => {
  const probe = createServer();
  await once(probe.listen(0, '127.0.0.1'), 'listening');
  const { port } = probe.address() as AddressInfo;
  probe.close();
  const request = {
    command: 'node',
    args: ['-e', `net.createServer().listen(${port}, '127.0.0.1')`],
  };
  const appId = 'app.local.server';
  const page = await open(appId, { port_check: port });
  const { daemonId, pid } = await invoke(page, 'daemon.spawn', request);
  await expect
    .poll(() => eventsOf(page, 'daemon.ready'))
    .toEqual([{ daemonId, ok: true, outcome: 'port_check' }]);
  expect(await invoke(page, 'daemon.spawn', request)).toMatchObject({ __error: 'ALREADY_RUNNING' });
  const discoveryPath = join(desktop.userData, 'cli-bridge.json');
  const { json } = await callBridge('runtimeSnapshot', { appId, discoveryPath });
  expect(JSON.stringify(json)).toContain(`"pid":${pid}`);

  await invoke(await open('app.local.thief'), 'daemon.kill', { daemonId });
  expect(await invoke(page, 'daemon.kill', { daemonId })).toEqual({ ok: true, killed: true });
  await expect
    .poll(() => eventsOf(page, 'daemon.exit'))
    .toEqual([{ daemonId, code: null, signal: 'SIGTERM' }]);

  expect(await invoke(page, 'daemon.spawn', request)).toMatchObject({ ok: true });
  await desktop.call('appPermissionsSet', appId, 'host.process.daemon', false);
  await expect.poll(() => eventsOf(page, 'daemon.exit')).toHaveLength(2);
});

test.each<[string, (appId: string) => Promise<unknown>]>([
  ['close', (appId) => desktop.call('appViewDestroy', appId)],
  ['merge', (appId) => desktop.shell.evaluate(`desktopAPI.appBranch.mergeBranch('${appId}')`)],
  ['delete', (appId) => desktop.call('appHtmlDelete', appId)],
  ['quit', () => desktop.close()],
])('no process is left after %s, not even one that ignores SIGTERM', async (name, end) => {
  const appId = `app.local.${name}`;
  const page = await open(appId);
  const actions = ['daemon.spawn', 'stream.spawn', 'spawn'];
  const fileOf = (action: string) => join(site.folder, `${name}-${action}`);
  await invoke(page, 'daemon.spawn', stubborn(fileOf('daemon.spawn')));
  await invoke(page, 'stream.spawn', stubborn(fileOf('stream.spawn')));
  invoke(page, 'spawn', stubborn(fileOf('spawn'))).catch(() => {});
  await expect.poll(() => eventsOf(page, 'daemon.ready')).toMatchObject([{ ok: true }]);
  const readPids = () => actions.map((action) => Number(readFileSync(fileOf(action), 'utf8')));
  await expect.poll(() => readPids().filter(isRunning)).toHaveLength(3);

  await end(appId);
  await expect.poll(() => readPids().filter(isRunning)).toEqual([]);
});
