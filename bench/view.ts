// An app opened through the view manager, with its bridge and page additions, against a bare view
// of the runtime that shows the same file: the time to first paint, and the memory of twenty.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Desktop, type Page, startDesktop } from '@kivostrell/desktop-runtime';
import { serveAppContent } from '../main/app-content/app-content.ts';
import { APP_CONTENT_SCHEMES } from '../main/app-content/schemes.ts';
import { resolveAppDir } from '../main/app-home/app-paths.ts';
import { initAppViewManager } from '../main/app-views/manager.ts';
import { setDesktop } from '../main/core/desktop.ts';
import { setMainWindow } from '../main/core/main-window.ts';
import { SHELL_PAGE, SHELL_SCHEME } from '../main/core/shell-address.ts';
import { connectSubsystems } from '../main/wiring.ts';
import { APP_BOUNDS, readAppManifest, writeApp } from '../testing/app-views.ts';
import { type BenchmarkResult, compare } from './compare.ts';
import { inTemporaryFolder } from './sample-app.ts';

type Open = (appId: string) => Promise<{ page: Page; close(): void }>;

const appIds = Array.from({ length: 20 }, (_, index) => `app.local.bench-${index}`);
const html = `<!doctype html><h1>Notes</h1><ul>${'<li>A note</li>'.repeat(50)}</ul>`;
const settleMs = 1000;
const firstPaintTime = `new Promise((resolve) => new PerformanceObserver((list) => {
  const [paint] = list.getEntriesByName('first-contentful-paint');
  if (paint) resolve(performance.timeOrigin + paint.startTime);
}).observe({ type: 'paint', buffered: true }))`;

export default function measureViews(): Promise<BenchmarkResult> {
  return inTemporaryFolder(async (userData) => {
    for (const appId of appIds) writeApp({ userData }, appId, { 'index.html': html });
    const { desktop, openOurs, openBare } = await startBenchDesktop(userData);
    try {
      const paint = await compare(
        () => timeFirstPaint(openOurs),
        () => timeFirstPaint(openBare),
        'ms to first paint',
      );
      const memory = await compare(
        () => measureMemory(desktop, openOurs),
        () => measureMemory(desktop, openBare),
        `MB for ${appIds.length} apps`,
        3,
      );
      const ratios = `first paint ${paint.ratio.toFixed(2)}, memory ${memory.ratio.toFixed(2)}`;
      const details = [...paint.details, ...memory.details, ratios];
      return { goal: 1.3, ratio: Math.max(paint.ratio, memory.ratio), details };
    } finally {
      await desktop.quit();
    }
  });
}

async function startBenchDesktop(userData: string) {
  const desktop = startDesktop({
    name: 'Benchmark',
    profileFolder: join(userData, 'profile'),
    schemes: [...APP_CONTENT_SCHEMES, SHELL_SCHEME, { name: 'bare', foldersApart: ['apps'] }],
    headless: true,
    exit: () => {},
    messages: { call: () => undefined, send: () => {} },
  });
  setDesktop(desktop);
  connectSubsystems();
  const session = desktop.defaultSession;
  const headers = { 'content-type': 'text/html' };
  serveAppContent(session);
  session.handleScheme(SHELL_SCHEME, () => new Response('', { headers }));
  session.handleScheme('bare', async ({ url }) => {
    const [, appId = ''] = new URL(url).pathname.split('/');
    return new Response(await readFile(join(resolveAppDir(appId), 'index.html')), { headers });
  });
  const window = desktop.createWindow({ bounds: { width: 1280, height: 820 } });
  setMainWindow(window);
  await window.page.load(SHELL_PAGE);
  const manager = initAppViewManager(window);

  const openOurs: Open = async (appId) => {
    const manifest = { ...readAppManifest({ userData }, appId) };
    const context = { manifest, locale: 'en', theme: { mode: 'dark' } };
    manager.surfaces.setMainSurfaceIntent(appId);
    await manager.loadApp({
      appId,
      html: '',
      bounds: APP_BOUNDS,
      revealDuringLoad: true,
      ...context,
    });
    const { page } = await manager.ensureAppLoaded(appId);
    return { page, close: () => manager.destroyView(appId) };
  };
  const openBare: Open = async (appId) => {
    for (const shown of window.views) window.removeView(shown);
    const view = desktop.createView();
    view.setBounds(APP_BOUNDS);
    window.addView(view);
    await view.page.load(`bare://apps/${appId}/index.html`);
    return { page: view.page, close: () => view.destroy() };
  };
  return { desktop, openOurs, openBare };
}

async function timeFirstPaint(open: Open): Promise<number> {
  await sleep(settleMs / 4);
  const start = Date.now();
  const { page, close } = await open(appIds[0] as string);
  const paintedAt = await page.run<number>(firstPaintTime);
  close();
  return paintedAt - start;
}

/** What the open apps add to the browser's processes. */
async function measureMemory(desktop: Desktop, open: Open): Promise<number> {
  const megabytes = async () => {
    await sleep(settleMs);
    const processes = await desktop.processes();
    return processes.reduce((sum, { memoryBytes }) => sum + memoryBytes, 0) / 2 ** 20;
  };
  const before = await megabytes();
  const opened = [];
  for (const appId of appIds) {
    const app = await open(appId);
    await app.page.run(firstPaintTime);
    opened.push(app);
  }
  const after = await megabytes();
  for (const { close } of opened) close();
  return after - before;
}
