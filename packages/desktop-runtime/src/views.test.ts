// Views in a real, headless browser.
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser, Page as TestPage } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { connectBrowser } from '../../../testing/connect-browser.ts';
import { findBrowser } from './browser/find-browser.ts';
import { COMPOSITOR_HOST } from './browser/flags.ts';
import { Compositor } from './compositor/compositor.ts';
import {
  type Desktop,
  type DesktopWindow,
  type Page,
  type PageEvents,
  type PageState,
  startDesktop,
  type View,
} from './index.ts';
import { type Launch, launchBrowser } from './launch.ts';
import { coloursAt } from './test-images.ts';
import { readRelay } from './testing.ts';
import type { Window } from './window.ts';

const folder = mkdtempSync(join(tmpdir(), 'desktop-views-'));
const [RED, GREEN, BLUE] = ['255 0 0', '0 255 0', '0 0 255'];
const BOUNDS = { x: 100, y: 100, width: 300, height: 300 };
const SHELL = `<body style="margin: 0; height: 100vh; background: rgb(${GREEN})" onclick="clicks++">
  <input id="field"><script>clicks = 0</script>`;
// The late text area makes the line taller, which must not move the field away from a click.
const APP = `<body style="margin: 0; height: 3000px; background: rgb(${RED})">
  <input id="field" style="vertical-align: top"><input type="checkbox"><select><option>a<option>b</select>
  <script>
    atStart = [sessionStorage.note, history.state];
    setTimeout(() => document.body.append(document.createElement('textarea')), 200);
  </script>`;

let launch: Launch;
let desktop: Desktop;
let window: DesktopWindow;
let browser: Browser;
/** The compositor page of the first window. */
let frame: TestPage;
let views: View[] = [];

beforeAll(async () => {
  // Nothing listens there: our own hosts must bypass the proxy.
  for (const name of ['http_proxy', 'https_proxy']) vi.stubEnv(name, 'http://127.0.0.1:1');
  vi.stubEnv('no_proxy', '127.0.0.1');
  const browserPath = join(folder, 'browser');
  writeFileSync(
    browserPath,
    `#!/bin/sh\nexec "${findBrowser()}" --use-fake-device-for-media-stream "$@"`,
  );
  chmodSync(browserPath, 0o755);
  launch = launchBrowser({
    profileFolder: join(folder, 'profile'),
    schemes: [{ name: 'kivostrell', foldersApart: ['apps'] }],
    headless: true,
    browserPath,
  });
  const testRelayFile = join(folder, 'relay.json');
  const messages = { call: () => {}, send: () => {} };
  desktop = startDesktop({ name: 'Test', launch, testRelayFile, messages, exit: () => {} });
  desktop.defaultSession.handleScheme('kivostrell', ({ url }) => {
    const body = url.includes('//shell/') ? SHELL : APP;
    return new Response(`<!doctype html>${body}`, { headers: { 'content-type': 'text/html' } });
  });
  window = desktop.createWindow({});
  await window.page.load('kivostrell://shell/');
  vi.unstubAllEnvs();
  browser = await connectBrowser(readRelay(testRelayFile).address);
  const [context] = browser.contexts();
  // Without a listener Playwright dismisses every dialog itself.
  context?.on('dialog', () => {});
  frame = context?.pages().find((one) => one.url().startsWith('isolated-app:')) as TestPage;
});

afterEach(() => {
  for (const view of views) view.destroy();
  views = [];
});

afterAll(async () => {
  await browser?.close();
  await desktop?.quit();
  rmSync(folder, { recursive: true, force: true });
});

async function openApp(id: string, { isShown = true } = {}): Promise<View> {
  const view = desktop.createView();
  views.push(view);
  if (isShown) {
    window.addView(view);
    view.setBounds(BOUNDS);
  }
  await view.page.load(`kivostrell://apps/${id}/index.html`);
  return view;
}

const next = <E extends keyof PageEvents>(page: Page, event: E) =>
  new Promise<PageEvents[E]>((resolve) => page.once(event, resolve));
const diagonal = (...offsets: number[]) =>
  expect.poll(async () => {
    const points = offsets.map((offset): [number, number] => [offset, offset]);
    return (await coloursAt(frame, await window.capture(), points)).colours;
  });

test('the compositor port gives strangers no secret and cannot reload a window', async () => {
  const port = await launch.compositorListener.port;
  const request = async (host: string) => {
    const [response] = await once(
      get({ port, host: '127.0.0.1', path: '/?window=1', headers: { host } }),
      'response',
    );
    return [response.statusCode, Buffer.concat(await response.toArray()).includes('add-view')];
  };
  expect(await request('evil.example')).toEqual([404, false]);
  await window.page.run('window.isSameDocument = true');
  expect(await request(COMPOSITOR_HOST)).toEqual([200, false]);
  expect(await window.page.run('window.isSameDocument')).toBe(true);
});

test('an app cannot lock another out with cookies for the parent domain', async () => {
  const [{ page }, other] = [await openApp('a'), await openApp('b')];
  const parent = 'Secure; Domain=kivostrell.localhost';
  const attacks = [
    `document.cookie = 'c' + i + '=x; Path=/; Priority=High; ${parent}'`,
    `document.cookie = 'c' + i + '=' + 'x'.repeat(4000) + '; Path=/b; ${parent}'`,
    `(frame.contentDocument ?? document.body.appendChild(frame).contentDocument).cookie = 'c' + i + '=x; Priority=High; ${parent}'`,
    "await cookieStore.set({ name: 'c' + i, value: 'x'.repeat(4000), domain: 'kivostrell.localhost' })",
  ];
  const status = () => other.page.run("fetch('x').then(({ status }) => status, String)");
  for (const attack of attacks) {
    await page.run(`(async (frame) => {
      for (let i = 0; i < 200; i++) ${attack};
      frame.remove();
      return document.cookie.length;
    })(document.createElement('iframe'))`);
    expect(await status(), attack).toBe(200);
  }
  await other.page.run("document.cookie = 'own=1'");
  expect(await other.page.run('document.cookie')).toBe('own=1');

  const lookalike = { name: 'desktop', value: 'x', domain: '.kivostrell.localhost', path: '/b' };
  await desktop.defaultSession.cookies.set({ ...lookalike, isSecure: true });
  expect(await status()).toBe(200);
  await desktop.defaultSession.clearData();
});

test('a load wins over what a new view starts with, and its events reveal no secret', async () => {
  const url = 'kivostrell://apps/a/?q';
  for (const [index, first] of [undefined, 'about:blank', 'kivostrell://apps/b/'].entries()) {
    const session = desktop.session(`fresh-${index}`);
    session.handleScheme('kivostrell', () => new Response('ok'));
    const view = desktop.createView({ session });
    views.push(view);
    const started: string[] = [];
    view.page.on('load-started', (event) => started.push(event.url));
    if (first === 'about:blank') await view.page.load(first);
    else if (first) view.page.load(first).catch(() => {});
    await new Promise(setImmediate);
    await view.page.load(url);
    expect([view.page.url, started.at(-1)], first).toEqual([url, url]);
  }
});

test("a site's service workers can be removed: its pages are loaded from the server", async () => {
  const session = desktop.session('worker');
  const [html, script] = ['text/html', 'text/javascript'].map((type) => ({
    headers: { 'content-type': type },
  }));
  const worker = `onfetch = (event) =>
    event.respondWith(new Response('<p>cached', ${JSON.stringify(html)}))`;
  session.handleScheme('kivostrell', ({ url }) =>
    url.endsWith('/worker.js') ? new Response(worker, script) : new Response('<p>new', html),
  );
  const open = async (removesServiceWorkers: boolean) => {
    const view = desktop.createView({ session, removesServiceWorkers });
    views.push(view);
    await view.page.load('kivostrell://apps/a/');
    return view.page;
  };
  const text = (page: Page) => page.run<string>('document.body.textContent');
  const earlier = await open(false);
  await earlier.run(`navigator.serviceWorker.register('worker.js')
    .then(() => navigator.serviceWorker.ready).then(() => {})`);
  expect(await text(await open(false))).toBe('cached');
  const page = await open(true);
  expect(await text(page)).toBe('new');
  await vi.waitUntil(() =>
    page.run('navigator.serviceWorker.getRegistrations().then((all) => !all.length)'),
  );
  const reloaded = next(page, 'loaded');
  await page.run('location.reload()');
  await reloaded;
  expect(await text(page)).toBe('new');
});

test('a view whose process takes ten seconds to start still loads and reports its title', async () => {
  const site = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Late</title>');
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const startTimer = setTimeout;
  const expireEarly = (run: () => void, ms = 0) => startTimer(run, ms <= 10_000 ? 0 : ms);
  vi.stubGlobal('setTimeout', expireEarly);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    site.close();
  });
  const view = desktop.createView({ hasOwnProcess: true });
  views.push(view);
  window.addView(view);
  const loaded = view.page.load(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
  await Promise.all([loaded, expect.poll(() => view.page.title).toBe('Late')]);
});

test('a view that hangs or crashes is noticed, and leaves the others running', async () => {
  const pages = (await Promise.all(['a', 'a', 'b'].map((id) => openApp(id)))).map(
    ({ page }) => page,
  );
  const [hung, ...others] = pages as [Page, ...Page[]];
  hung.watchForHangs(500);
  hung.run('{ const end = Date.now() + 2000; while (Date.now() < end); }');
  await next(hung, 'unresponsive');
  await next(hung, 'responsive');

  await hung.run('window.kept = new Uint8Array(200e6).fill(1); setTimeout(() => { for (;;); })');
  await next(hung, 'unresponsive');
  const processes = await Promise.all(pages.map((page) => page.process()));
  expect(new Set(processes.map((one) => one?.pid)).size).toBe(3);
  expect(processes.map((one) => Number(one?.memoryBytes) > 200e6)).toEqual([true, false, false]);

  await Promise.all([next(hung, 'crashed'), hung.crash()]);
  expect(await hung.process()).toBeUndefined();
  expect(await Promise.all([window.page, ...others].map((page) => page.run('1')))).toEqual([
    1, 1, 1,
  ]);
});

test('a page that waits for its print dialog does not count as hung, but does again after it', async () => {
  const { page } = await openApp('a');
  const states: string[] = [];
  page.on('unresponsive', () => states.push('unresponsive'));
  page.watchForHangs(300);
  const halt = '{ const end = Date.now() + 2000; while (Date.now() < end); }';
  // A headless browser has no such dialog.
  await page.run(`onbeforeprint = () => ${halt}; print()`);
  expect(states).toEqual([]);
  await page.run(`setInterval(() => ${halt}, 200); 0`);
  await expect.poll(() => states, { timeout: 30_000 }).toContain('unresponsive');
});

test('a view placed while it waits for its element is shown', async () => {
  const opened = openApp('a', { isShown: false });
  const late = desktop.createView();
  views.push(late);
  const loaded = late.page.load('kivostrell://apps/b/index.html');
  await new Promise(setImmediate);
  window.addView(late);
  late.setBounds(BOUNDS);
  await Promise.all([opened, loaded]);
  await diagonal(50, 200).toEqual([GREEN, RED]);
});

test('the window page shows and takes clicks through holes, and above the views', async () => {
  const view = await openApp('a');
  const clickReachesShell = async (offset: number) => {
    const before = await window.page.run<number>('clicks');
    await frame.mouse.click(offset, offset);
    return (await window.page.run<number>('clicks')) > before;
  };
  view.setHoles([
    { x: 200, y: 200, width: 60, height: 60, cornerRadius: 20 },
    { x: 230, y: 230, width: 60, height: 60 },
  ]);
  await diagonal(201, 215, 245, 280, 350).toEqual([RED, GREEN, GREEN, GREEN, RED]);
  await expect.poll(() => clickReachesShell(245)).toBe(true);
  expect(await clickReachesShell(350)).toBe(false);
  view.setHoles([]);

  const paint = (background: string) =>
    window.page.run(`document.body.style.background = '${background}'`);
  window.setPageOnTop(true);
  await paint(`linear-gradient(rgb(${BLUE}) 200px, transparent 200px)`);
  await diagonal(150, 245).toEqual([BLUE, RED]);
  await expect.poll(() => clickReachesShell(350)).toBe(true);
  window.setPageOnTop(false);
  await paint(`rgb(${GREEN})`);
  await diagonal(50, 245).toEqual([GREEN, RED]);
});

/** A page that draws nothing until it is released. */
async function serveSlowPage() {
  const { promise, resolve: release } = Promise.withResolvers<void>();
  const server = createServer(async ({ url }, response) => {
    if (url === '/held.js') await promise;
    else response.setHeader('content-type', 'text/html');
    response.end(url === '/held.js' ? '' : `<script src="/held.js"></script>${APP}`);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, release };
}

// Synthetic clicks are not lost without it, so the test can only check the element.
test('a view ignores the pointer from the commit of a page to its first paint', async () => {
  const { url, release } = await serveSlowPage();
  const { page } = await openApp('a');
  const element = frame.locator('.view').last();
  const pointerEvents = () => element.evaluate((view) => getComputedStyle(view).pointerEvents);
  await expect.poll(pointerEvents).toBe('auto');
  const loaded = page.load(url);
  await expect.poll(pointerEvents).toBe('none');
  release();
  await loaded;
  await expect.poll(pointerEvents).toBe('auto');
});

// The browser does so in the moment before the rule above takes effect.
test('a click that is delivered to the compositor reaches its page', async () => {
  const before = await window.page.run<number>('clicks');
  await frame
    .locator('.view')
    .first()
    .evaluate((view) => {
      const place = { clientX: 50, clientY: 50, detail: 1 };
      for (const type of ['mousedown', 'mouseup']) view.dispatchEvent(new MouseEvent(type, place));
    });
  await expect.poll(() => window.page.run('clicks')).toBe(before + 1);
});

test('the window shows through a new view until its page draws', async () => {
  const { url, release } = await serveSlowPage();
  const view = desktop.createView();
  views.push(view);
  window.addView(view);
  view.setBounds(BOUNDS);
  const committed = next(view.page, 'navigated');
  const loaded = view.page.load(url);
  await committed;
  await diagonal(250).toEqual([GREEN]);
  release();
  await loaded;
  await diagonal(250).toEqual([RED]);
});

test('a parked view takes screenshots and input, and the keyboard stays with the user', async () => {
  const view = await openApp('a', { isShown: false });
  const { page } = view;
  const release = view.park();
  expect(await coloursAt(frame, await page.capture(), [[500, 500]])).toEqual({
    colours: [RED],
    size: [1280, 800],
  });

  await frame.mouse.click(20, 10);
  await page.debugger.attach();
  await page.withFocus(async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await page.debugger.send('Input.dispatchMouseEvent', {
        type,
        x: 20,
        y: 10,
        button: 'left',
        clickCount: 1,
      });
    }
    await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' });
  });
  await frame.keyboard.type('u');
  await expect
    .poll(() => Promise.all([page, window.page].map((one) => one.run('field.value'))))
    .toEqual(['a', 'u']);
  await diagonal(200).toEqual([GREEN]);
  release();
  await expect.poll(() => frame.locator('controlledframe:visible').count()).toBe(1);
});

test('a hidden view gives up the focus, and Tab does not enter it', async () => {
  const [hidden, parked] = [await openApp('a'), await openApp('b', { isShown: false })];
  parked.park();
  hidden.page.focus();
  const focusedState = () =>
    frame.evaluate(() => (document.activeElement as HTMLElement).dataset.state);
  await expect
    .poll(() => frame.evaluate(() => (document.activeElement as HTMLElement).style.zIndex))
    .toBe('1');
  hidden.setVisible(false);
  await expect
    .poll(() => frame.evaluate(() => (document.activeElement as HTMLElement).style.zIndex))
    .toBe('0');
  for (let i = 0; i < 6; i++) {
    await frame.keyboard.press('Tab');
    expect(['shown', undefined]).toContain(await focusedState());
  }
  expect(await parked.page.run('document.activeElement.tagName')).toBe('BODY');
});

test('dialogs show only for visible pages, and close with whatever ends them', async () => {
  const hidden = await openApp('a', { isShown: false });
  expect(await hidden.page.run("[alert('a'), confirm('b'), prompt('c')].map(String)")).toEqual([
    'undefined',
    'false',
    'null',
  ]);

  const view = await openApp('b');
  const { page } = view;
  const box = frame.getByRole('dialog');
  page.nameDialogs(() => 'Diary');
  const name = page.run("prompt('Name?', 'Ada')");
  await box.getByText('Diary says').waitFor();
  // The dialog belongs to the page, so it covers no more and leaves with it.
  const covered = await frame.locator('.page-cover').boundingBox();
  expect(covered).toEqual(await frame.locator('.view[data-state=shown]').last().boundingBox());
  view.setVisible(false);
  await box.waitFor({ state: 'hidden' });
  view.setVisible(true);
  await box.getByRole('button', { name: 'OK' }).click();
  expect(await name).toBe('Ada');

  await page.debugger.attach();
  await page.debugger.send('Page.enable');
  const confirmed = page.run("confirm('Sure?')");
  await box.waitFor();
  await page.debugger.send('Page.handleJavaScriptDialog', { accept: true });
  expect(await confirmed).toBe(true);
  await box.waitFor({ state: 'detached' });

  const flood = page.run("for (let i = 0; i < 20; i++) alert('Again')");
  await box.getByRole('checkbox').check();
  await box.getByRole('button', { name: 'OK' }).click();
  await flood;

  await page.reload();
  for (const leave of [() => page.reload(), () => page.load('kivostrell://apps/b/next.html')]) {
    page.run("alert('Stay'); alert('Stay')").catch(() => {});
    await box.waitFor();
    await leave();
    await box.waitFor({ state: 'detached' });
  }
  page.run("alert('Stay')").catch(() => {});
  await box.waitFor();
  const replaced = expect(page.reload()).rejects.toThrow('ERR_ABORTED');
  await page.load('kivostrell://apps/a/index.html');
  await replaced;
  page.run("alert('Bye')").catch(() => {});
  await box.waitFor();
  page.destroy();
  await box.waitFor({ state: 'detached' });
});

test('a held dialog of a hidden page waits for the debugger, or for the release', async () => {
  const { page } = await openApp('a', { isShown: false });
  await page.debugger.attach();
  await page.debugger.send('Page.enable');
  const nextDialog = () =>
    new Promise<void>((resolve) =>
      page.debugger.on('message', ({ method }) => method.endsWith('DialogOpening') && resolve()),
    );
  const release = page.holdDialogs();
  const answers = page.run('[confirm("first"), confirm("second")]');
  await nextDialog();
  const second = nextDialog();
  await page.debugger.send('Page.handleJavaScriptDialog', { accept: true });
  await second;
  release();
  expect(await answers).toEqual([true, false]);
});

test('a locked page gets no keys and no clicks from the user, but synthetic clicks', async () => {
  const { page } = await openApp('a');
  await page.run(`seen = [];
    for (const type of ['click', 'keydown']) addEventListener(type, () => seen.push(type))`);
  const unlock = page.lockInput();
  await frame.locator('.view[style*="pointer-events: none"]').waitFor();
  await page.withFocus(async () => {
    await page.sendInput({ type: 'click', x: 50, y: 200 });
    await page.sendInput({ type: 'key', key: 'End' });
    unlock();
    await page.run('0');
    await page.sendInput({ type: 'key', key: 'End' });
  });
  expect(await page.run('seen')).toEqual(['click', 'keydown']);
});

test("an app that stops its events does not bring up the browser's own menus and windows", async () => {
  const { page } = await openApp('a');
  await page.run(`seen = {};
    const init = { bubbles: true, cancelable: true, ctrlKey: true };
    for (const type of ['keydown', 'contextmenu', 'wheel']) field.addEventListener(type, (event) => {
      // The end of another event must not be taken for that of this one.
      document.body.dispatchEvent(new MouseEvent(type, init));
      event.stopPropagation();
      const isLeftToApp = !event.defaultPrevented;
      setTimeout(() => (seen[type] = isLeftToApp && event.defaultPrevented));
    });
    field.dispatchEvent(new MouseEvent('contextmenu', init));
    field.dispatchEvent(new WheelEvent('wheel', init));
    field.focus()`);
  await page.withFocus(() => page.sendInput({ type: 'key', key: 'F5' }));
  const seen = { keydown: true, contextmenu: true, wheel: true };
  await expect.poll(() => page.run('seen')).toEqual(seen);
});

test('a page prints to PDF in the requested format', async () => {
  const { page } = await openApp('a');
  const pdf = Buffer.from(await page.printToPdf({ pageSize: 'Letter', landscape: true }));
  expect(pdf.toString('latin1')).toMatch(/^%PDF.*MediaBox \[0 0 792 612\]/s);
});

test('the session decides permissions, and learns which page asks', async () => {
  const [allowed, denied] = [await openApp('allowed'), await openApp('denied')];
  const asked = new Set<string>();
  desktop.defaultSession.handlePermissions(({ page, permission, url }) => {
    asked.add(`${permission} ${url}`);
    return page === allowed.page;
  });
  const cases = [
    ['media', 'navigator.mediaDevices.getUserMedia({ video: true })'],
    ['media', 'navigator.mediaDevices.getUserMedia({ audio: true })'],
    ['geolocation', 'new Promise((ok, no) => navigator.geolocation.getCurrentPosition(ok, no))'],
    ['clipboard-write', "navigator.clipboard.writeText('copied')"],
    ['clipboard-read', 'navigator.clipboard.readText()'],
    // The page enters full-screen mode at once, and is thrown out again if the session refuses.
    [
      'fullscreen',
      `document.body.requestFullscreen().then(async () => {
        while (document.fullscreenElement && innerWidth === ${BOUNDS.width})
          await new Promise(requestAnimationFrame);
        await document.exitFullscreen();
      })`,
    ],
  ];
  for (const { page } of [allowed, denied]) {
    await page.debugger.attach();
    await page.debugger.send('Emulation.setGeolocationOverride', {
      latitude: 1,
      longitude: 2,
      accuracy: 1,
    });
    for (const [permission, script] of cases) {
      asked.clear();
      const isGranted = await page.withFocus(() =>
        page.run(`${script}.then(() => true, () => false)`, { asUser: true }),
      );
      expect
        .soft([isGranted, ...asked], script)
        .toEqual([page === allowed.page, `${permission} ${page.url}`]);
    }
  }
  expect(await desktop.clipboard.readText()).toBe('copied');
});

test('a page that asks for a right as it is closed leaves the window alone', async () => {
  const { page } = await openApp('a');
  // The request comes while a busy window is about to remove the page.
  const ask = 'navigator.geolocation.getCurrentPosition(() => {}, () => {})';
  await page.run(`void setTimeout(() => ${ask}, 300)`);
  const remove = JSON.stringify({ do: 'remove-view', id: page.id });
  await frame.evaluate(
    `{ const end = performance.now() + 1500; while (performance.now() < end); run(${remove}); }`,
  );
  // Fails if the window's own page crashes meanwhile.
  await frame.evaluate('new Promise((done) => setTimeout(done, 1000))');
});

test('a question that nobody has clicked for shows in front of a full-screen page', async () => {
  const { page } = await openApp('a');
  desktop.defaultSession.handlePermissions(() => true);
  const width = () => page.run<number>('innerWidth');
  await page.withFocus(() => page.run('document.body.requestFullscreen()', { asUser: true }));
  await expect.poll(width).toBeGreaterThan(BOUNDS.width);
  const answer = desktop.dialogs.message({ message: 'Allow it?' });
  await expect.poll(width).toBe(BOUNDS.width);
  await frame.getByRole('button', { name: 'OK' }).click();
  await answer;
});

test('a window that a page opens makes no request unless it is adopted', async () => {
  const requests: string[] = [];
  const server = createServer(({ method, url }, response) => {
    requests.push(`${method} ${url}`);
    response.setHeader('content-type', 'text/html').end('<link rel="icon" href="data:,">');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { page } = await openApp('a');
  const post = (path: string) =>
    page.run(`{ const form = document.createElement('form');
      Object.assign(form, { method: 'post', action: '${site}${path}', target: '_blank' });
      document.body.append(form); form.submit() }`);
  const refused = new Promise((resolve) => page.handlePopup(({ url }) => resolve(url)));
  await post('/refused');
  expect(await refused).toBe(`${site}/refused`);

  const adopted = new Promise<View>((resolve) =>
    page.handlePopup((request) => resolve(request.open({ keepsOpener: false }))),
  );
  await post('/adopted');
  const view = await adopted;
  views.push(view);
  window.addView(view);
  await next(view.page, 'loaded');
  expect(requests).toEqual(['POST /adopted']);

  const closed = new Promise<void>((resolve) =>
    page.handlePopup((request) => {
      request.open({ keepsOpener: false }).page.destroy();
      resolve();
    }),
  );
  await post('/closed');
  await closed;
  const targets = await browser.newBrowserCDPSession();
  const listOpened = async () => {
    const { targetInfos } = await targets.send('Target.getTargets');
    return targetInfos.flatMap(({ openerId, url }) => (openerId ? url : []));
  };
  // Closed before it was shown, it leaves no page behind in the browser.
  await expect.poll(listOpened).toEqual([`${site}/adopted`]);
});

test('a failed sub-frame is reported as such', async () => {
  const { page } = await openApp('a');
  const failed = next(page, 'load-failed');
  await page.run(`document.body.innerHTML = '<iframe src="https://127.0.0.1:9/"></iframe>'`);
  expect(await failed).toEqual({
    url: 'https://127.0.0.1:9/',
    code: 'ERR_UNSAFE_PORT',
    isTopFrame: false,
  });
});

test('a sub-frame whose connection was dropped is loaded again', async () => {
  const isShell = (one: TestPage) => one.url().includes('//shell.');
  const shell = browser.contexts()[0]?.pages().find(isShell) as TestPage;
  await shell.route('**/framed', (route) => route.abort('connectionreset'), { times: 1 });
  const failed = next(window.page, 'load-failed');
  await window.page.run(`{
    const frame = document.createElement('iframe');
    frame.src = '/framed';
    document.body.append(frame);
  }`);
  expect(await failed).toMatchObject({ code: 'ERR_CONNECTION_RESET', isTopFrame: false });
  await frame
    .locator('controlledframe')
    .first()
    .evaluate((view, url) => {
      const facts = { isTopLevel: false, url, reason: 'ERR_CERT_VERIFIER_CHANGED' };
      view.dispatchEvent(Object.assign(new Event('loadabort'), facts));
    }, new URL('/framed', shell.url()).href);
  const hasLoaded = () => shell.frameLocator('iframe').locator('#field').count();
  await expect.poll(hasLoaded).toBe(1);
  await window.page.run(`document.querySelector('iframe').remove()`);
});

test('a view keeps its state in another window, and outlives that window once removed', async () => {
  const view = await openApp('a');
  const { page } = view;
  await expect.poll(() => page.run("document.querySelector('textarea') !== null")).toBe(true);
  const controls =
    "const [text, box, list, late] = document.querySelectorAll('input, select, textarea')";
  const inField = async (control: string, act: () => Promise<void>) => {
    await page.run(`{ ${controls}; ${control}.focus() }`);
    await page.withFocus(act);
  };
  await inField('text', () => page.insertText('typed'));
  await inField('box', () => page.sendInput({ type: 'key', key: 'Space' }));
  await inField('list', () => page.sendInput({ type: 'key', key: 'ArrowDown' }));
  await inField('late', () => page.insertText('late'));
  await page.run(`{
    sessionStorage.note = 'kept'; history.pushState({ step: 2 }, '', '?q#place'); scrollTo(0, 700); }`);
  const read = () =>
    page
      .run(`{ ${controls};
      [location.search + location.hash, ...atStart, text.value, box.checked, list.value, late?.value, scrollY] }`)
      .catch(String);
  const state = ['?q#place', 'kept', { step: 2 }, 'typed', true, 'b', 'late', 700];

  const closeAsUser = (one: DesktopWindow) => (one as Window).compositor.command('Page.close');
  for (const close of [(one: DesktopWindow) => one.close(), closeAsUser]) {
    // It must not keep the state from being read.
    page.run("alert('Hi')").catch(() => {});
    await expect.poll(() => page.openDialog).toBeDefined();
    const second = desktop.createWindow({});
    second.addView(view);
    await next(page, 'loaded');
    await expect.poll(read).toEqual(state);

    second.on('close', () => second.removeView(view));
    await Promise.all([next(page, 'loaded'), close(second)]);
    await expect.poll(read).toEqual(state);
    window.addView(view);
    await diagonal(200).toEqual([RED]);
  }

  await page.run("sessionStorage.note = 'newer'");
  await page.reload();
  expect(await page.run('atStart[0]')).toBe('newer');
});

/** Each load of the page gets what `html` returns then. */
async function openHtml(id: string, html: () => string) {
  const session = desktop.session(id);
  const headers = { 'content-type': 'text/html' };
  session.handleScheme('kivostrell', () => new Response(html(), { headers }));
  const view = desktop.createView({ session });
  views.push(view);
  window.addView(view);
  view.setBounds(BOUNDS);
  await view.page.load(`kivostrell://apps/${id}/`);
  return view.page;
}

test('text comes back into its field in another version of the page, also without an id', async () => {
  let html = `<input><input placeholder="Title"><input value="Untitled"><textarea>Dear</textarea>
    <p contenteditable>Hello</p><input name="fax"><input aria-label="City">`;
  const page = await openHtml('a', () => html);
  const fields = "[...document.querySelectorAll('input, textarea, [contenteditable]')]";
  const read = () => page.run<string[]>(`${fields}.map((one) => one.value ?? one.innerText)`);
  for (let index = 0; index < 7; index++) {
    const enter = async () => {
      await page.run(`${fields}[${index}].focus()`);
      await page.withFocus(() => page.insertText('x'));
      return (await read())[index];
    };
    // The text can come while a busy window is still moving the focus.
    await expect.poll(enter).toContain('x');
  }
  const typed = await read();

  // It is at work at that moment.
  page.run('{ const end = Date.now() + 4000; while (Date.now() < end); }').catch(() => {});
  const state = (await page.readState()) as PageState;
  html = `<h2>New</h2><div><input></div><input placeholder="Your title"><input value="Untitled">
    <label>Note <textarea>Dear</textarea></label><p contenteditable>Hello</p><input name="phone">
    <input aria-label="City" value="Rome">`;
  page.restoreState({ ...state, isOfOlderPage: true });
  await page.load('kivostrell://apps/a/');
  await expect.poll(read).toEqual([...typed.slice(0, 5), '', 'Rome']);
});

test('a page that opens with another entry gets no text of the one that was open', async () => {
  // It saves as one types, as long as nothing tells it apart from its own first entry.
  const html = `<input id="title"><textarea id="text"></textarea><script>
    stored = { today: ['Walk', 'Long'], sunday: ['Soup', ''] }; day = 'today';
    open = (id) => { day = id; [title.value, text.value] = stored[id] };
    oninput = () => { stored[day] = [title.value, text.value] };
    setTimeout(open, 100, day);
  </script>`;
  const page = await openHtml('diary', () => html);
  await expect.poll(() => page.run('title.value')).toBe('Walk');
  await page.run('title.select()');
  await page.withFocus(() => page.insertText('Walk'));
  // Nobody opens another entry within the same moment.
  await page.run('new Promise((done) => setTimeout(done, 20))');
  await page.run("open('sunday'); text.focus()");
  await page.withFocus(() => page.insertText('With Ann'));

  page.restoreState((await page.readState()) as PageState);
  await page.load('kivostrell://apps/diary/');
  await expect.poll(() => page.run('title.value')).toBe('Walk');
  await page.run('new Promise((resolve) => setTimeout(resolve, 1000))');
  expect(await page.run('stored.today')).toEqual(['Walk', 'Long']);
});

test('an agent that uses a half-filled form takes nothing of it along, and gives it back', async () => {
  const html = `<form id="entry"><input name="where"><input name="note"><button>Add</button></form>
    <p><input><input><button type="button" onclick="for (const one of this.parentNode.querySelectorAll('input')) one.value = ''"></button></p>
    <input><script>
    added = [];
    entry.onsubmit = (event) => {
      event.preventDefault();
      added.push([entry.where.value, entry.note.value].join());
      // Some pages store the entry first, and render everything anew.
      setTimeout(() => { entry.innerHTML = entry.innerHTML }, 50);
    };
  </script>`;
  const page = await openHtml('trips', () => html);
  const fields = "document.querySelectorAll('input')";
  const read = () => page.run<string[]>(`[...${fields}].map((one) => one.value)`);
  const typed = ['Lis', 'with An', 'Mil', 'two li', 'Por'];
  for (const [index, text] of typed.entries()) {
    await page.run(`${fields}[${index}].focus()`);
    await page.withFocus(() => page.insertText(text));
    await expect.poll(async () => (await read())[index]).toBe(text);
  }
  const enter = (place: number) =>
    `${fields}[${place}].value = 'Rome'; ${fields}[${place}].dispatchEvent(new Event('input', { bubbles: true }))`;
  const press = (place: number) => `document.querySelectorAll('button')[${place}].click()`;
  for (const step of [enter(0), press(0), enter(0), press(0), enter(2), press(1)]) {
    await page.lendForms();
    await page.run(step);
  }
  await expect.poll(read).toEqual(typed);
  expect(await page.run('added')).toEqual(['Rome,', 'Rome,']);
});

test('a form that the page closes after an agent has used it has the text of the user when they open it again', async () => {
  const html = `<button id="open">New</button><div id="place"></div><script>
    added = [];
    document.getElementById("open").onclick = () => {
      place.innerHTML = '<form><input name="where"><input name="note"><button>Add</button></form>';
      const form = place.firstChild;
      form.onsubmit = (event) => {
        event.preventDefault();
        added.push([form.where.value, form.note.value].join());
        form.remove();
      };
      form.where.focus();
    };
  </script>`;
  const page = await openHtml('closing', () => html);
  const read = () => page.run("[...document.querySelectorAll('input')].map((one) => one.value)");
  const reopen = "document.getElementById('open').click()";
  await page.run(reopen);
  await page.withFocus(() => page.insertText('Lis'));
  await expect.poll(read).toEqual(['Lis', '']);
  const enter = `{ const [field] = document.querySelectorAll('input');
    field.value = 'Rome'; field.dispatchEvent(new Event('input', { bubbles: true })) }`;
  const submit = "document.querySelector('form button').click()";
  for (const step of [enter, submit, reopen, enter, submit]) {
    await page.lendForms();
    await page.run(step);
  }
  expect(await page.run('added')).toEqual(['Rome,', 'Rome,']);
  await sleep(1000);
  await page.run(reopen);
  // For some seconds, the agent may still be at its last step.
  const enterForm =
    "{ const [field] = document.querySelectorAll('input'); field.blur(); field.focus() }";
  await expect
    .poll(() => page.withFocus(() => page.run(enterForm)).then(read))
    .toEqual(['Lis', '']);
});

test('a hidden window loads its page, and opens in the requested state when shown', async () => {
  for (const [url, isMaximized] of [
    ['kivostrell://shell/', true],
    ['http://127.0.0.1:9/', false],
  ] as const) {
    const hidden = desktop.createWindow({ isHidden: true, isMaximized });
    hidden.page.load(url).catch(() => {});
    await new Promise((resolve) => hidden.once('ready-to-show', resolve));
    const readState = async () => {
      const { browser } = (await launch.browser).connection;
      const { targetId } = (hidden as Window).compositor;
      return (await browser.send('Browser.getWindowForTarget', { targetId })).bounds.windowState;
    };
    expect(await readState(), url).toBe('minimized');
    await hidden.show();
    await expect.poll(readState).toBe(isMaximized ? 'maximized' : 'normal');
    await hidden.close();
  }
});

test('a window works although its compositor page has loaded before the debugger is set up', async () => {
  const { open } = Compositor.prototype;
  const spy = vi.spyOn(Compositor.prototype, 'open');
  onTestFinished(() => spy.mockRestore());
  spy.mockImplementation(async function (this: Compositor, session, targets) {
    const expression = "document.querySelector('#stage') && document.readyState";
    const readState = () => session.send('Runtime.evaluate', { expression });
    await expect.poll(readState).toMatchObject({ result: { value: 'complete' } });
    open.call(this, session, targets);
  });
  const late = desktop.createWindow({});
  await late.page.load('kivostrell://shell/');
  const onClose = vi.fn();
  late.on('close', onClose);
  await late.close();
  expect(onClose).toHaveBeenCalledOnce();
});

test('a window that answers its user by closing itself, as a quit does, counts as closing', async () => {
  const other = desktop.createWindow({}) as Window;
  await other.page.load('kivostrell://shell/');
  const isClosing = new Promise((resolve) => {
    other.once('close', (request) => {
      request.cancel();
      void other.close();
      queueMicrotask(() => resolve(other.isClosing));
    });
  });
  const closed = new Promise((resolve) => other.once('closed', resolve));
  other.compositor.command('Page.close').catch(() => {});
  expect(await isClosing).toBe(true);
  await closed;
});

test('the browser outlives a window that closes while a view is being created in it', async () => {
  for (let round = 0; round < 10; round++) {
    const other = desktop.createWindow({});
    await other.page.load('kivostrell://shell/');
    const view = desktop.createView();
    other.addView(view);
    view.page.load('kivostrell://apps/late/index.html').catch(() => {});
    await new Promise(setImmediate);
    await other.close();
  }
  expect(await window.page.run('location.host')).toContain('shell');
});

test('a debugger that attaches while views are being created does not mix up their pages', async () => {
  const { page } = await openApp('inspected');
  const ids = ['first', 'second', 'third'];
  const opening = Promise.all(ids.map((id) => openApp(id)));
  await page.debugger.attach();
  const pages = [page, ...(await opening).map((view) => view.page)];
  const paths = await Promise.all(pages.map((one) => one.run('location.pathname')));
  expect(paths).toEqual(['inspected', ...ids].map((id) => `/${id}/index.html`));
});
