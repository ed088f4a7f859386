import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { coloursAt } from '@kivostrell/desktop-runtime/test-images';
import { strToU8, zipSync } from 'fflate';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppViewBounds } from '../../contracts/ipc/app-view.ts';
import type { DesktopApi } from '../../contracts/ipc/desktop-api.ts';
import { findAccessibilityViolations } from '../accessibility.ts';
import {
  APP_BOUNDS,
  collectNotices,
  findAppPage,
  loadApp,
  openApp,
  readAppManifest,
  writeApp,
} from '../app-views.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { reloadShell } from '../reload-shell.ts';

let desktop: OpenDesktop;
let crashes: () => Promise<unknown[]>;

beforeAll(async () => {
  desktop = await openDesktop();
  crashes = await collectNotices(desktop, 'onAppCrashed');
});
afterAll(() => desktop?.close());

const stateOf = (appId: string) => desktop.call('appViewGetSurfaceState', appId);
const evaluate = (appId: string, script: string) => desktop.call('appViewEval', appId, script);
const loadHtml = (appId: string, html: string, appRevision?: number) =>
  desktop.call('appViewLoad', appId, html, APP_BOUNDS, {}, 'en', undefined, { appRevision });

/** The window's colors at points of its content, which begins below the title strip. */
async function colorsInWindow(points: [x: number, y: number][]) {
  const top = await desktop.frame.evaluate(() =>
    Math.round(document.querySelector('controlledframe')?.getBoundingClientRect().top ?? 0),
  );
  const places = points.map(([x, y]): [number, number] => [x, y + top]);
  return (await coloursAt(desktop.frame, await desktop.screenshot(), places)).colours;
}

test.each([
  [
    'follows the theme',
    'body { background: var(--kivo-bg-page); transition: 1s }',
    'dark',
    'light',
  ],
  ['is always light', 'body { background: #f5f0e8 }', 'light', 'dark'],
  ['says that it is light', ':root { color-scheme: light }', 'light', 'light'],
])(
  'the fields and the text of a page that %s suit it in the dark theme',
  async (name, styles, scheme, text) => {
    const appId = `app.local.${name.replaceAll(' ', '-')}`;
    const html = `<style>${styles}</style><textarea></textarea>`;
    writeApp(desktop, appId, { 'index.html': html });
    const page = await openApp(desktop, appId);
    await page.locator('html.dark').waitFor();
    const read = () =>
      page.evaluate(() => {
        const field = document.querySelector('textarea') ?? document.body;
        const [red = 0] = getComputedStyle(document.body).color.match(/\d+/g) ?? [];
        return [getComputedStyle(field).colorScheme, Number(red) > 128 ? 'light' : 'dark'];
      });
    await expect.poll(read).toEqual([scheme, text]);
  },
);

test('a colour of an app’s own wins over one of the dark theme with the same name', async () => {
  const appId = 'app.local.colourful';
  writeApp(desktop, appId, { 'index.html': '<style>:root { --accent: #0f766e }</style>' });
  const page = await openApp(desktop, appId);
  await page.locator('html.dark').waitFor();
  const read = "getComputedStyle(document.documentElement).getPropertyValue('--accent')";
  expect(await page.evaluate(read)).toBe('#0f766e');
});

test('a page gets its context after every load, keeps its state, and stays in its app', async () => {
  const appId = 'app.local.context';
  const html = `<h1>Hello</h1><script>
    window.seen = [];
    for (const name of ['init', 'storage-init', 'locale-request', 'theme-request']) {
      addEventListener('kivostrell:' + name, ({ detail }) => seen.push([name, detail]));
    }
    console.warn('careful');</script>`;
  writeApp(desktop, appId, { 'index.html': html });
  await desktop.shell.evaluate((id) => localStorage.setItem(`kivo-app:${id}:kv:n`, '7'), appId);
  const page = await openApp(desktop, appId);
  const seen = () => page.evaluate('Object.fromEntries(seen)');
  const context = {
    init: { locale: 'en', manifestV2: { id: appId } },
    'storage-init': { n: 7 },
    'locale-request': 'en',
    'theme-request': { mode: 'dark' },
  };
  await expect.poll(seen).toMatchObject(context);
  expect(await desktop.call('appViewWaitForPaint', appId, 20_000)).toMatchObject({ ok: true });

  await desktop.call('appViewBroadcastTheme', { mode: 'light' });
  expect(await desktop.call('appViewLaunchProbe', appId, 20_000)).toMatchObject({
    launched: true,
    bridgeConnected: true,
    errors: ['[WARN] careful'],
  });
  await expect.poll(seen).toMatchObject({ ...context, 'theme-request': { mode: 'light' } });

  await page.evaluate('window.kept = 1');
  for (const url of ['https://example.com/away', 'mailto:a@example.com?subject=Hi', 'tel:+4912']) {
    await page.evaluate(`location.href = '${url}'`);
    await expect.poll(async () => JSON.stringify(await desktop.asked())).toContain(url);
  }
  await desktop.call('appViewHide');
  expect(await stateOf(appId)).toMatchObject({ appRevision: '1', location: { kind: 'suspended' } });
  expect(await desktop.call('appViewShow', appId)).toEqual({ ok: false });
  expect(await evaluate(appId, 'kept')).toBe(1);
  await expect(evaluate(appId, 'nothing')).rejects.toThrow('eval failed: ReferenceError');
  const limits = { maxWidth: 400, maxHeight: 400 };
  // A busy computer may take longer than a screenshot may.
  const capture = () => desktop.call('appViewScreenshot', appId, limits).catch(String);
  const base64 = expect.stringMatching(/^\/9j/);
  await expect.poll(capture).toMatchObject({ base64, width: 400, height: 300 });
});

test('the last of several loads wins, and closing an app ends its loads', async () => {
  const appId = 'app.local.queue';
  await Promise.all([1, 2, 3].map((number) => loadHtml(appId, `<p>${number}</p>`, number)));
  expect(await evaluate(appId, 'document.body.innerText')).toBe('3');
  expect(await stateOf(appId)).toMatchObject({ appRevision: '3', location: { kind: 'headless' } });

  const slow = '<script>for (const end = Date.now() + 1000; Date.now() < end; );</script>';
  const loads = [loadHtml(appId, slow), loadHtml(appId, slow)];
  await desktop.call('appViewDestroy', appId);
  expect((await Promise.all(loads))[1]).toMatchObject({ ok: false });
  expect(await stateOf(appId)).toMatchObject({ location: { kind: 'destroyed' } });
});

test('a page that answers late stays in its view, which has the keyboard', async () => {
  const appId = 'app.local.late';
  writeApp(desktop, appId, { 'index.html': '<h1>Old</h1>' });
  const page = await openApp(desktop, appId);
  await page.evaluate(() => {
    setInterval(() => {
      const end = performance.now() + 1700;
      while (performance.now() < end);
    });
  });
  writeApp(desktop, appId, { 'index.html': '<h1>New</h1>' });
  await loadApp(desktop, appId);
  await page.getByText('New').waitFor();
});

test('a missing page is reported, or replaced by an error page that can reload', async () => {
  const appId = 'app.local.missing';
  writeApp(desktop, appId, {});
  expect(await loadApp(desktop, appId)).toEqual({
    ok: false,
    error: expect.stringContaining('cannot read'),
  });
  expect(await crashes()).toEqual([{ appId, reason: 'v2-index-html-missing', exitCode: -1 }]);

  expect(await loadHtml(appId, '', 5)).toEqual({ ok: true });
  await desktop.call('appViewShow', appId);
  expect(await stateOf(appId)).toMatchObject({ appRevision: null });
  const errorPage = await desktop.page('data:text/html');
  expect(await errorPage.getByRole('heading').textContent()).toBe('App could not be opened');
  expect(await findAccessibilityViolations(errorPage)).toEqual([]);
  writeApp(desktop, appId, { 'index.html': '<h1>Back</h1>' });
  await errorPage.getByRole('button', { name: 'Reload' }).click();
  await (await findAppPage(desktop, appId)).getByText('Back').waitFor();
});

test('only a page that an exception left empty is reported as crashed', async () => {
  writeApp(desktop, 'app.local.noisy', { 'index.html': '<p>Fine</p><script>boom()</script>' });
  writeApp(desktop, 'app.local.empty', { 'index.html': '<div></div><script>boom()</script>' });
  await openApp(desktop, 'app.local.noisy');
  await expect.poll(() => desktop.log('wcv-recovery.jsonl')).toContain('crash_overlay_probe');
  await openApp(desktop, 'app.local.empty');
  const reason = 'runtime_exception_empty_root_crash_overlay';
  await expect
    .poll(async () => (await crashes()).slice(1))
    .toEqual([{ appId: 'app.local.empty', reason, exitCode: 0 }]);
});

test('a download never replaces a file of the user', async () => {
  const folder = join(desktop.home, 'Downloads');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'notes.txt'), 'mine');
  const link = '<a download="notes.txt" href="data:text/plain,new">Save</a>';
  writeApp(desktop, 'app.local.saver', { 'index.html': link });
  await (await openApp(desktop, 'app.local.saver')).getByText('Save').click();
  await expect.poll(() => readFileSync(join(folder, 'notes (1).txt'), 'utf8')).toBe('new');
  expect(readFileSync(join(folder, 'notes.txt'), 'utf8')).toBe('mine');
});

test('a partition keeps its own storage, and deleting the app closes its view', async () => {
  const appId = 'app.local.browser';
  const openIn = (partition_id: string) => {
    writeApp(desktop, appId, { 'index.html': 'Browser' }, { webview_config: { partition_id } });
    return loadApp(desktop, appId);
  };
  await openIn('work');
  await evaluate(appId, 'localStorage.user = "ada"');
  await openIn('personal');
  expect(await evaluate(appId, 'localStorage.length')).toBe(0);
  await openIn('work');
  expect(await evaluate(appId, 'localStorage.user')).toBe('ada');

  await desktop.call('appHtmlDelete', appId);
  expect(await stateOf(appId)).toMatchObject({ location: { kind: 'destroyed' } });
});

test('components are verified, installed once, and served as files of the app', async () => {
  const archive = zipSync({
    'app/lib/x.js': strToU8('window.x = 42'),
    'page.html': strToU8('Own'),
  });
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const stalled = Promise.withResolvers<void>();
  const server = createServer(({ url }, response) => {
    if (url === '/stalled.zip') return stalled.resolve();
    const archiveName = url === '/stalled.json' ? 'stalled.zip' : 'assets.zip';
    const release = { url: archiveName, sha256: url === '/good.json' ? sha256 : '0'.repeat(64) };
    response.end(url === '/assets.zip' ? archive : JSON.stringify(release));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const load = (appId: string, release: string, use: object = { overlay: { source: 'app/' } }) => {
    const components = [{ id: 'assets', version: '1', manifestUrl: origin + release, ...use }];
    const manifest = { components, capabilities: ['local_network'] };
    writeApp(desktop, appId, { 'index.html': '<script src="lib/x.js"></script>' }, manifest);
    return loadApp(desktop, appId);
  };
  try {
    expect(await load('app.local.office', '/bad.json')).toMatchObject({ ok: false });
    await expect
      .poll(() => evaluate('app.local.office', 'document.body.innerText'))
      .toMatch(/could not be installed.*does not match its checksum/s);
    expect(await load('app.local.office', '/good.json')).toEqual({ ok: true });
    expect(await evaluate('app.local.office', 'x')).toBe(42);
    const abandoned = load('app.local.slow', '/stalled.json', { id: 'slow' });
    await stalled.promise;
    await desktop.call('appViewDestroy', 'app.local.slow');
    expect(await load('app.local.slow', '/good.json')).toEqual({ ok: true });
    expect(await abandoned).toMatchObject({ error: expect.stringContaining('LOAD_CANCELLED') });
  } finally {
    server.close().closeAllConnections();
  }
  expect(await load('app.local.viewer', '/good.json', { entry: 'page.html' })).toEqual({
    ok: true,
  });
  expect(await evaluate('app.local.viewer', 'document.body.innerText')).toBe('Own');
});

test('discarding edits reloads the open app from its stable copy', async () => {
  const appId = 'app.local.copies';
  writeApp(desktop, appId, { 'index.html': 'Stable' });
  const run = (action: 'mergeBranch' | 'discardBranch') =>
    desktop.shell.evaluate(`desktopAPI.appBranch.${action}('${appId}')`);
  expect(await run('mergeBranch')).toMatchObject({ ok: true });
  rmSync(join(desktop.userData, 'apps', appId, 'branch', 'index.html'));
  writeApp(desktop, appId, { 'index.html': 'Edited' });
  await loadHtml(appId, 'Edited');
  expect(await run('discardBranch')).toMatchObject({ ok: true, reloadedWebContents: 1 });
  expect(await evaluate(appId, 'document.body.innerText')).toBe('Stable');
  // The shell still holds the page of the copy that was shown before.
  await desktop.call('appViewDestroy', appId);
  await loadHtml(appId, 'Edited');
  expect(await evaluate(appId, 'document.body.innerText')).toBe('Stable');
});

test('200 rapid switches end with the right app in the right place', async () => {
  const colors = ['255 0 0', '0 255 0', '0 0 255', '255 255 0', '255 0 255'];
  const apps = colors.map((color, index) => {
    const appId = `app.local.switch-${index}`;
    const busy = `for (const end = Date.now() + ${index * 150}; Date.now() < end; );`;
    const html = `<style>html, body { background: rgb(${color}) !important }</style><script>${busy}</script>`;
    writeApp(desktop, appId, { 'index.html': html });
    return { appId, color, manifest: readAppManifest(desktop, appId) };
  });
  const rounds = [
    { zoom: 1, last: 4, bounds: { x: 260, y: 40, width: 700, height: 500 } },
    { zoom: 1.5, last: 2, bounds: { x: 200, y: 100, width: 400, height: 300 } },
  ];
  for (const { zoom, last, bounds } of rounds) {
    await desktop.call('zoomInit', Math.log(zoom) / Math.log(1.2));
    await desktop.shell.evaluate(switchRapidly, { apps, last, bounds });

    const { appId, color } = apps[last] as (typeof apps)[number];
    const [left, top] = [bounds.x * zoom, bounds.y * zoom];
    const [right, bottom] = [left + bounds.width * zoom, top + bounds.height * zoom];
    const corners = (inset: number): [number, number][] => [
      [left + inset, top + inset],
      [right - inset, bottom - inset],
    ];
    await expect.poll(() => colorsInWindow(corners(2))).toEqual([color, color]);
    for (const outside of await colorsInWindow(corners(-2))) expect(colors).not.toContain(outside);
    await desktop.call('appViewReload', appId);
    await expect.poll(() => evaluate(appId, 'innerWidth')).toBe(bounds.width);

    const hole = { x: bounds.x, y: bounds.y, width: 20, height: 20 };
    await desktop.call('appViewSetOverlays', { hasModal: false, holes: [hole] });
    await expect
      .poll(() => colorsInWindow(corners(12)))
      .toEqual([expect.not.stringMatching(color), color]);
    await desktop.call('appViewSetOverlays', { hasModal: false, holes: [] });
  }
});

/** Runs in the shell. Nothing waits for a load, and the slot is resized after the last switch. */
async function switchRapidly(plan: {
  apps: { appId: string; manifest: object }[];
  last: number;
  bounds: AppViewBounds;
}) {
  const api = (globalThis as unknown as { desktopAPI: Required<DesktopApi> }).desktopAPI;
  const oldBounds = { x: 10, y: 10, width: 300, height: 200 };
  const loads = [];
  let appId = '';
  for (let left = 199; left >= 0; left--) {
    const app = plan.apps[(plan.last + left * 3) % plan.apps.length] as (typeof plan.apps)[number];
    appId = app.appId;
    if (left % 41 === 0) await api.appViewDestroy(appId);
    await api.appViewSetMainSurfaceIntent(appId);
    const { ok } = await api.appViewSelectMainSurface(appId, oldBounds, { expectedAppId: appId });
    if (ok) continue;
    const options = { revealDuringLoad: true };
    loads.push(api.appViewLoad(appId, '', oldBounds, app.manifest, 'en', undefined, options));
  }
  await api.appViewSetBounds(appId, plan.bounds);
  await Promise.all(loads);
}

test('a menu over an app whose load has not ended yet shows the app, not the loading card', async () => {
  const { shell } = desktop;
  const appId = 'app.local.busy';
  // Busy from its first frame on, so that nobody can tell yet whether it has painted.
  const work = 'setTimeout(() => { for (const end = Date.now() + 5000; Date.now() < end; ); }, 50)';
  const html = `<h1>Busy</h1><script>requestAnimationFrame(() => ${work})</script>`;
  writeApp(desktop, appId, { 'index.html': html });
  // The app list is read when the shell loads.
  await reloadShell(shell);
  const row = shell.locator(`[data-app="${appId}"]`);
  await row.click();
  const card = shell.locator(`[data-view-slot="${appId}"] [role="status"]`);
  await card.waitFor();
  await row.click({ button: 'right' });
  await shell.locator('body[data-above-view]').waitFor();
  expect(await card.isVisible()).toBe(false);
  await shell.keyboard.press('Escape');
});
