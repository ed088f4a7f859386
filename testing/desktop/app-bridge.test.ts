// An app in the real desktop uses every family of the bridge.
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { allowRights, openApp, writeApp } from '../app-views.ts';
import type { OpenDesktop } from '../desktop-driver.ts';
import { type ModelServer, startModelServer } from '../model-server.ts';
import { openScriptedChat } from '../scripted-chat.ts';

// biome-ignore lint/suspicious/noExplicitAny: apps use the page global untyped
declare const kivostrell: any;

const appId = 'app.local.sampler';
const indexHtml = `<h1>Sampler</h1><script>
  window.early = kivostrell.getContext();
  window.seen = [];
  for (const name of ['init', 'event', 'locale', 'theme', 'storage-init', 'locale-request', 'theme-request'])
    addEventListener('kivostrell:' + name, ({ detail }) => seen.push([name, detail]));
</script>`;
const server = createServer(async (request, response) => {
  response.writeHead(201, { 'content-type': 'application/json' });
  response.end(`{"echo":${await text(request)}}`);
});
const sockets = new WebSocketServer({ server }).on('connection', (socket) =>
  socket.on('message', (data, binary) => socket.send(data, { binary })),
);

let model: ModelServer;
let desktop: OpenDesktop;
let page: Page;
let host: string;

const shell = (script: string) => desktop.shell.evaluate(script);
/** Playwright's own `waitForFunction` needs `eval`, which app pages forbid. */
const waitInPage = (condition: string) => expect.poll(() => page.evaluate(condition)).toBe(true);
const sendEvent = (event: string, data: unknown) =>
  desktop.call('appViewSendEvent', appId, event, data);
const eventsNamed = (prefix: string) =>
  page.evaluate(
    `seen.map(([, detail]) => detail).filter((one) => one.event?.startsWith('${prefix}'))`,
  );

beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  model = await startModelServer({ turns: () => ({ text: ['Hel', 'lo'] }) });
  desktop = await openScriptedChat(model);
  mkdirSync(join(desktop.home, 'notes'));
  const capabilities = [
    ...['storage', 'auth', 'filesystem', 'host.fs.external', 'clipboard', 'notification'],
    ...['network', 'local_network', 'llm_complete'],
  ];
  const external_roots = [{ id: 'notes', default: '~/notes', access: 'rw' }];
  writeApp(desktop, appId, { 'index.html': indexHtml }, { capabilities, external_roots });
  await allowRights(desktop, appId, 'host.fs.external', 'clipboard');
  page = await openApp(desktop, appId);
});

afterAll(async () => {
  await desktop?.close();
  await model?.close();
  server.close();
});

test('the page has its bridge from the start and follows what the desktop tells it', async () => {
  await waitInPage('seen.some(([name]) => name === "storage-init")');
  const filesDir = join(desktop.userData, 'app-data', 'app_local_sampler', 'files');
  expect(
    await page.evaluate('[kivostrell === quarnstrell, early, kivostrell.getContext()]'),
  ).toMatchObject([
    true,
    { capabilities: [], manifestV2: null, device: 'desktop', launchParams: null },
    { manifest: { id: appId }, locale: 'en', theme: { mode: 'dark' }, filesDir, cwd: filesDir },
  ]);
  await sendEvent('system.localeChanged', 'zh-CN');
  await waitInPage('kivostrell.getContext().locale === "zh-CN"');
  expect(await eventsNamed('system.')).toEqual([]);

  const refusals = await page.evaluate(async () => [
    (await kivostrell.invoke('Storage.get', { key: 'a' })).__error,
    await kivostrell.browser.newTab(),
    (await kivostrell.connectors.feishu.im.sendMessage({})).message,
    (await kivostrell.system.getMetrics()).message,
  ]);
  expect(refusals).toEqual([
    'UNKNOWN_ACTION',
    null,
    'connector.feishu.im capability required',
    'host.desktop.metrics capability required',
  ]);
  const rejection = 'kivostrell.ws.listen({ port: 1 }).catch((error) => error.code)';
  expect(await page.evaluate(rejection)).toBe('PERMISSION_DENIED');

  await shell('void desktopAPI.appBridge.onPageScriptEvent((one) => { window.picked = one; })');
  await page.evaluate('_parentRef.postMessage({ type: "qv:edit-mode-exit", appId: "other" })');
  await expect.poll(() => shell('window.picked')).toEqual({ appId, type: 'qv:edit-mode-exit' });
});

test('an app uses the clipboard, pickers, outside folders, the network and the model', async () => {
  const chosen = join(desktop.home, 'table.csv');
  writeFileSync(chosen, 'a,b');
  await desktop.answer('open-dialog', [chosen]);
  await desktop.answer('notification', 'click');
  const replies = await page.evaluate(async (host) => {
    const { clipboard, fs, http, ws, notification, lifecycle, system } = kivostrell;
    await clipboard.write('copied');
    await fs.write('ext://notes/today/a.md', '# A');
    await ws.connect(`ws://${host}/`, { channel: 'echo' });
    await ws.send('echo', 'hi');
    await ws.send('echo', Uint8Array.of(0, 255).buffer);
    const woken = new Promise((resolve) => lifecycle.onWake(resolve));
    await notification.show({ title: 'Time is up', data: { timer: 7 } });
    return {
      clipboard: await clipboard.read(),
      picked: await fs.pick({ accept: ['.csv'] }),
      listed: await fs.list('ext://notes'),
      fetched: await http.fetch(`http://${host}/`, { method: 'POST', body: { n: 1 } }),
      woken: await woken,
      locale: await system.getLocale(),
    };
  }, host);
  expect(replies).toMatchObject({
    clipboard: { text: 'copied' },
    picked: { name: 'table.csv', content: 'a,b', encoding: 'utf-8', mimeType: 'text/csv' },
    listed: { entries: [{ path: 'today/a.md', size: 3 }] },
    fetched: { ok: true, status: 201, body: { echo: { n: 1 } } },
    woken: { reason: 'notification.click', payload: { actionId: 'click', data: { timer: 7 } } },
    locale: expect.stringMatching(/^(en|zh-CN)$/),
  });
  expect(readFileSync(join(desktop.home, 'notes/today/a.md'), 'utf8')).toBe('# A');
  await expect
    .poll(() => eventsNamed('ws:'))
    .toEqual([
      { event: 'ws:open', data: { channel: 'echo' } },
      { event: 'ws:message', data: { channel: 'echo', type: 'text', data: 'hi' } },
      {
        event: 'ws:message',
        data: { channel: 'echo', type: 'binary', data: Uint8Array.of(0, 255) },
      },
    ]);

  await expect.poll(() => desktop.call('kivoagentGetStatus')).toMatchObject({ state: 'ready' });
  const answer = await page.evaluate(() => kivostrell.ai.chat({ prompt: 'Greet' }));
  expect(answer).toMatchObject({ ok: true, text: 'Hello' });
});

test('switching a capability off takes effect at once', async () => {
  await shell(`desktopAPI.appPermissionsSet('${appId}', 'clipboard', false)`);
  expect(await page.evaluate(() => kivostrell.clipboard.read())).toEqual({
    __error: 'PERMISSION_DENIED',
    message: 'clipboard capability required',
  });
});

test('a reload closes the sockets of the old page and rolls back its transaction', async () => {
  await page.evaluate(async () => {
    await kivostrell.db.exec('BEGIN');
    await kivostrell.db.exec('CREATE TABLE unfinished (x)');
    void kivostrell.reloadApp();
  });
  await expect.poll(() => sockets.clients.size).toBe(0);
  await expect
    .poll(() => desktop.call('sqliteQuery', appId, 'SELECT * FROM unfinished'))
    .toEqual({ ok: false, error: 'no such table: unfinished' });
});

test('what an app saves after its code has broken off inside a transaction is kept, but not what it still asks about', async () => {
  const begin = async (id: string) => {
    writeApp(desktop, id, { 'index.html': '<h1>Entries</h1>' });
    const opened = await openApp(desktop, id);
    await opened.evaluate(async () => {
      await kivostrell.db.exec('CREATE TABLE entries (x)');
      await kivostrell.db.exec('BEGIN');
      await kivostrell.db.exec('INSERT INTO entries VALUES (1)');
    });
    const file = join(desktop.userData, 'app-databases', `${id}.db`);
    const other = new DatabaseSync(file, { readOnly: true });
    onTestFinished(() => other.close());
    const countKept = () => other.prepare('SELECT count(*) AS count FROM entries').get()?.count;
    expect(countKept()).toBe(0);
    return {
      countKept,
      exec: (sql: string) => opened.evaluate(`kivostrell.db.exec('${sql}')`),
      opened,
    };
  };
  const breakOff = "void setTimeout(() => { throw new Error('It breaks off'); })";
  const closed = await begin('app.local.closed');
  await closed.opened.evaluate(breakOff);
  // Enough for one look at the page, but not for those that commit while it is open.
  await sleep(3500);
  await desktop.call('appViewDestroy', 'app.local.closed');
  await expect.poll(closed.countKept).toBe(1);

  const asking = await begin('app.local.asking');
  const broken = await begin('app.local.broken');
  await broken.opened.evaluate(breakOff);
  await expect.poll(broken.countKept).toBe(1);
  // It was only slow.
  expect(await broken.exec('COMMIT')).toMatchObject({ ok: true });

  expect(asking.countKept()).toBe(0);
  const goOn = async () =>
    asking.countKept() || (await asking.exec('INSERT INTO entries VALUES (2)'));
  await expect.poll(goOn, { interval: 9000 }).toBeGreaterThan(1);
});

test('every load gets its context before all else, even if it finishes before the page has connected', async () => {
  const names = 'seen.map(([name]) => name)';
  for (let load = 0; load < 15; load++) {
    page = await openApp(desktop, appId);
    await waitInPage(`${names}.includes("storage-init") && ${names}.includes("theme-request")`);
    expect(await page.evaluate(`${names}[0]`)).toBe('init');
    await desktop.call('appViewDestroy', appId);
  }
});

test("an app's data survives a merge, a discard and a restart, and the agent can read it", async () => {
  const hostileKey = `"'\`);globalThis.escaped=1;//\u2028`;
  page = await openApp(desktop, appId);
  await page.evaluate(async (key) => {
    const { storage, db, fs, auth } = kivostrell;
    await storage.set(key, { count: 3 });
    await db.exec('CREATE TABLE notes (text, isDone)');
    await db.exec('INSERT INTO notes VALUES (?, ?)', ['milk', true]);
    await fs.appWrite('exports/list.txt', 'milk');
    await auth.setSecret('token', 's3cret');
  }, hostileKey);
  expect(await shell('globalThis.escaped')).toBeUndefined();
  const tooMuch = 'kivostrell.storage.set("big", "x".repeat(3_999_990))';
  expect(await page.evaluate(tooMuch)).toMatchObject({ __error: 'QUOTA_EXCEEDED' });

  const expectData = async () => {
    page = await openApp(desktop, appId);
    await waitInPage('seen.some(([name]) => name === "storage-init")');
    const found = await page.evaluate(async (key) => {
      const { storage, db, fs, auth } = kivostrell;
      return [
        (await storage.get(key)).value,
        (await db.query('SELECT * FROM notes')).rows,
        (await fs.appRead('exports/list.txt')).content,
        (await auth.getSecret('token')).value,
        storage.getCached(key),
      ];
    }, hostileKey);
    expect(found).toEqual([
      { count: 3 },
      [{ text: 'milk', isDone: 1 }],
      'milk',
      's3cret',
      { count: 3 },
    ]);
  };
  expect(await shell(`desktopAPI.appBranch.mergeBranch('${appId}')`)).toMatchObject({ ok: true });
  await expectData();
  await desktop.call('appHtmlWrite', appId, `${indexHtml}<p>edited</p>`);
  expect(await shell(`desktopAPI.appBranch.discardBranch('${appId}')`)).toMatchObject({ ok: true });
  await expectData();
  await desktop.close({ keepsHome: true });
  desktop = await openScriptedChat(model, desktop.home);
  await expectData();

  const read = (expression: string) =>
    shell(`desktopAPI.appData.readState(${JSON.stringify({ appId, expression })})`);
  expect([
    await shell(`desktopAPI.appData.listStorage({ appId: '${appId}' })`),
    await read('[document.querySelector("h1").textContent]'),
    await read('missing.value'),
    await read('window.processing'),
  ]).toEqual([
    { entries: [{ key: hostileKey, value: '{"count":3}' }], count: 1, truncated: false },
    { value: '["Sampler"]', success: true },
    { value: 'ERROR: missing is not defined', success: true },
    { value: '', success: false, error: 'Forbidden pattern in expression' },
  ]);
});

test('an endless query and a flood of calls leave the shell responsive', async () => {
  await page.evaluate(() => {
    const state = Object.assign(window, { outcomes: [] as string[], isQueryOver: false });
    const endless =
      'WITH RECURSIVE s(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM s) SELECT max(n) FROM s';
    kivostrell.db.query(endless).then(() => Object.assign(state, { isQueryOver: true }));
    const note = (reply: { __error?: string }) => state.outcomes.push(reply.__error ?? 'stored');
    for (let n = 0; n < 20_000; n++) kivostrell.storage.set('n', n).then(note);
  });
  // Counted in calls, not in time: the shell's request overtakes the flood instead of queueing behind it.
  const countWrites = async () => {
    const { entries } = (await shell(
      `desktopAPI.appData.listStorage({ appId: '${appId}', keyPrefix: 'n' })`,
    )) as { entries: { value: string }[] };
    return Number(entries[0]?.value ?? 0);
  };
  const [writesBefore, writesAfter] = [await countWrites(), await countWrites()];
  expect(writesAfter - writesBefore).toBeLessThan(5000);
  expect(writesAfter).toBeLessThan(19_999);
  expect(await page.evaluate('isQueryOver')).toBe(false);
  // The flood is slowed down, not refused: a busy app must not lose its writes.
  await waitInPage('outcomes.length > 2000');
  expect(await page.evaluate('[...new Set(outcomes)]')).toEqual(['stored']);
});
