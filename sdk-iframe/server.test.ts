import { existsSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { type IncomingHttpHeaders, request } from 'node:http';
import { dirname, join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { isProcessAlive } from '@kivostrell/node-kit/process-tree';
import { expect, test } from 'vitest';
import { previewHostname, previewUrl } from '../contracts/authoring/preview-address.ts';
import type { RunEvent } from '../contracts/authoring/run-events.ts';
import { bearerHeader, runEventsPath, SHELL_ORIGIN } from '../contracts/authoring/server-routes.ts';
import {
  type AuthoringServer,
  type AuthoringServerOptions,
  collectRunEvents,
  startAuthoringServer,
} from '../testing/authoring-server.ts';
import { createApp } from './app.ts';
import { createServerContext } from './server/context.ts';

const appId = 'app.local.demo';
const entry = join(import.meta.dirname, '../testing/scripted-run-server.ts');

const startWithRuns = (options?: AuthoringServerOptions) =>
  startAuthoringServer({ entry, ...options });
const emit = (server: AuthoringServer, event: string, data: object) =>
  server.post('/test/run-1/emit', { event, data });
const outline = (events: RunEvent[]) => events.map(({ event, data }) => `${data.sseSeq} ${event}`);
const resume = async (server: AuthoringServer, after: number) =>
  collectRunEvents(await server.get(runEventsPath('run-1', appId, after)));
const readState = async (server: AuthoringServer) =>
  (await server.get(`/api/chat/state?appId=${appId}&runId=run-1`)).json();
const reply = async (pending: Promise<Response>) => {
  const response = await pending;
  return [response.status, await response.json()];
};

/** Unlike `fetch`, this can set any Host and leaves the path as it is. */
function send(url: string, method: string, path: string, headers: Record<string, string> = {}) {
  return new Promise<{ status?: number; headers: IncomingHttpHeaders; body: string }>(
    (resolve, reject) => {
      request(url, { method, path, headers }, async (response) => {
        const body = (await response.toArray()).join('');
        resolve({ status: response.statusCode, headers: response.headers, body });
      })
        .on('error', reject)
        .end();
    },
  );
}

function put(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

test('every route refuses a foreign Host or Origin, and previews cannot reach the others', async () => {
  const { url, config } = await startAuthoringServer();
  const { port } = new URL(url);
  const { routes } = createApp(createServerContext(config));
  expect(routes.map(({ path }) => path)).toContain('/api/chat/:runId/input');

  for (const route of routes) {
    const path = route.path.replace(/:\w+(\{.*\})?|\*/g, 'x');
    const isPreview = path.startsWith('/apps/');
    const preview = previewHostname(path.split('/')[2] ?? '');
    const [own, other] = isPreview ? [preview, '127.0.0.1'] : ['127.0.0.1', preview];
    const host = `${own}:${port}`;
    const foreign: Record<string, string>[] = [
      { host: `rebound.example:${port}` },
      { host: `${own}:1` },
      { host, origin: 'https://site.example' },
      { host, origin: 'null' },
      { host, origin: `http://${own}:1` },
      { host, origin: `http://${other}:${port}` },
      { host, origin: 'https://demo.apps.kivostrell.invalid' },
      { host, origin: `http://${previewHostname('other')}:${port}` },
      { host: `localhost:${port}` },
      ...(isPreview ? [] : [{ host: `${other}:${port}` }]),
    ];
    const method = route.method === 'ALL' ? 'POST' : route.method;
    for (const headers of foreign) {
      for (const verb of [method, 'OPTIONS']) {
        const { status } = await send(url, verb, path, headers);
        expect(status, `${verb} ${path} ${JSON.stringify(headers)}`).toBe(403);
      }
    }
    for (const origin of [SHELL_ORIGIN, `http://${host}`]) {
      const response = await send(url, method, path, { host, origin });
      expect(response.status, `${method} ${path}`).not.toBe(403);
      expect(response.headers).toMatchObject({ 'access-control-allow-origin': origin });
    }
  }
  for (const path of ['/apps/../api/health', '/apps/%2e%2e/api/health', '/apps/x/../../']) {
    const { status } = await send(url, 'GET', path, { host: `${previewHostname('x')}:${port}` });
    expect(status, path).toBeOneOf([400, 403]);
  }
  const ofOther = { host: `${previewHostname('other')}:${port}` };
  expect((await send(url, 'GET', '/apps/demo/', ofOther)).status).toBe(403);
  expect(await send(url, 'GET', '/apps/demo/?v=2')).toMatchObject({
    status: 307,
    headers: { location: `http://${previewHostname('demo')}:${port}/apps/demo/?v=2` },
  });
});

test('the API and the chat page need the token, which only the owner can read', async () => {
  const { url, token, config, output } = await startAuthoringServer();
  const { routes } = createApp(createServerContext(config));
  const guarded = routes.filter(({ path }) => /^\/api\/(?!anthropic-compatible-proxy)/.test(path));
  const wrong = '0'.repeat(token.length);
  const strangers: Record<string, string>[] = [
    {},
    { origin: SHELL_ORIGIN },
    bearerHeader(wrong),
    bearerHeader('short'),
  ];
  for (const { method, path } of guarded) {
    for (const headers of strangers) {
      const { status } = await send(url, method, `${path}?token=${token}`, headers);
      expect(status, `${method} ${path} ${JSON.stringify(headers)}`).toBe(401);
    }
  }
  for (const path of ['/', `/?token=${wrong}`, '/%61pi/health', '/assets/../api/health']) {
    expect((await send(url, 'GET', path)).status, path).toBe(401);
  }
  expect((await send(url, 'GET', `/?token=${token}`)).status).toBe(200);
  expect(output()).not.toContain(token);
  if (process.platform !== 'win32') expect(statSync(config.portFile).mode & 0o777).toBe(0o600);
});

/** The headers with which a browser requests a preview's files. */
async function enterPreview(server: { url: string; token: string }, appId: string) {
  const { host, pathname, search } = new URL(previewUrl(server, appId));
  const { headers } = await send(server.url, 'GET', pathname + search, { host });
  expect(headers.location).toBe(pathname);
  return { host, cookie: headers['set-cookie']?.[0]?.split(';')[0] ?? '' };
}

test('previews come from the workspace, then from installed copies, and from nowhere else', async () => {
  const { url, token, config, home } = await startAuthoringServer();
  const container = join(config.appDataRoot, 'app.local.app-a1');
  put(join(config.draftsRoot, 'APP-A1/index.html'), 'draft');
  put(join(config.draftsRoot, 'APP-A1/.uploads/private.txt'), 'upload');
  put(join(container, 'main/index.html'), 'main');
  put(join(container, 'main/js/应用.js'), 'script');
  put(join(container, 'meta.json'), '{}');
  put(join(home, 'secret.txt'), 'secret');
  symlinkSync(join(home, 'secret.txt'), join(container, 'main/link.txt'));

  const cases: [string, string | 404][] = [
    ['APP-A1/', 'draft'],
    ['app.local.app-a1/index.html', 'main'],
    [`APP-A1/js/${encodeURIComponent('应用.js')}`, 'script'],
    ['APP-A1/..%2F..%2Findex.html', 'draft'],
    ['APP-A1/..%2F..%2F..%2F..%2Fsecret.txt', 404],
    ['APP-A1/.uploads/private.txt', 404],
    ['APP-A1/meta.json', 404],
    ['APP-A1/link.txt', 404],
    ['APP-A1/a%00b', 404],
    ['unknown/', 404],
  ];
  const headers = await enterPreview({ url, token }, 'APP-A1');
  const { host, cookie } = headers;
  for (const [query, stranger] of [
    ['', {}],
    ['?preview_token=wrong', {}],
    ['', { cookie: `${cookie.slice(0, -1)}x` }],
  ] as const) {
    const { status } = await send(url, 'GET', `/apps/APP-A1/${query}`, { host, ...stranger });
    expect(status, query + JSON.stringify(stranger)).toBe(401);
  }
  const asBearer = bearerHeader(cookie.split('=')[1] ?? '');
  expect((await send(url, 'GET', '/api/health', asBearer)).status).toBe(401);
  for (const [path, expected] of cases) {
    const host = `${previewHostname(path.split('/')[0] ?? '')}:${new URL(url).port}`;
    const { status, body } = await send(url, 'GET', `/apps/${path}`, { host, cookie });
    expect(status === 200 ? body : status, path).toBe(expected);
  }
  expect((await send(url, 'GET', '/apps/APP-A1/', headers)).headers).toMatchObject({
    'cache-control': 'no-store',
    'content-type': 'text/html; charset=utf-8',
    // It sends nothing away.
    'content-security-policy': expect.stringContaining("default-src 'self' data:"),
  });
});

test('a preview gets a stand-in bridge, its own colour, and the libraries that its manifest names', async () => {
  const { url, token, config } = await startAuthoringServer();
  const manifest = { schema_version: 2, id: 'app.local.app-a', color: '#b45309' };
  const text = JSON.stringify({ ...manifest, shared_libs: ['dayjs'] });
  put(join(config.draftsRoot, 'a/manifest.json'), text);
  put(join(config.draftsRoot, 'a/index.html'), '<html><head><script src="app.js"></script>');
  const headers = await enterPreview({ url, token }, 'a');
  const get = (path: string) => send(url, 'GET', path, headers);
  const { body } = await get('/apps/a/');
  const [, bridge] = /<script>(.*?)<\/script>/s.exec(body) ?? [];
  const calls = `const { storage, db, http, invoke } = window.kivostrell;
    Promise.all([storage.set('k', 1), db.get('k'), invoke('storage.list', { prefix: 'j' }), http.fetch('/'),
      db.query('SELECT name, (SELECT COUNT(*) FROM cups) AS cups FROM teas'),
      db.query('SELECT type, SUM(price) AS sum FROM teas GROUP BY type'),
      db.query('SELECT COALESCE(SUM(price), 0) AS sum FROM teas').then(({ rows }) => rows[0].sum)])`;
  const page = { window: {}, navigator, addEventListener() {}, HTMLElement: class {} };
  expect(await runInNewContext(`${bridge}; ${calls}`, page)).toMatchObject([
    { ok: true },
    { value: 1 },
    { keys: [] },
    { __error: 'PERMISSION_DENIED' },
    { rows: [] },
    { rows: [] },
    0,
  ]);
  expect(body).toContain(':root{--kivo-accent:#b45309}');
  const [, firstScript = ''] = /src="(.*?)"/.exec(body) ?? [];
  expect((await get(firstScript)).body).toContain('dayjs');
  expect((await get('/apps/.libs/..%2Fchat-page/index.html')).status).toBe(404);
});

test('an upload lands in the workspace under its last name component', async () => {
  const server = await startAuthoringServer();
  const headers = bearerHeader(server.token);
  const upload = (query: string, body: string) =>
    reply(fetch(`${server.url}/api/upload?${query}`, { method: 'POST', headers, body }));
  const path = join(server.config.draftsRoot, appId, '.uploads', 'notes.txt');
  const chunked = { ...headers, 'transfer-encoding': 'chunked' };
  const first = await send(
    server.url,
    'POST',
    `/api/upload?appId=${appId}&name=notes.txt`,
    chunked,
  );
  expect(first.status).toBe(200);
  expect(await upload(`appId=${appId}&name=../..%5Cnotes.txt`, 'second')).toEqual([
    200,
    { ok: true, path },
  ]);
  expect(readFileSync(path, 'utf8')).toBe('second');
  for (const query of ['appId=..&name=a', 'appId=a/b&name=a', 'appId=a&name=..', 'name=a']) {
    expect(await upload(query, 'x'), query).toEqual([400, { error: expect.any(String) }]);
  }
  expect(await reply(server.get('/api/apps'))).toEqual([
    200,
    { apps: [{ id: appId, manifest: null }] },
  ]);
});

test('events survive a lost connection and a restart', async () => {
  const server = await startWithRuns();
  // The headers arrive before any event.
  const connection = await server.post('/test/run-1/start');
  await emit(server, 'cli_text', { text: '一\n\n二' });
  expect(await collectRunEvents(connection, () => true)).toEqual([
    {
      event: 'cli_text',
      data: { runId: 'run-1', appId, schemaVersion: 1, text: '一\n\n二', sseSeq: 1 },
    },
  ]);
  await emit(server, 'error', { message: 'retrying', recoverable: true });
  const headers = { ...bearerHeader(server.token), 'last-event-id': '1' };
  const again = await fetch(`${server.url}/api/chat/run-1/events`, { headers });
  await emit(server, 'cli_done', { isError: false, resultText: 'done' });
  await emit(server, 'error', { message: 'a second end' });
  expect(outline(await collectRunEvents(again))).toEqual(['2 error', '3 cli_done']);
  const history = await resume(server, 0);
  expect((await server.get(runEventsPath('run-1', 'other'))).status).toBe(404);

  await server.stop('SIGKILL');
  const restarted = await startWithRuns({ home: server.home });
  expect((await restarted.get(runEventsPath('run-1', 'other'))).status).toBe(404);
  expect((await restarted.get(runEventsPath('run-2', appId))).status).toBe(404);
  expect((await restarted.get(runEventsPath('a%20b', appId))).status).toBe(400);
  // A repeated start request must not run the job a second time.
  expect(await collectRunEvents(await restarted.post('/test/run-1/start'))).toEqual(history);
  expect(await resume(restarted, 2)).toEqual(history.slice(2));
  expect((await readState(restarted)).authoringRun).toMatchObject({ status: 'completed' });
});

test('the run of a killed server is reported as interrupted, even after a torn write', async () => {
  const server = await startWithRuns();
  await server.post('/test/run-1/start');
  await emit(server, 'cli_text', { text: 'working' });
  await server.stop('SIGKILL');
  const log = join(server.config.runStoreRoot, 'events', 'run-1.jsonl');
  writeFileSync(log, '{"seq":2,"eve', { flag: 'a' });

  const restarted = await startAuthoringServer({ home: server.home });
  expect(await readState(restarted)).toMatchObject({
    source: 'jsonl',
    transitions: [{ gate: 'validate' }, { state: 'failed', reason: 'server_restart' }],
    authoringRun: {
      status: 'failed_recoverable',
      recoverableReason: 'sdk_iframe_server_restarted',
      providerProcessLive: false,
    },
  });
  const events = await resume(restarted, 0);
  expect(outline(events)).toEqual(['1 cli_text', '2 health_event', '3 recoverable']);
  expect(events[2]?.data).toMatchObject({ kind: 'authoring_run_recoverable', runtimeMode: 'cli' });

  await restarted.stop();
  const third = await startAuthoringServer({ home: server.home });
  expect((await resume(third, 0)).slice(0, 3)).toEqual(events);
});

test('a shutdown aborts open runs, ends child processes and removes the port file', async () => {
  const server = await startWithRuns();
  const connection = await server.post('/test/run-1/start');
  const childPid = await (await server.post('/test/child')).json();
  expect(await server.stop()).toBe(0);
  expect(await collectRunEvents(connection)).toMatchObject([
    { event: 'aborted', data: { reason: 'SIGTERM' } },
  ]);
  expect(existsSync(server.config.portFile)).toBe(false);
  await expect.poll(() => isProcessAlive(childPid)).toBe(false);

  const restarted = await startAuthoringServer({ home: server.home });
  expect(outline(await resume(restarted, 0))).toEqual(['1 aborted']);
  expect((await readState(restarted)).authoringRun).toMatchObject({ status: 'aborted' });
});

test('a store that cannot write still lets readers see the run end', async () => {
  const server = await startWithRuns();
  put(server.config.runStoreRoot, 'a file in place of the folder');
  const connection = await server.post('/test/run-1/start');
  await emit(server, 'cli_done', { isError: false, resultText: '' });
  expect(outline(await collectRunEvents(connection))).toEqual(['1 cli_done']);
});

test('a live run takes input, is superseded by the next run of its app, and can be stopped', async () => {
  const server = await startWithRuns();
  const connection = await server.post('/test/run-1/start');
  const accepted = { schemaVersion: 1, ok: true, mode: 'orchestrator' };
  const refused = (error: string) => ({ ok: false, error });
  const cases: [string, object, number, object][] = [
    ['run-1', { prompt: 'blue', clientInputId: 'a b' }, 200, { ...accepted, clientInputId: null }],
    [
      'run-1',
      { prompt: 'red', clientInputId: 'in-1' },
      200,
      { ...accepted, clientInputId: 'in-1' },
    ],
    [
      'run-1',
      { prompt: 'too late', clientInputId: 'in-2' },
      409,
      refused('run is no longer accepting input'),
    ],
    ['run-1', { prompt: '  ' }, 400, refused('prompt required')],
    ['a%20b', { prompt: 'x' }, 400, refused('invalid runId')],
    ['run-9', { prompt: 'x' }, 404, refused('active input stream not found')],
  ];
  for (const [runId, body, status, expected] of cases) {
    expect(await reply(server.post(`/api/chat/${runId}/input`, body))).toEqual([status, expected]);
  }

  const next = await server.post('/test/run-2/start');
  expect(await collectRunEvents(connection)).toMatchObject([
    { event: 'live_input_consumed', data: { clientInputId: 'in-1' } },
    { event: 'cli_done', data: { resultText: `superseded by ${appId}` } },
  ]);
  const abort = async () => (await (await server.post('/api/chat/run-2/abort')).json()).aborted;
  expect([await abort(), await abort()]).toEqual([true, false]);
  expect(await collectRunEvents(next)).toMatchObject([{ data: { resultText: 'user-abort' } }]);
});
