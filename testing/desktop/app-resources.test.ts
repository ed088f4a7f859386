import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppSurfaceState } from '../../contracts/ipc/app-view.ts';
import { openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { installApp, isRunning, unrulyServer } from '../tool-servers.ts';
import { typeInto } from '../typing.ts';

const home = mkdtempSync(join(tmpdir(), 'kivostrell-desktop-'));
const shortageFile = join(home, 'memory-is-short');
// Really exhausting the machine's memory would take down the other tests.
const fakeFreeMemory = `import os from 'node:os';
  import { existsSync } from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  os.freemem = () => os.totalmem() * (existsSync(${JSON.stringify(shortageFile)}) ? 0.05 : 0.5);
  syncBuiltinESMExports();`;
const counter = '<body style="background: teal"><button onclick="this.textContent++">0</button>';
/** Never answers. */
const silentServer = createServer(() => {});
let desktop: OpenDesktop;

beforeAll(async () => {
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(fakeFreeMemory)}`;
  const browser = join(home, 'browser');
  const withMicrophone = `exec "${findBrowser()}" --use-fake-device-for-media-stream "$@"`;
  writeFileSync(browser, `#!/bin/sh\n${withMicrophone}`, { mode: 0o755 });
  const env = { NODE_OPTIONS, WCV_SPIKE: '1', KIVOSTRELL_BROWSER: browser };
  await once(silentServer.listen(0, '127.0.0.1'), 'listening');
  desktop = await openDesktop({ home, env, flags: { SILENT_COMPILE_LOOP: true } });
});
afterAll(async () => {
  silentServer.close().closeAllConnections();
  await desktop.close();
});

const kindOf = async (appId: string) =>
  ((await desktop.call('appViewGetSurfaceState', appId)) as AppSurfaceState).location.kind;

test('hidden apps stay, however many there are', async () => {
  const appIds = Array.from({ length: 12 }, (_, index) => `app.local.n${index}`);
  const hasThumbnail = () => existsSync(join(desktop.userData, 'wcv-thumb', 'app.local.n0.jpg'));
  for (const appId of appIds) {
    writeApp(desktop, appId, { 'index.html': counter });
    await openApp(desktop, appId);
    if (appId !== 'app.local.n0') continue;
    await desktop.call('appViewWaitForPaint', appId, 10_000);
    await expect.poll(hasThumbnail).toBe(true);
  }
  const passMs = 5_000;
  await sleep(2 * passMs);
  expect(await Promise.all(appIds.map(kindOf))).toEqual([
    ...Array(11).fill('suspended'),
    'main-slot',
  ]);
  for (const appId of appIds) await desktop.call('appViewDestroy', appId);
});

/** Opens an app that goes on with this after a click. */
async function openWorkingApp(appId: string, work: string, capabilities: string[]) {
  const button = `<button onclick="${work}">Start</button>`;
  writeApp(desktop, appId, { 'index.html': button }, { capabilities });
  await (await openApp(desktop, appId)).getByRole('button').click();
}

test('when memory runs short a hidden app gives its share back, but no typed text, and those at work run on', async () => {
  const [hog, shown] = ['app.local.hog', 'app.local.shown'];
  const { port } = silentServer.address() as AddressInfo;
  const record = 'navigator.mediaDevices.getUserMedia({ audio: true })';
  const play =
    'o = new OscillatorNode(c = new AudioContext()); o.connect(c.destination); o.start()';
  const ask = `kivostrell.invoke('fetch', { url: 'http://127.0.0.1:${port}' })`;
  await openWorkingApp('app.local.recorder', record, ['microphone']);
  await openWorkingApp('app.local.player', play, []);
  await openWorkingApp('app.local.asking', ask, ['network', 'local_network']);
  await openWorkingApp('app.local.alarm', 'setTimeout(alert, 1e7)', []);
  const info = { name: 'info', kind: 'read', mcp_instruction: 'Tells about the server.' };
  const page = '<textarea></textarea><script>var kept = new Uint8Array(3e8).fill(1)</script>';
  await installApp(desktop, {
    manifest: { id: hog, name: 'Hog', exports: [info] },
    files: { 'index.html': page, 'entry.mjs': unrulyServer },
  });
  writeApp(desktop, shown, { 'index.html': counter });
  const hogPage = await openApp(desktop, hog);
  await typeInto(hogPage.locator('textarea'), 'draft');
  const { pids } = await hogPage
    .evaluate<{ result: { pids: number[] } }>(`kivostrell.callTool('info')`)
    .then(({ result }) => result);
  const button = (await openApp(desktop, shown)).getByRole('button');
  await button.click();

  writeFileSync(shortageFile, '');
  await expect.poll(() => kindOf(hog)).toBe('hibernated');
  await expect.poll(() => hogPage.isClosed()).toBe(true);
  // That was not enough.
  await expect.poll(() => kindOf('app.local.alarm')).toBe('hibernated');
  const ended = desktop.log('wcv-recovery.jsonl').match(/(?<="wcv_hibernated".*"appId":")[^"]+/g);
  expect(ended).toEqual([hog, 'app.local.alarm']);
  expect(JSON.stringify(await desktop.asked())).toContain('app.local.alarm was closed');
  for (const appId of ['app.local.recorder', 'app.local.player', 'app.local.asking']) {
    expect(await kindOf(appId), appId).toBe('suspended');
  }
  await button.click();
  expect(await button.textContent()).toBe('2');
  await expect
    .poll(() => desktop.log('wcv-recovery.jsonl'))
    .toContain('"kind":"memory","value":0.05');

  // The tool server needs no page, and goes when the app is closed.
  expect(pids.filter(isRunning)).toHaveLength(2);
  const reopened = await openApp(desktop, hog);
  expect(await reopened.evaluate('kept.length')).toBe(3e8);
  await expect.poll(() => reopened.locator('textarea').inputValue()).toBe('draft');
  await desktop.call('appViewDestroy', hog);
  await expect.poll(() => pids.filter(isRunning)).toEqual([]);
});

test('the cost of views is recorded on request', () => {
  const folder = join(desktop.userData, 'wcv-spike');
  const lines = readFileSync(join(folder, readdirSync(folder)[0] ?? ''), 'utf8')
    .trim()
    .split('\n');
  const busiest = lines.map((line) => JSON.parse(line)).sort((a, b) => b.wcvCount - a.wcvCount)[0];
  expect(busiest.wcvCount).toBeGreaterThan(1);
  expect(busiest.perWcvMemMB).toContainEqual(expect.objectContaining({ type: 'Tab' }));
});

test('a silent render has the app bridge, and leaves the running app alone', {
  retry: 3,
}, async () => {
  const appId = 'app.local.rendered';
  writeApp(desktop, appId, { 'index.html': counter });
  const page = await openApp(desktop, appId);
  await page.getByRole('button').click();
  const script = `kivostrell.reloadApp().then(({ error }) => console.warn(error)); localStorage.by = 'render'`;
  writeApp(desktop, appId, { 'index.html': `<script>${script}</script>` });
  expect(await desktop.call('silentRenderRun', appId, 4_500)).toMatchObject({
    result: { outcome: 'ready', errors: [], console: [{ text: 'App view not found' }] },
  });
  expect(await page.evaluate('[document.body.innerText, localStorage.by]')).toEqual([
    '1',
    undefined,
  ]);
});
