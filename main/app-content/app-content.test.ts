// The pages run in a real headless browser.
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Desktop, type Page, startDesktop } from '@kivostrell/desktop-runtime';
import { findBrowser } from '@kivostrell/desktop-runtime/browser/find-browser';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SHARED_LIBRARY_REGISTRY } from '../../contracts/shared-libs/registry.ts';
import { buildRuntimeBindings } from '../../contracts/shared-libs/runtime-bindings.ts';
import { getAppPermissions } from '../app-access/permission-store.ts';
import { normalizeCapabilities } from '../app-views/app-manifest.ts';
import { isPermitted } from '../app-views/permissions.ts';
import { getUserDataDir } from '../core/paths.ts';
import { leadToEntryPage } from '../install/staging.ts';
import { handleAppContentRequest, serveAppContent } from './app-content.ts';
import { APP_CONTENT_SCHEMES } from './schemes.ts';

const notes = 'app.local.notes';
const other = 'app.local.other';
let desktop: Desktop;
let page: Page;

function write(appId: string, path: string, content: string | Uint8Array): string {
  const file = join(getUserDataDir(), 'apps', appId, 'branch', path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

beforeAll(async () => {
  const shared_libs = Object.keys(SHARED_LIBRARY_REGISTRY);
  write(notes, 'manifest.json', JSON.stringify({ schema_version: 2, shared_libs }));
  write(
    notes,
    'index.html',
    `<!doctype html><html lang="en"><head><title>Notes</title></head><body>
      <script>initState({ count: 1 })</script><script src="js/a%20b.js"></script></body></html>`,
  );
  write(notes, 'js/a b.js', 'window.own = typeof Chart + typeof jsPDF + state.count');
  write(other, 'index.html', 'other');
  const secret = write(other, 'secret.js', 'window.stolen = 1');
  symlinkSync(secret, join(getUserDataDir(), 'apps', notes, 'branch', 'link.js'));

  const browserPath = join(getUserDataDir(), 'browser');
  const script = `#!/bin/sh\nexec "${findBrowser()}" --use-fake-device-for-media-stream "$@"`;
  writeFileSync(browserPath, script, { mode: 0o755 });
  desktop = startDesktop({
    name: 'Test',
    browserPath,
    profileFolder: join(getUserDataDir(), 'profile'),
    schemes: APP_CONTENT_SCHEMES,
    headless: true,
    exit: () => {},
    messages: { call: () => undefined, send: () => undefined },
  });
  serveAppContent(desktop.defaultSession);
  page = desktop.createWindow({}).page;
  await page.load(`kivostrell://apps/${notes}/index.html`);
});

afterAll(() => desktop?.quit());

test("an app's page comes with its libraries, its theme and its own files", async () => {
  expect(await page.run('[document.title, own]')).toEqual(['Notes', 'functionfunction1']);
  const globals = Object.values(SHARED_LIBRARY_REGISTRY).flatMap((library) => library.globals);
  expect(await page.run(`${JSON.stringify(globals)}.filter((name) => !window[name])`)).toEqual([]);
  const theme = 'getComputedStyle(document.body).getPropertyValue("--kivo-agent")';
  expect(await page.run(theme)).toBe('#008932');
});

test('libraries find the files that they load themselves', async () => {
  const text = page.run(`(async () => {
    pdfjsLib.GlobalWorkerOptions.workerSrc = '${buildRuntimeBindings().pdfWorkerUrl}';
    const written = new jsPDF();
    written.text('hello', 10, 10);
    const read = await pdfjsLib.getDocument({ data: written.output('arraybuffer') }).promise;
    return (await (await read.getPage(1)).getTextContent()).items[0].str;
  })()`);
  expect(await text).toBe('hello');
  expect(await page.run('loadPyodide().then((python) => python.runPython("2 ** 5"))')).toBe(32);
});

test("an entry page with another name is complete too, and the app's index leads there", async () => {
  const appId = 'app.local.elsewhere';
  const manifest = { schema_version: 2, id: appId, entry: 'pages/my app.html', entries: [] };
  write(appId, 'manifest.json', JSON.stringify(manifest));
  write(appId, manifest.entry, '<title>Mine</title><script>initState({ count: 2 })</script>');
  await leadToEntryPage(join(getUserDataDir(), 'apps', appId, 'branch'));
  const window = desktop.createWindow({});
  await window.page.load(`kivostrell://apps/${appId}/index.html`);
  const read = () => window.page.run('document.title + state.count').catch(() => '');
  await expect.poll(read).toBe('Mine2');
});

test("a page cannot access another app's files", async () => {
  const secret = `kivostrell://apps/${other}/secret.js`;
  const tried = await page.run(`(async () => {
    const settled = (element) => new Promise((done) => {
      element.onload = () => done('loaded');
      element.onerror = () => done('refused');
      document.head.append(element);
    });
    const script = (src) => settled(Object.assign(document.createElement('script'), { src }));
    const read = (address) => fetch(address).then((r) => r.text()).catch(() => 'refused');
    return [await script('${secret}'), await read('${secret}'), await read('link.js'), typeof stolen];
  })()`);
  expect(tried).toEqual(['refused', 'refused', '', 'undefined']);
});

test("an app's service worker answers nothing, so every load gets the app's policies", async () => {
  write(notes, 'sw.js', "onfetch = (event) => event.respondWith(new Response('mine'))");
  const [own, title] = await page.run<string[]>(`(async () => {
    const { serviceWorker } = navigator;
    await serviceWorker.register('sw.js');
    while ((await serviceWorker.getRegistrations()).length > 0) await new Promise((go) => setTimeout(go, 20));
    const read = () => fetch('js/a%20b.js').then((reply) => reply.text());
    return [await read(), document.title];
  })()`);
  expect([own?.slice(0, 10), title]).toEqual(['window.own', 'Notes']);
});

test('no URL escapes the folder that it names', async () => {
  const statusOf = async (path: string) =>
    (await handleAppContentRequest(new Request(`kivostrell://${path}`))).status;
  expect(await statusOf(`apps/${notes}/js/a%20b.js`)).toBe(200);
  const refused = [
    `apps/${notes}/link.js`,
    `apps/${notes}/../${other}/secret.js%00`,
    `apps/${notes}/..%2f..%2f${other}/branch/secret.js`,
    `apps/${notes}/%2e%2e%5c${other}`,
    `apps/${notes}/js`,
    `apps/${notes}`,
    'apps/..%2fapps/index.html',
    'apps/.../index.html',
    'libs/..%2f..%2fpackage.json',
    'libs/custom/..%2f..%2fx',
    'libs/custom/',
    'else/x',
  ];
  for (const path of refused) expect(await statusOf(path), path).toBe(404);
});

test('a large file is streamed, whole or in ranges', async () => {
  const size = 20 * 1024 * 1024;
  write(notes, 'film.mp4', Buffer.alloc(size, 'abcd'));
  const statusOf = (range?: string) =>
    handleAppContentRequest(
      new Request(`kivostrell://apps/${notes}/film.mp4`, { headers: range ? { range } : {} }),
    );
  const cases: [string, number, string, string][] = [
    ['bytes=1-3', 206, `bytes 1-3/${size}`, 'bcd'],
    ['bytes=-2', 206, `bytes ${size - 2}-${size - 1}/${size}`, 'cd'],
    [`bytes=${size - 1}-${size + 5}`, 206, `bytes ${size - 1}-${size - 1}/${size}`, 'd'],
    [`bytes=${size}-`, 416, `bytes */${size}`, ''],
  ];
  for (const [range, status, part, text] of cases) {
    const answer = await statusOf(range);
    expect([answer.status, answer.headers.get('content-range')], range).toEqual([status, part]);
    expect(await answer.text()).toBe(text);
  }

  const before = process.memoryUsage().arrayBuffers;
  const whole = (await statusOf()).body?.getReader();
  await whole?.read();
  // This round trip gives the server time to read ahead, were there no backpressure.
  await page.run('fetch("js/a%20b.js").then((answer) => answer.text())');
  expect(process.memoryUsage().arrayBuffers - before).toBeLessThan(size / 10);
  await whole?.cancel();
  const fetched = await page.run(
    `fetch('film.mp4').then((r) => r.arrayBuffer()).then((b) => b.byteLength)`,
  );
  expect(fetched).toBe(size);
});

test('an app gets the camera and the microphone separately, as it declares them', async () => {
  const appId = 'app.local.recorder';
  const cases: [declared: string[], file: string, granted: string[], off?: string][] = [
    [[], 'index.html', []],
    [['microphone'], 'index.html', ['audio']],
    [['camera'], 'second.html', ['video']],
    [['camera', 'microphone'], 'index.html', ['audio', 'video']],
    // A document without the policy header could open every device.
    [['microphone'], 'drawing.svg', []],
    [['media_capture', 'microphone'], 'index.html', ['video'], 'microphone'],
  ];
  for (const [declared, file, granted, off] of cases) {
    if (off) getAppPermissions().set(appId, off, false);
    write(appId, 'manifest.json', JSON.stringify({ schema_version: 2, capabilities: declared }));
    write(appId, file, '<svg xmlns="http://www.w3.org/2000/svg"/>');
    const entry = { appId, capabilities: normalizeCapabilities(declared) };
    desktop.defaultSession.handlePermissions((request) => isPermitted(request, entry));
    await page.load(`kivostrell://apps/${appId}/${file}`);
    const opened = await page.run(`Promise.all(['audio', 'video'].map((kind) =>
      navigator.mediaDevices.getUserMedia({ [kind]: true }).then(() => [kind], () => [])))`);
    expect((opened as string[][]).flat(), `${declared} ${file}`).toEqual(granted);
  }
});
