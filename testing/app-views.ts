// Puts apps on disk and opens them in their views, without the shell's own screens.
//
//   writeApp(desktop, 'app.local.notes', { 'index.html': '<h1>Notes</h1>' });
//   const page = await openApp(desktop, 'app.local.notes');
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { AppViewBounds } from '../contracts/ipc/app-view.ts';
import { type OpenDesktop, waitFor } from './desktop-driver.ts';

type Home = Pick<OpenDesktop, 'userData'>;

export const APP_BOUNDS: AppViewBounds = { x: 300, y: 60, width: 800, height: 600 };

/** Writes files into the app's branch copy, with a version 2 manifest that `manifest` extends. */
export function writeApp(
  home: Home,
  appId: string,
  files: Record<string, string | Uint8Array>,
  manifest: Record<string, unknown> = {},
): void {
  const defaults = { id: appId, version: '1.0.0', name: appId, entry: 'index.html', entries: [] };
  const manifestText = JSON.stringify({ schema_version: 2, ...defaults, ...manifest });
  for (const [path, content] of Object.entries({ 'manifest.json': manifestText, ...files })) {
    const file = join(branchOf(home, appId), path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  // Without a record, the next start would take this for an older layout and add a main copy.
  const metaPath = join(branchOf(home, appId), '..', 'meta.json');
  const meta = { schemaVersion: 1, hasMain: false, branchCreatedAt: new Date().toISOString() };
  if (!existsSync(metaPath)) writeFileSync(metaPath, JSON.stringify(meta));
}

/** The user's yes to rights that a declaration alone doesn't give, as an import dialog gets it. */
export async function allowRights(
  { call }: Pick<OpenDesktop, 'call'>,
  appId: string,
  ...rights: string[]
): Promise<void> {
  for (const right of rights) await call('appPermissionsSet', appId, right, true);
}

export function readAppManifest(home: Home, appId: string): object {
  return JSON.parse(readFileSync(join(branchOf(home, appId), 'manifest.json'), 'utf8'));
}

/** Selects and loads the app as the shell does, and returns the reply of the load. */
export async function loadApp(desktop: OpenDesktop, appId: string, bounds = APP_BOUNDS) {
  await desktop.call('appViewSetMainSurfaceIntent', appId);
  const manifest = readAppManifest(desktop, appId);
  const options = { revealDuringLoad: true, appRevision: 1 };
  return desktop.call('appViewLoad', appId, '', bounds, manifest, 'en', { mode: 'dark' }, options);
}

/** Shows the app in the main slot. Its page has loaded and was sent its context. */
export async function openApp(desktop: OpenDesktop, appId: string, bounds = APP_BOUNDS) {
  const reply = (await loadApp(desktop, appId, bounds)) as { ok: boolean; error?: string };
  if (!reply.ok) throw new Error(`${appId} did not load: ${reply.error}`);
  return findAppPage(desktop, appId);
}

/** Waits for the page in the app's view, however the app was opened. */
export async function findAppPage(desktop: OpenDesktop, appId: string): Promise<Page> {
  const isOfApp = (page: Page) => page.url().includes(`/${appId}/`);
  const findPages = () => desktop.shell.context().pages().filter(isOfApp);
  const waitForPage = () => waitFor(desktop.program, () => findPages().at(-1), appId);
  await waitForPage();
  // A trial copy, or one that is closing, has the same address. A new app has one before its view.
  while (!(await desktop.call('appViewGetSurfaceState', appId))) await sleep(20);
  const last = await waitForPage();
  if (findPages().length === 1) return last;
  const mark = `mark${Math.random()}`;
  await desktop.call('appViewEval', appId, `window.testMark = '${mark}'`);
  for (const page of findPages()) {
    if ((await page.evaluate('window.testMark').catch(() => '')) === mark) return page;
  }
  return last;
}

const branchOf = ({ userData }: Home, appId: string) => join(userData, 'apps', appId, 'branch');

/** Records a kind of notice to the shell from now on; the returned function reads the record. */
export async function collectNotices(
  { shell }: OpenDesktop,
  subscription: 'onAppCrashed' | 'onAppAutoRecover' | 'onMcpSandboxHeartbeat',
): Promise<() => Promise<unknown[]>> {
  const list = `window.${subscription}Notices`;
  await shell.evaluate(`${list} = []; void desktopAPI.${subscription}((one) => ${list}.push(one))`);
  return () => shell.evaluate(list);
}
