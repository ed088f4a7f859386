// The CLI bridge of a real desktop, through the client that `kivoapp` uses.
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { callBridge, followLogs } from '../../contracts/cli-bridge/client.ts';
import { readDiscovery } from '../../contracts/cli-bridge/discovery.ts';
import type { LogStreamEvent } from '../../contracts/cli-bridge/messages.ts';
import {
  type BridgeRouteName,
  bridgePath,
  bridgeRoutes,
} from '../../contracts/cli-bridge/routes.ts';
import type { InteractResponse } from '../../contracts/cli-bridge/runtime.ts';
import { type OpenDesktop, openDesktop, waitFor } from '../desktop-driver.ts';
import { sampleAppId as appId, readFiles, sampleFiles, sha256, zipOf } from '../sample-package.ts';

let desktop: OpenDesktop;
let discoveryPath: string;

beforeAll(async () => {
  desktop = await openDesktop({ env: { KIVOSTRELL_NATIVE_RUNTIME_SCREENSHOT: '1' } });
  discoveryPath = join(desktop.userData, 'cli-bridge.json');
  await waitFor(desktop.program, () => existsSync(discoveryPath), 'the discovery file');
});
afterAll(() => desktop?.close());

const call: typeof callBridge = (route, options) =>
  callBridge(route, { appId, discoveryPath, ...options });

const pageOf = (heading: string, script = '') => `<!doctype html><title>Sample</title>
<body style="color: #000; background: #fff"><h1>${heading}</h1>
<form><input type="checkbox"><input id="name" value="old"><button>Greet</button></form>
<p id="greeting"></p>
<div style="position: relative"><button id="covered">Covered</button>
<div id="cover" style="position: absolute; inset: 0"></div></div>
<button id="fail" style="margin-top: 2000px">Fail</button>
<script>
  const $ = (selector) => document.querySelector(selector);
  $('form').onsubmit = (event) => {
    event.preventDefault();
    $('#greeting').textContent += 'Hello ' + $('#name').value + (event.isTrusted ? '!' : '?');
  };
  $('#fail').onclick = () => { throw new Error('\\x1b[2Jboom'); };
  ${script}
</script>`;

function pack(html: string, manifest: Record<string, unknown> = {}, files = {}) {
  const bytes = zipOf(sampleFiles(manifest, { 'index.html': html, ...files }));
  const artifactPath = join(desktop.home, `${sha256(bytes)}.kivo`);
  writeFileSync(artifactPath, bytes);
  return { artifactPath, checksum: `sha256:${sha256(bytes)}` };
}

const copyOf = (copy: string) =>
  readFileSync(join(desktop.userData, 'apps', appId, copy, 'index.html'), 'utf8');

async function readHeading(id = appId) {
  const script = "document.querySelector('h1').textContent";
  const result = await call('probe', { appId: id, input: { script } });
  return result.ok ? result.json.value : result.error;
}

function statusOf(method: string, path: string, headers: object, body?: string) {
  const { port } = readDiscovery(discoveryPath);
  return new Promise((resolve, reject) => {
    request({ host: '127.0.0.1', port, method, path, headers: { ...headers }, agent: false })
      .on('response', (response) => resolve(response.destroy().statusCode))
      .on('error', reject)
      .end(body);
  });
}

test('every route refuses a missing or wrong token, a foreign Host and a foreign Origin', async () => {
  const { port, token } = readDiscovery(discoveryPath);
  const authorization = `Bearer ${token}`;
  for (const [name, { methods }] of Object.entries(bridgeRoutes)) {
    const withoutToken = name === 'health' ? 200 : 401;
    const cases: [object, number][] = [
      [{}, withoutToken],
      [{ authorization: `Bearer ${'0'.repeat(token.length)}` }, withoutToken],
      [{ authorization, host: `rebound.example:${port}` }, 403],
      [{ authorization, origin: 'https://page.example' }, 403],
      [{ authorization, origin: 'null' }, 403],
    ];
    const path = bridgePath(name as BridgeRouteName, appId);
    for (const method of methods) {
      for (const [headers, status] of cases) {
        expect(await statusOf(method, path, headers), `${method} ${path}`).toBe(status);
      }
    }
  }
  expect(await statusOf('POST', bridgePath('install'), { authorization }, '{"a":')).toBe(400);
  expect(await statusOf('GET', bridgePath('logs', '...'), { authorization })).toBe(400);
  expect(await statusOf('GET', '/api/v1/apps/%E0/logs', { authorization })).toBe(400);
  if (process.platform !== 'win32') expect(statSync(discoveryPath).mode & 0o777).toBe(0o600);
});

test('a package runs in the sandbox and leaves only the journal of its teardown', async () => {
  const kivoPackage = pack(pageOf('Trial', 'missingFunction();'));
  const mounted = await call('mountSandbox', { input: { kivoPackage, timeoutMs: 15_000 } });
  if (!mounted.ok) throw new Error(mounted.error);
  const { probeAppId, render } = mounted.json;
  expect(render.errors).toMatchObject([{ message: expect.stringContaining('missingFunction') }]);
  expect(await readHeading(probeAppId)).toBe('Trial');

  expect((await call('teardownSandbox', { appId: probeAppId })).ok).toBe(true);
  expect(await readHeading(probeAppId)).toMatch(/^E_RUNTIME_UNAVAILABLE/);
  const invalid = pack('', { id: '' });
  expect((await call('mountSandbox', { input: { kivoPackage: invalid } })).error).toMatch(
    /^E_VALIDATION.*id/,
  );
  const staging = join(desktop.userData, 'staging-apps');
  const journal = join(probeAppId, 'session', 'finalize.json');
  await expect.poll(() => Object.keys(readFiles(staging))).toEqual([journal]);
  expect(existsSync(join(desktop.userData, 'apps', probeAppId))).toBe(false);
  expect((await call('teardownSandbox')).status).toBe(400);
});

test('a page in the sandbox reaches no outside address, and is not blamed for it', async () => {
  const reached = new Set<string | undefined>();
  const site = createServer(({ url }, response) => {
    reached.add(url);
    response.end();
  });
  site.on('connection', () => reached.add('connection'));
  const stun = createSocket('udp4').on('message', () => reached.add('datagram'));
  await once(stun.bind(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void stun.close());
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close().closeAllConnections());
  const host = `127.0.0.1:${(site.address() as AddressInfo).port}`;
  const worker = `fetch('http://${host}/worker').catch(() => {}).then(() => postMessage(''))`;
  const script = `
    const settled = (target) => new Promise((resolve) => {
      for (const type of ['load', 'error', 'message']) target.addEventListener(type, resolve);
    });
    document.head.insertAdjacentHTML('beforeend', '<link rel="preconnect" href="http://${host}">');
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${stun.address().port}' }] });
    peer.createDataChannel('data');
    peer.setLocalDescription();
    window.attempts = Promise.allSettled([
      fetch('http://${host}/fetch', { mode: 'no-cors' }),
      settled(Object.assign(new Image(), { src: 'http://${host}/image' })),
      settled(new Audio('http://${host}/audio')),
      settled(new WebSocket('ws://${host}/socket')),
      settled(new Worker('code/worker.js')),
    ]);
    fetch('http://${host}/fetch');`;
  const manifest = { id: 'caller', capabilities: ['ui', 'network', 'local_network'] };
  const kivoPackage = pack(pageOf('Trial', script), manifest, { 'code/worker.js': worker });
  const awaitAttempts = async (id: string) => {
    const input = { script: 'attempts.then((all) => all.length)' };
    expect((await call('probe', { appId: id, input })).json).toMatchObject({ value: 5 });
  };

  const mounted = await call('mountSandbox', { input: { kivoPackage, timeoutMs: 15_000 } });
  if (!mounted.ok) throw new Error(mounted.error);
  expect(mounted.json.render.errors).toEqual([]);
  await awaitAttempts(mounted.json.probeAppId);
  await call('teardownSandbox', { appId: mounted.json.probeAppId });
  expect([...reached]).toEqual([]);

  // Once it is installed, the same page gets through.
  await call('install', { input: { kivoPackage, focus: false } });
  await awaitAttempts('caller');
  await expect
    .poll(() => [...reached].sort().join(' '))
    .toBe('/audio /fetch /image /socket /worker connection datagram');
});

test('an app is created on its branch, promoted, and updated under revision and lease', async () => {
  const runId = 'create-run-1';
  const create = { kivoPackage: pack(pageOf('One')), runId, focus: false };
  expect(await call('install', { input: create })).toMatchObject({
    status: 201,
    json: { appId, rev: 1, installMode: 'branch' },
  });
  expect(await readHeading()).toBe('One');
  expect((await call('install', { input: create })).json).toMatchObject({
    code: 'E_CONFLICT_INSTALLED_APP',
  });
  expect((await call('appInfo', { appId: 'sample' })).json).toMatchObject({
    appId,
    installed: true,
    hasMain: false,
  });
  expect((await call('promote', { input: { runId } })).ok).toBe(true);
  expect(copyOf('main')).toContain('One');

  const kivoPackage = pack(pageOf('Two'), { version: '0.9.0' });
  const input = { kivoPackage: { ...kivoPackage, installMode: 'branch' as const }, focus: false };
  expect(await call('update', { input, ifMatch: 0 })).toMatchObject({
    status: 409,
    json: { code: 'E_REV_MISMATCH', rev: 1 },
  });
  const acquired = await call('acquireLease');
  if (!acquired.ok) throw new Error(acquired.error);
  const { leaseId } = acquired.json.lease;
  const others = [
    await call('update', { input, leaseId: 'guess' }),
    await call('runtimeSnapshot', { input: { realInputProbe: true } }),
    await call('acquireLease'),
    await call('releaseLease', { input: { leaseId: 'guess' } }),
    await call('listLeases'),
  ];
  expect(others.map(({ status }) => status)).toEqual([423, 423, 423, 409, 200]);
  expect(JSON.stringify(others)).not.toContain(leaseId);
  expect(copyOf('branch')).toContain('One');

  const updated = await call('update', { input, ifMatch: 1, leaseId });
  expect(updated.json).toEqual({
    ok: true,
    appId,
    rev: 2,
    installMode: 'branch',
    branchReforked: false,
  });
  expect(await readHeading()).toBe('Two');
  expect(copyOf('main')).toContain('One');
  expect((await call('releaseLease', { input: { leaseId } })).ok).toBe(true);

  const release = pack(pageOf('Three'), { version: '2.0.0' });
  const damaged = { ...release, checksum: kivoPackage.checksum };
  expect((await call('update', { input: { kivoPackage: damaged } })).error).toMatch(/^E_CHECKSUM/);
  const toMain = { input: { kivoPackage: release, focus: false }, ifMatch: 2 };
  // The change that waits is not in the package.
  expect((await call('update', toMain)).json).toMatchObject({
    rev: 3,
    activeMode: 'main',
    branchReforked: false,
  });
  expect([await readHeading(), copyOf('branch')]).toEqual(['Three', pageOf('Two')]);
});

test('a snapshot describes a hidden app, and its input probe restores the field', async () => {
  const { json } = await call('runtimeSnapshot', {
    input: { realInputProbe: true, hitTestSelector: '#covered' },
  });
  expect(json).toMatchObject({
    webContents: { available: true, title: 'Sample', activeViewId: null },
    visual: {
      visibleText: expect.stringContaining('Three'),
      controls: { length: 5, 1: { selector: '#name', valueLength: 3 } },
      elementFromPoint: { hitTest: { topSelector: '#cover', isTopElement: false } },
      activeElement: { tag: 'body', contrast: 21 },
    },
    realInput: { selector: '#name', after: { value: 'qs-probe' }, changed: true, restored: true },
    // The second source steps in when a busy machine takes too long with the first.
    screenshot: { ok: true, source: expect.stringMatching(/^(native|debugger)$/) },
    install: { rev: 3 },
  });
  const invalid = { hitTestSelector: 'a[', includeScreenshot: false };
  expect((await call('runtimeSnapshot', { input: invalid })).json).toMatchObject({
    visual: { ok: true, elementFromPoint: { type: 'checkbox' } },
  });
  expect((await call('runtimeSnapshot', { appId: 'nobody' })).json).toMatchObject({
    webContents: { available: false },
    screenshot: null,
  });
});

test('an interaction uses real input, goes on after a failed step, and restores values', async () => {
  const fields = '<input type=date id=due><div id=note contenteditable>A <b>bold</b> plan</div>';
  const addFields = `document.forms[0].insertAdjacentHTML('beforeend', '${fields}')`;
  await call('probe', { input: { script: addFields } });
  const result = await call('interact', {
    input: {
      restoreValue: true,
      includeSnapshot: false,
      steps: [
        { type: 'readValue', selector: '#name' },
        { type: 'input', selector: '#name', text: 'Ada' },
        { type: 'key', key: 'Backspace' },
        { type: 'key', key: 'Enter' },
        { type: 'clickText', textMatches: '^greet' },
        { type: 'waitFor', selector: '#greeting', textMatches: '^(hello ad!){2}$' },
        { type: 'click', selector: '#covered' },
        { type: 'clickText', textIncludes: 'Nothing', optional: true },
        { type: 'readText', selector: '#nothing' },
        { type: 'waitFor', textExcludes: 'Three', maxMs: 0 },
        { type: 'hover' } as never,
        { type: 'input', selector: '#due', text: '2026-03-04' },
        { type: 'input', selector: '#due', text: 'May 1' },
        { type: 'input', selector: '#note', text: 'typed' },
        { type: 'scroll', deltaY: 300 },
      ],
    },
  });
  const obstructed = 'click target is obstructed: selector=#covered top=#cover';
  expect(result).toMatchObject({ ok: false, status: 200, error: obstructed });
  expect((result.json as InteractResponse).results).toMatchObject([
    { value: 'old' },
    { after: { value: 'Ada' } },
    { ok: true },
    { ok: true },
    { ok: true, selector: 'button' },
    { matched: true },
    { ok: false, error: obstructed },
    { ok: true, skipped: true },
    { ok: false, error: 'Element not found' },
    { ok: false, error: 'waitFor timed out' },
    { ok: false, error: 'unknown step type' },
    { before: { value: '' }, after: { value: '2026-03-04' } },
    { ok: false, error: expect.stringContaining('cannot hold "May 1"') },
    { before: { value: 'A bold plan' }, after: { value: 'typed' } },
    { ok: true },
  ]);
  const script = "[$('#name').value, $('#note').innerHTML, scrollY]";
  await expect
    .poll(async () => (await call('probe', { input: { script } })).json?.value)
    .toEqual(['old', 'A <b>bold</b> plan', 300]);
});

test('an interaction ends when its client disconnects', async () => {
  const readName = async () => {
    const script = "document.querySelector('#name').value";
    return (await call('probe', { input: { script } })).json?.value;
  };
  const type = (text: string) => ({ type: 'input', selector: '#name', text }) as const;
  const gate = { type: 'waitFor', selector: '#go', intervalMs: 100 } as const;
  const client = new AbortController();
  const steps = [type('first'), gate, type('too late')];
  const abandoned = call('interact', { input: { steps }, signal: client.signal });
  await expect.poll(readName).toBe('first');
  client.abort();
  expect((await abandoned).status).toBe(0);
  await call('probe', { input: { script: "document.body.id = 'go'" } });
  // Five of its polls: an interaction that still ran would have gone on typing by now.
  await call('interact', { input: { steps: [{ type: 'wait', ms: 500 }] } });
  expect(await readName()).toBe('first');
});

test('an app opens in the window, and its errors reach the stream and the logs scrubbed', async () => {
  const kivoPackage = pack(pageOf('Shown'), { id: 'app.local.shown', name: 'Shown' });
  const shown = { appId: 'app.local.shown', discoveryPath };
  const events: LogStreamEvent[] = [];
  const others: LogStreamEvent[] = [];
  const streams = [
    followLogs(shown, (event) => events.push(event)),
    followLogs({ appId, discoveryPath }, (event) => others.push(event)),
  ];
  expect((await call('install', { input: { kivoPackage } })).ok).toBe(true);
  await expect
    .poll(async () => (await call('appInfo', shown)).json)
    .toMatchObject({ hasMain: true });
  await desktop.shell.getByText('Shown', { exact: true }).first().waitFor();
  await expect
    .poll(() => desktop.call('appViewGetSurfaceState', shown.appId))
    .toMatchObject({ location: { kind: 'app-window-tab' } });

  const errorsOf = (list: LogStreamEvent[]) =>
    list.filter(({ event }) => event === 'runtime-error');
  const steps = [{ type: 'click', selector: '#fail' } as const];
  await expect
    .poll(async () => {
      await call('interact', { ...shown, input: { steps, includeSnapshot: false } });
      return errorsOf(events)[0]?.data.sample;
    })
    .toMatchObject({ kind: 'js_error', message: 'Uncaught Error: boom' });
  expect(errorsOf(others)).toEqual([]);
  const logs = await call('logs', { ...shown, input: { type: 'all', tail: 500 } });
  expect(logs.json?.entries).toContainEqual(expect.objectContaining({ source: 'runtime-errors' }));
  expect(JSON.stringify(logs)).not.toContain('\\u001b');
  expect((await call('logs', { ...shown, input: { tail: 0 } })).json?.entries).toEqual([]);

  await desktop.close({ keepsHome: true });
  expect(await Promise.all(streams)).toEqual([{ ok: true }, { ok: true }]);
  expect(events.at(-1)).toEqual({ event: 'close', data: { reason: 'shutdown' } });
  expect(await call('health')).toMatchObject({
    status: 0,
    error: expect.stringMatching(/discovery unavailable/),
  });
});
