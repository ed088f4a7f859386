import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import type { Frame, Route } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { allowRights, findAppPage, readAppManifest, writeApp } from '../app-views.ts';
import { checkScreen } from '../check-screen.ts';
import { type OpenDesktop, openDesktop, waitFor } from '../desktop-driver.ts';
import { answerPrompts } from '../device-app.ts';
import { type ModelServer, type ModelTurn, startModelServer } from '../model-server.ts';
import { say } from '../scripted-chat.ts';
import { installApp } from '../tool-servers.ts';

const turns: ModelTurn[] = [];
const servers: ModelServer[] = [];
let desktop: OpenDesktop;

beforeAll(async () => {
  desktop = await openDesktop({ env: { KIVOSTRELL_PRESETS_DIR: '' } });
});
afterAll(async () => {
  await desktop?.close();
  for (const server of servers) await server.close();
});

const button = (name: string | RegExp) =>
  desktop.shell.getByRole('button', { name, exact: typeof name === 'string' });
const openFromSidebar = (name: string) =>
  desktop.shell.getByRole('navigation').getByText(name, { exact: true }).last().click();

async function chooseInSettings(...choices: string[]): Promise<void> {
  await button('Settings').click();
  for (const choice of choices) await button(choice).click();
}

async function setUpModel(id: string): Promise<void> {
  const { shell } = desktop;
  const server = await startModelServer({
    turns: () => turns.shift() ?? { text: 'Unscripted' },
    models: [id],
  });
  servers.push(server);
  await button(/^Model settings/).click();
  await shell.getByRole('tab', { name: 'API Connection' }).click();
  await shell.getByLabel('Base URL').fill(server.url);
  await shell.getByLabel('API Key').fill('test-key');
  await shell.getByRole('combobox', { name: /^Model/ }).click();
  await shell.getByRole('option', { name: id }).click();
  await button('Save & Start').click();
  await button(`Switch the model: ${id}`).waitFor();
}

async function leaveForChat(): Promise<void> {
  await button('Settings').click();
  await desktop.shell.getByRole('main').getByRole('button', { name: 'Close' }).click();
}

const findFrame = (appId: string): Promise<Frame> =>
  waitFor(
    desktop.program,
    () => desktop.shell.frames().find((frame) => frame.url().includes(`/${appId}/`)),
    appId,
  );

test.each(['Flat', 'Midnight', 'Glass'])(
  'in the %s layout the user sets up a model, chats, gives consent and opens an app',
  async (layout) => {
    const { shell } = desktop;
    await chooseInSettings(layout);
    const chosen = shell.getByRole('button', { name: layout, pressed: true });
    await expect.poll(() => chosen.evaluate((one) => one === document.activeElement)).toBe(true);
    await checkScreen(desktop, `${layout}-settings`);
    await setUpModel(`${layout}-model`);

    const text = `Written in ${layout}`;
    turns.push({ tools: [{ name: 'notes__add', input: { text } }] }, { text: `Done, ${layout}.` });
    await say(shell, `Take a note in ${layout}`);
    await button('Allow once').click();
    await shell.getByRole('log').getByText(`Done, ${layout}.`).waitFor();
    await checkScreen(desktop, `${layout}-chat`);

    const app = shell.locator('[data-app="app.local.notes"]');
    await app.press('Shift+F10');
    await shell.getByRole('menuitem', { name: 'Delete' }).press('Escape');
    await app.click({ button: 'right' });
    await shell.getByRole('menuitem', { name: 'Rename' }).click();
    await shell.getByLabel('App name').press('Enter');

    await openFromSidebar('Notes');
    const notes = await (layout === 'Glass'
      ? findFrame('app.local.notes')
      : findAppPage(desktop, 'app.local.notes'));
    await notes.locator('#list').getByText(text).waitFor();
    await checkScreen(desktop, `${layout}-app`);

    const chat = shell.getByRole('navigation').getByRole('button', { name: /^Kivo(Agent|Strell)/ });
    const hasKeyboard = await chat.evaluate((entry) => {
      entry.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }));
      return document.activeElement?.matches('[data-composer-input]');
    });
    expect(hasKeyboard, 'at once: the next keys may be waiting').toBe(true);

    await chooseInSettings('Light');
    await shell.getByRole('main').getByRole('button', { name: 'Close' }).click();
    await checkScreen(desktop, `${layout}-light`);
    await chooseInSettings('Dark');
  },
);

function listJobs() {
  using jobs = new DatabaseSync(join(desktop.userData, 'runtime/runtime-jobs.sqlite'));
  return jobs.prepare('SELECT app_id FROM runtime_jobs').all();
}

test('a preset runs unchanged in a frame, with its libraries, database and language', async () => {
  await openFromSidebar('Notes');
  const notes = await findFrame('app.local.notes');
  const focused = () => desktop.shell.evaluate('document.activeElement.title');
  await expect.poll(focused).toBe('Kivo App: Notes');
  // Drawn by the script that also listens to the button.
  await notes.locator('#list').getByText('Written in Glass').waitFor();
  // Until the window has drawn the frame again after the settings, the shell gets the mouse events.
  const isPointed = async () => {
    await notes.locator('#add').hover();
    return notes.locator('#add:hover').isVisible();
  };
  await expect.poll(isPointed).toBe(true);
  await notes.locator('#add').click();
  await expect.poll(() => notes.locator('#editor').inputValue()).toBe('');
  await notes.locator('#editor').fill('Framed\n\n**bold**');
  await notes.locator('#read').click();
  await notes.locator('#preview strong').waitFor();
  await expect
    .poll(() => notes.evaluate(`kivostrell.db.query('SELECT * FROM notes').then(JSON.stringify)`))
    .toContain('Framed');
  await button('EN').click();
  await notes.getByRole('heading', { name: '笔记', exact: true }).waitFor();
  await button('中文').click();
});

test("the agent's tool acts in the framed page that the user has left open, which follows other changes", async () => {
  const { shell } = desktop;
  const notes = await findFrame('app.local.notes');
  await notes.evaluate('window.kept = 1');
  await leaveForChat();

  const text = 'Added behind the chat';
  turns.push({ tools: [{ name: 'notes__add', input: { text } }] }, { text: 'Noted.' });
  await say(shell, 'Take another note');
  await button('Allow once').click();
  await shell.getByRole('log').getByText('Noted.').waitFor();
  await openFromSidebar('Notes');
  await notes.locator('#list').getByText(text).waitFor();
  expect(await notes.evaluate('kept')).toBe(1);

  // The agent's scripts run in a page of their own.
  await notes.locator('#search').fill('script');
  await leaveForChat();
  const code = `return kivostrell.db.exec("INSERT INTO notes VALUES ('s', 'By a script', 1)")`;
  await desktop.call('appProbeRun', 'app.local.notes', { action: 'script', code });
  await openFromSidebar('Notes');
  await notes.locator('#list').getByText('By a script').waitFor();
  // It returns with the page's load event, which on a busy machine comes after the list.
  await expect.poll(() => notes.locator('#search').inputValue()).toBe('script');
});

test('a framed app acts only as itself, and reaches neither the shell nor another app', async () => {
  const { shell } = desktop;
  const notesAddress = (await findFrame('app.local.notes')).url();
  const http = createServer().listen(0, '127.0.0.1');
  const sockets = new WebSocketServer({ server: http });
  sockets.on('connection', (socket) => socket.on('message', (data) => socket.send(`${data}!`)));
  await once(http, 'listening');
  const { port } = http.address() as AddressInfo;
  await shell.route('https://esm.sh/**', (route) =>
    route.fulfill({
      body: 'export default "from npm";',
      headers: { 'access-control-allow-origin': '*' },
    }),
  );
  const missing = {
    id: 'kit',
    version: '1.0.0',
    global: 'Kit',
    integrity: `sha384-${'A'.repeat(64)}`,
  };
  await installApp(desktop, {
    manifest: {
      id: 'app.local.nosy',
      name: 'Nosy',
      capabilities: [
        'storage',
        'network',
        'websocket',
        'local_network',
        'host.process.stream',
        'host.fs.external',
      ],
      binaries: [{ name: 'cat', source: 'system' }],
      dependencies: { 'left-pad': '1.3.0' },
      shared_libs: [{ ...missing, cdn: 'https://unpkg.com/kit@1.0.0/kit.js' }],
      exports: [{ name: 'wait', kind: 'read', mcp_instruction: 'Waits.', ui_tooltip: 'Wait' }],
    },
    files: {
      // Dialogs stop clicks like this, to tell them from those beside the dialog.
      'index.html': `<div onclick="event.stopPropagation()">
          <form onsubmit="event.preventDefault(); document.title += 'sent'"><input><button>Send</button></form>
        </div>
        <script>
          addEventListener('kivo:agent:invoke-tool', ({ detail }) => (window.finish = detail.resolve));
        </script>`,
    },
  });
  // While the agent's call runs in a view, the user gets that view.
  const callWait = async () => {
    turns.push({ tools: [{ name: 'nosy__wait', input: {} }] }, { text: 'Waited.' });
    await say(shell, 'Wait for it');
  };
  await openFromSidebar('KivoStrell');
  await callWait();
  const view = await findAppPage(desktop, 'app.local.nosy');
  await expect.poll(() => view.evaluate('typeof finish')).toBe('function');
  await openFromSidebar('Nosy');
  await expect
    .poll(() => desktop.call('appViewGetSurfaceState', 'app.local.nosy'))
    .toMatchObject({ location: { kind: 'main-slot' }, appRevision: expect.any(String) });
  await view.evaluate('finish(1)');
  await expect.poll(() => turns.length).toBe(0);

  // Without it, the app moves to a frame.
  await desktop.call('appViewDestroy', 'app.local.nosy');
  await shell.getByRole('dialog').getByText('kit@1.0.0').waitFor();
  await button(/^Skip/).click();
  const nosy = await findFrame('app.local.nosy');
  await nosy.locator('input').press('Enter');
  await expect
    .poll(() => nosy.evaluate('[document.title, left_pad]'))
    .toEqual(['sent', 'from npm']);

  // The app lives on behind the settings, and behind another app while the agent's call runs in it.
  await nosy.evaluate('window.kept = 1');
  await leaveForChat();
  await callWait();
  await expect.poll(() => nosy.evaluate('typeof finish')).toBe('function');
  await openFromSidebar('Notes');
  await (await findFrame('app.local.notes')).locator('#editor').waitFor();
  await openFromSidebar('Nosy');
  await nosy.locator('input').waitFor();
  expect(await nosy.evaluate('kept')).toBe(1);
  await nosy.evaluate('finish(Promise.resolve(1))');
  await expect.poll(() => turns.length).toBe(0);

  const noValue = { ok: true, value: null };
  const attempt = (code: string) =>
    nosy.evaluate(`(async () => ${code})().then((it) => it?.__error ?? it, (e) => e.name)`);
  const listDocs = `(await kivostrell.invoke('host.fs.list', { path: 'ext://docs' }))`;
  const attempts: [code: string, outcome: unknown][] = [
    ['typeof desktopAPI', 'undefined'],
    ['top.desktopAPI', 'SecurityError'],
    ['top.localStorage.length', 'SecurityError'],
    ['localStorage.length', 0],
    [`(await fetch('${notesAddress}')).text()`, 'TypeError'],
    [`(await fetch('/app.local.notes/code/app.js')).status`, 404],
    [`(await fetch('kivostrell://apps/app.local.notes/code/app.js')).text()`, 'TypeError'],
    [`kivostrell.db.query('SELECT * FROM notes')`, 'DB_ERROR'],
    [`kivostrell.invoke('storage.get', { key: 'a', appId: 'app.local.notes' })`, noValue],
    [`kivostrell.storage.set('a', 1)`, { ok: true }],
    [listDocs, 'PERMISSION_DENIED'],
  ];
  for (const [code, outcome] of attempts) expect(await attempt(code), code).toEqual(outcome);

  // The page may open a connection of its own to the shell, but stays an app on it.
  const forged = await nosy.evaluate(`new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    top.postMessage({ type: 'kivo:connect' }, '*', [port2]);
    port1.onmessage = ({ data }) => resolve(data.error);
    port1.postMessage({ type: 'kivo:call', id: 1, channel: 'clipboard:read', args: [] });
  })`);
  expect(forged).toContain('FORBIDDEN_SENDER');

  // A load brings what the agent has changed in the app's declarations.
  const docs = { id: 'docs', default: join(desktop.userData, 'logs'), access: 'ro' };
  const wake = { triggers: [{ type: 'schedule', intervalSec: 3600 }] };
  writeApp(
    desktop,
    'app.local.nosy',
    { 'handlers.json': JSON.stringify({ format_version: 2, wake }) },
    { ...readAppManifest(desktop, 'app.local.nosy'), external_roots: [docs] },
  );
  await allowRights(desktop, 'app.local.nosy', 'host.fs.external');
  await Promise.all([nosy.waitForNavigation(), nosy.evaluate('void kivostrell.reloadApp()')]);
  await expect.poll(() => nosy.evaluate(`kivostrell.storage.getCached('a')`)).toBe(1);
  expect(await attempt(listDocs)).not.toBe('PERMISSION_DENIED');
  await expect.poll(listJobs).toEqual([{ app_id: 'app.local.nosy' }]);

  // A link leads out only while the app has the network. Each change loads the page again, but ends
  // neither its programs nor what the user types.
  const onProgram = (action: string, payload: object) =>
    nosy.evaluate<{ ok: boolean; threadId: string }>(
      `kivostrell.invoke('host.process.stream.${action}', ${JSON.stringify(payload)})`,
    );
  const { threadId } = await onProgram('spawn', { command: 'cat' });
  await nosy.locator('input').fill('typed');
  for (const isOn of [false, true]) {
    const change = desktop.call('appPermissionsSet', 'app.local.nosy', 'network', isOn);
    await Promise.all([nosy.waitForNavigation(), change]);
    await expect.poll(() => nosy.locator('input').inputValue()).toBe('typed');
    await nosy.evaluate(`{
      const link = document.createElement('a');
      link.href = 'https://out.test/${isOn}';
      document.querySelector('div').append(link);
      link.click();
      // Answered only after the click has been judged, which the next change must not precede.
      kivostrell.invoke('storage.get', { key: 'a' });
    }`);
  }
  await expect
    .poll(async () => (await desktop.asked()).map(({ options }) => options))
    .toEqual(['https://out.test/true']);

  expect(await onProgram('send', { threadId, data: 'x' })).toEqual({ ok: true });
  await onProgram('abort', { threadId });

  const echo = await nosy.evaluate(`new Promise(async (resolve) => {
    addEventListener('kivostrell:event', ({ detail }) =>
      detail.event === 'ws:message' && resolve(detail.data.data));
    const reply = await kivostrell.invoke('ws.connect', { url: 'ws://127.0.0.1:${port}' });
    if (reply.__error) resolve(reply);
    kivostrell.invoke('ws.send', { channel: reply.channel, data: 'hi' });
  })`);
  expect(echo).toBe('hi!');

  // The app also lives on behind another one while it holds a connection to a device.
  await answerPrompts(desktop, 'session');
  await nosy.evaluate(`window.kept = 2;
    kivostrell.invoke('net.tcp.connect', { host: '127.0.0.1', port: ${port} }).then((it) => (window.device = it.data))`);
  await openFromSidebar('Notes');
  await (await findFrame('app.local.notes')).locator('#editor').waitFor();
  await openFromSidebar('Nosy');
  await nosy.locator('input').waitFor();
  expect(await nosy.evaluate('kept')).toBe(2);
  await nosy.evaluate(`kivostrell.invoke('net.tcp.close', device)`);

  // An endless loop leaves the shell usable, and leaving the app closes its socket.
  await nosy.evaluate('void setTimeout(() => { for (;;); })');
  await openFromSidebar('KivoStrell');
  await expect.poll(() => sockets.clients.size).toBe(0);
  const grants = join(desktop.userData, 'device-grants.json');
  await expect.poll(() => JSON.parse(readFileSync(grants, 'utf8')).payload).toEqual([]);
  http.close();
});

test('a deletion that fails says so, and can be repeated', async () => {
  const { shell, userData } = desktop;
  await chooseInSettings('Glass');
  const trash = join(userData, 'deleted-apps');
  rmSync(trash, { recursive: true, force: true });
  writeFileSync(trash, 'in the way');
  await shell.locator('[data-app="app.local.notes"]').click({ button: 'right' });
  await shell.getByRole('menuitem', { name: 'Delete' }).click();
  await shell.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  const notice = shell.getByRole('alert').filter({ hasText: 'The files of “Notes”' });
  await notice.waitFor();
  await checkScreen(desktop, 'Glass-failed-deletion');
  rmSync(trash);
  await notice.getByRole('button', { name: 'Try again' }).click();
  await notice.waitFor({ state: 'detached' });
  expect(existsSync(join(userData, 'apps/app.local.notes'))).toBe(false);
});

test('an update and another layout keep what was typed into a framed page, and one that crashes can be loaded again', async () => {
  const { shell } = desktop;
  await chooseInSettings('Glass');
  const manifest = { id: 'app.local.frail', name: 'Frail' };
  await installApp(desktop, { manifest, files: { 'index.html': '<input>' } });
  // The agent's own page doesn't stay beside the user's, which is on its way.
  const probe = async (route: Route) => {
    await desktop.call('appProbeRun', 'app.local.frail', { action: 'script', code: 'return 1' });
    await route.continue();
  };
  await shell.route(/app\.local\.frail/, probe, { times: 1 });
  await openFromSidebar('Frail');
  let frail = await findFrame('app.local.frail');
  const addresses = () =>
    `${shell
      .context()
      .pages()
      .map((page) => page.url())}`;
  await expect.poll(addresses).not.toContain('app.local.frail');
  const announceUpdate = () =>
    shell.evaluate(
      `dispatchEvent(new CustomEvent('kivostrell:app-content-updated', { detail: { appId: 'app.local.frail' } }))`,
    );
  await frail.locator('input').fill('typed');
  // While a page goes, the browser drops its keys.
  const goSlowly = 'onpagehide = () => { for (const end = Date.now() + 300; Date.now() < end; ); }';
  const files = { 'index.html': `<input><p>New</p><script>${goSlowly}</script>` };
  await installApp(desktop, { manifest, files });
  await announceUpdate();
  await frail.getByText('New').waitFor();
  await expect.poll(() => frail.locator('input').inputValue()).toBe('typed');

  const focused = () => frail.evaluate('document.hasFocus() && document.activeElement.localName');
  await frail.locator('input').click();
  await expect.poll(focused).toBe('input');
  // As the shell's dialogs do.
  const cover = await shell.evaluateHandle(() => {
    const frame = document.activeElement as HTMLElement;
    const dialog = document.body.appendChild(document.createElement('button'));
    const root = document.getElementById('root') as HTMLElement;
    root.inert = true;
    dialog.focus();
    return { frame, dialog, root };
  });
  await expect.poll(focused).toBe(false);
  await cover.evaluate(({ frame, dialog, root }) => {
    dialog.remove();
    root.inert = false;
    frame.focus();
  });
  await expect.poll(focused).toBe('input');

  const typeOn = async (route: Route) => {
    await route.continue();
    await desktop.frame.keyboard.type(' and goes on', { delay: 40 });
  };
  await shell.route(/app\.local\.frail/, typeOn, { times: 1 });
  await announceUpdate();
  await expect.poll(() => frail.locator('input').inputValue()).toBe('typed and goes on');

  await chooseInSettings('Flat');
  await openFromSidebar('Frail');
  const view = await findAppPage(desktop, 'app.local.frail');
  await expect.poll(() => view.locator('input').inputValue()).toBe('typed and goes on');
  await view.locator('input').fill('</script>');
  await chooseInSettings('Glass');
  await openFromSidebar('Frail');
  frail = await findFrame('app.local.frail');
  await expect.poll(() => frail.locator('input').inputValue()).toBe('</script>');
  // The test's own client takes the whole window for crashed after this.
  const [window, frame] = await Promise.all(
    [shell, frail].map((one) => shell.context().newCDPSession(one)),
  );
  const run = async (expression: string) =>
    (await window?.send('Runtime.evaluate', { expression }))?.result.value;
  const count = (selector: string) => run(`document.querySelectorAll('${selector}').length`);
  void frame?.send('Page.crash').catch(() => {});
  await expect.poll(() => count('[role=alert] button')).toBe(1);
  await run(`document.querySelector('[role=alert] button').click()`);
  await expect.poll(() => count('iframe[data-app-id="app.local.frail"]')).toBe(1);
});
