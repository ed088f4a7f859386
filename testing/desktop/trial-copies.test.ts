// Tests and probes operate a copy of an app. Whatever they do there, the user's app keeps its data.
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { callBridge } from '../../contracts/cli-bridge/client.ts';
import { HELD_BACK } from '../../contracts/review/trial-errors.ts';
import { DebugSandboxGates } from '../../sdk-iframe/self-test/debug-sandbox-gates.ts';
import { allowRights, loadApp, openApp, writeApp } from '../app-views.ts';
import { type OpenDesktop, openDesktop, waitFor } from '../desktop-driver.ts';

const appId = 'app.local.diary';
let desktop: OpenDesktop;
let discoveryPath: string;

const html = `<!doctype html><h1>Diary</h1><input id="name"><button id="clear">Clear all</button>
<script>
  const { db, storage, invoke } = kivostrell;
  const open = () => new Promise((resolve) => {
    const request = indexedDB.open('diary', 3);
    request.onupgradeneeded = () => request.result.createObjectStore('pages', { keyPath: 'id' })
      .createIndex('day', 'day');
    request.onsuccess = () => resolve(request.result);
  });
  const done = (request) => new Promise((resolve) => { request.onsuccess = () => resolve(request.result); });
  async function seed() {
    // It removes itself, and may be gone before it is ready.
    await navigator.serviceWorker.register('sw.js');
    localStorage.theme = 'dark';
    await storage.set('kept', { list: [1, 2] });
    await db.exec('CREATE TABLE entries (id INTEGER PRIMARY KEY, data BLOB)');
    await db.exec('INSERT INTO entries (data) VALUES (randomblob(8)), (randomblob(8))');
    await invoke('fs.appWrite', { path: 'notes/a.txt', content: 'mine' });
    await seedLargeStorage();
    const pages = (await open()).transaction('pages', 'readwrite').objectStore('pages');
    await done(pages.put({ id: 1, day: new Date(0), image: new Blob(['png'], { type: 'image/png' }), tags: new Set(['a']) }));
  }
  const photo = async (options) =>
    (await (await navigator.storage.getDirectory()).getDirectoryHandle('photos', options)).getFileHandle('a.txt', options);
  const feed = 'https://feed.example/?page=1';
  async function seedLargeStorage() {
    const file = await (await photo({ create: true })).createWritable();
    await file.write('my photo');
    await file.close();
    await (await caches.open('news')).put(feed, new Response('my news', { status: 203, headers: { etag: 'x' } }));
  }
  async function leaveTraces() {
    await (await navigator.storage.getDirectory()).getFileHandle('trace', { create: true });
    await caches.open('trace');
    localStorage.trace = 1;
  }
  async function dump() {
    const pages = (await open()).transaction('pages').objectStore('pages').index('day');
    const stored = await done(pages.getAll());
    const cached = await caches.match(feed);
    return {
      photo: await (await (await photo()).getFile()).text(),
      files: await Array.fromAsync((await navigator.storage.getDirectory()).keys()),
      cached: [cached.status, cached.headers.get('etag'), await cached.text(), await caches.keys()],
      local: { ...localStorage },
      values: await Promise.all((await storage.list()).keys.map((key) => storage.get(key))),
      rows: await db.query('SELECT id, hex(data) FROM entries'),
      file: (await invoke('fs.appRead', { path: 'notes/a.txt' })).content,
      pages: await Promise.all(stored.map(async (page) => [page.id, page.day.getTime(), page.image.type, await page.image.text(), [...page.tags]])),
    };
  }
  document.querySelector('#clear').onclick = async () => {
    document.querySelector('h1').textContent = 'Clearing';
    localStorage.clear();
    await storage.remove('kept');
    await db.exec('DELETE FROM entries');
    await invoke('fs.appWrite', { path: 'notes/a.txt', content: '' });
    indexedDB.deleteDatabase('diary');
    document.title = 'Empty';
  };
</script>`;

beforeAll(async () => {
  await start();
  const capabilities = ['storage', 'database', 'filesystem'];
  // As with an offline app, any page of this origin could be the app itself.
  const worker = `onfetch = (event) => event.request.url.endsWith('.blank') && event.respondWith(
    new Response('<script>localStorage.opened = 1</script>', { headers: { 'content-type': 'text/html' } }))`;
  writeApp(desktop, appId, { 'index.html': html, 'sw.js': worker }, { capabilities });
});
afterAll(() => desktop?.close());

const start = async (home?: string) => {
  desktop = await openDesktop({ ...(home && { home }) });
  discoveryPath = join(desktop.userData, 'cli-bridge.json');
  await waitFor(desktop.program, () => existsSync(discoveryPath), 'the discovery file');
};

const call: typeof callBridge = async (route, options) => {
  const reply = await callBridge(route, { discoveryPath, ...options });
  const reason = reply.ok ? '' : `${reply.error}\n${desktop.output().slice(-2000)}`;
  expect(reply, reason).toMatchObject({ ok: true });
  return reply;
};
/** Of the app itself: a copy that is closing has the same address. */
async function readData(): Promise<unknown> {
  expect(await loadApp(desktop, appId)).toMatchObject({ ok: true });
  return desktop.call('appViewEval', appId, 'dump()');
}
async function openTrial(input = {}, id = appId) {
  const reply = await call('openTrial', { appId: id, input });
  if (!reply.ok) throw new Error(reply.error);
  return reply.json;
}
const evaluate = async (id: string, script: string) => {
  const reply = await call('probe', { appId: id, input: { script } });
  return reply.ok && reply.json.value;
};

test('a copy has all of the data, and clearing it leaves the app alone', async () => {
  await (await openApp(desktop, appId)).evaluate('seed()');
  const before = await readData();
  expect(before).toMatchObject({ file: 'mine', pages: [[1, 0, 'image/png', 'png', ['a']]] });

  const { trialId } = await openTrial();
  expect(await evaluate(trialId, 'dump()')).toEqual(before);
  await evaluate(trialId, 'leaveTraces()');
  await call('closeTrial', { appId: trialId });
  await desktop.call('appViewDestroy', appId);
  const second = await openTrial();
  expect(await evaluate(second.trialId, 'dump()')).toEqual(before);
  await call('closeTrial', { appId: second.trialId });
  expect(await readData()).toEqual(before);
});

test('the edited files are tested, even while the user looks at the main copy', async () => {
  const edited = 'app.local.edited';
  writeApp(desktop, edited, { 'index.html': '<!doctype html><h1>Old</h1>' });
  await call('promote', { appId: edited, input: { runId: 'create-run-1', planId: null } });
  writeApp(desktop, edited, { 'index.html': '<!doctype html><h1>New</h1>' });
  expect(await (await openApp(desktop, edited)).textContent('h1')).toBe('Old');
  const { trialId } = await openTrial({}, edited);
  expect(await evaluate(trialId, 'document.body.textContent')).toBe('New');
  await call('closeTrial', { appId: trialId });
});

test('a copy never gets the keyboard, wherever the user types meanwhile', async () => {
  const typist = 'app.local.typist';
  const script = `window.keys = [];
    const field = document.querySelector('input');
    addEventListener('keydown', (event) => event.isTrusted && keys.push(event.key), true);
    document.querySelector('button').onclick = () => field.focus();
    setInterval(() => field.focus(), 20);`;
  const body = `<input autofocus><button>Save</button><script>${script}</script>`;
  writeApp(desktop, typist, { 'index.html': `<!doctype html>${body}` });
  const { trialId } = await openTrial({}, typist);
  const search = desktop.shell.getByPlaceholder('Search apps');
  await search.click();
  const steps = ['a', 'b', 'c'].flatMap((text) => [
    { type: 'input' as const, selector: 'input', text },
    { type: 'click' as const, selector: 'button' },
    { type: 'key' as const, key: 'Tab' },
    { type: 'key' as const, key: 'Enter' },
  ]);
  let isRunning = true;
  const interaction = call('interact', { appId: trialId, input: { steps } }).finally(() => {
    isRunning = false;
  });
  let typed = '';
  for (; isRunning; typed += 'x') await desktop.frame.keyboard.press('x');
  expect(await interaction).toMatchObject({ json: { results: steps.map(() => ({ ok: true })) } });
  await expect.poll(() => search.inputValue()).toBe(typed);
  await search.fill('');
  await search.blur();

  // Outside of a text field, too.
  for (const key of ['Shift+Tab', 'Tab', 'Tab', 'Tab', 'Space'])
    await desktop.frame.keyboard.press(key);
  // The space bar has opened the page for a new app, which takes the focus once it has loaded.
  const newApp = desktop.shell.getByLabel('Describe your app');
  await expect.poll(() => newApp.evaluate((field) => field.matches(':focus'))).toBe(true);
  expect(await evaluate(trialId, '({ keys, value: field.value })')).toEqual({
    keys: [],
    value: 'c',
  });
  await call('closeTrial', { appId: trialId });
});

test('no test or probe changes what the user has, whether the app is open or closed', async () => {
  const clearAll = [
    { type: 'click', selector: '#clear' },
    { type: 'wait', ms: 5_000 },
  ];
  const probe = (steps: object[]) =>
    desktop.call('appProbeRun', appId, {
      action: 'interaction-batch',
      features: [{ name: 'clear', steps }],
      snapshotAfter: { querySelectors: ['h1'], storage: true },
    });
  const before = await readData();
  const appDataRoot = join(desktop.userData, 'apps');
  const gates = new DebugSandboxGates({ callBridge: call });
  const search = desktop.shell.getByPlaceholder('Search apps');

  for (const isOpen of [true, false]) {
    if (!isOpen) await desktop.call('appViewDestroy', appId);
    await search.click();
    let isRunning = true;
    const cwd = join(appDataRoot, appId, 'branch');
    const request = { appId, runId: 'run-1', cwd, appDataRoot, isNewApp: false };
    const testing = gates
      .collectVisualRuntimeEvidence({ ...request, functionalInput: 'Add a title' })
      .finally(() => {
        isRunning = false;
      });
    let typed = '';
    for (; isRunning; typed += 'x') await desktop.frame.keyboard.press('x');
    expect((await testing).visualProbe).toMatchObject({ ok: true });
    await expect.poll(() => search.inputValue()).toBe(typed);
    await search.fill('');

    expect(JSON.stringify(await probe(clearAll.slice(0, 1)))).toContain('"text":"Clearing"');
    expect(await readData()).toEqual(before);
  }

  void probe(clearAll).catch(() => {});
  const isCleared = (page: Page) => page.title().then((title) => title === 'Empty');
  await expect
    .poll(async () => Promise.all(desktop.shell.context().pages().map(isCleared)))
    .toContain(true);
  const { home, userData } = desktop;
  await desktop.close({ keepsHome: true });
  await start(home);
  expect(await readData()).toEqual(before);
  await expect.poll(() => existsSync(join(userData, 'trial-copies'))).toBe(false);
});

test('a copy keeps to itself what would reach the user, other programs and servers', async () => {
  const received: string[] = [];
  const server = createServer(({ method, url }, response) => {
    received.push(`${method} ${url}`);
    response.writeHead(200, { 'access-control-allow-origin': '*' }).end('answer');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const host = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const caller = 'app.local.caller';
  const external_roots = [{ id: 'notes', default: '~/notes', access: 'rw' }];
  const capabilities = ['storage', 'auth', 'clipboard', 'notification', 'host.fs.external'];
  capabilities.push('network', 'local_network');
  mkdirSync(join(desktop.home, 'notes'), { recursive: true });
  const script = `
    const { auth, clipboard, fs, http, notification, invoke } = kivostrell;
    const outcome = (promise) =>
      promise.then((reply) => {
        if (typeof reply === 'string') return reply;
        const { ok, value = ok, text = value, body = text, message = body } = reply;
        return message;
      }, String);
    const useAll = async (text) => [
      await outcome(auth.getSecret('token')),
      await outcome(auth.setSecret('token', text)),
      await outcome(auth.getSecret('token')),
      await outcome(clipboard.write(text)),
      await outcome(clipboard.read()),
      await outcome(navigator.clipboard.writeText(text).then(() => 'written')),
      await outcome(notification.show({ title: text })),
      await outcome(fs.write('ext://notes/a.md', text)),
      await outcome(http.fetch('${host}/read')),
      await outcome(http.fetch('${host}/lamp-on?by=' + text)),
      await outcome(http.fetch('${host}/' + text, { method: 'POST' })),
      await outcome(fetch('${host}/page-' + text, { method: 'POST' }).then(() => 'sent')),
      await outcome(invoke('storage.set', { appId: '${caller}', key: 'k', value: text })),
    ];
    const fail = () => setTimeout(() => missing(), 0);
    outcome(http.fetch('${host}/read'));`;
  const html = `<!doctype html><h1>Caller</h1><script>${script}</script>`;
  writeApp(desktop, caller, { 'index.html': html }, { capabilities, external_roots });
  await allowRights(desktop, caller, 'host.fs.external', 'clipboard');
  const page = await openApp(desktop, caller);
  await page.evaluate('useAll("mine")');
  const shown = (await desktop.asked()).length;

  const { trialId } = await openTrial({}, caller);
  const refusal = expect.stringContaining(HELD_BACK);
  expect(await evaluate(trialId, 'useAll("trial")')).toEqual([
    ...[null, true, 'trial', true, 'trial', 'written', true],
    ...[refusal, 'answer', refusal, refusal, refusal, true],
  ]);
  await evaluate(trialId, 'fail()');
  const readErrors = async () =>
    JSON.stringify(await call('logs', { appId: caller, input: { type: 'runtime-errors' } }));
  await expect.poll(readErrors).toContain('missing is not defined');
  expect(await call('closeTrial', { appId: trialId })).toMatchObject({
    json: {
      heldBack: [
        'host.fs.write',
        `GET ${host}/lamp-on?by=trial`,
        `POST ${host}/trial`,
        `POST ${host}/page-trial`,
      ],
    },
  });

  expect(await page.evaluate('outcome(auth.getSecret("token"))')).toBe('mine');
  expect(await page.evaluate('outcome(clipboard.read())')).toBe('mine');
  expect(await page.evaluate('outcome(kivostrell.storage.get("k"))')).toBe('mine');
  expect(readFileSync(join(desktop.home, 'notes/a.md'), 'utf8')).toBe('mine');
  expect(received.filter((line) => line.endsWith('trial'))).toEqual([]);
  expect((await desktop.asked()).length).toBe(shown);
});
