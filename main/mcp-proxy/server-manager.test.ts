import { randomUUID } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { MCP_ERROR_CODE } from '../../contracts/mcp/invoke.ts';
import { isRunning, unrulyServer } from '../../testing/tool-servers.ts';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import { stopAppWork } from '../app-home/app-work.ts';
import { appendCrashLog, readRecentCrashes } from './crash-log.ts';
import { SandboxHeartbeatBroker } from './heartbeat-broker.ts';
import { McpServerManager, type ServerManagerConfig } from './server-manager.ts';
import { findServerEntry } from './tool-declarations.ts';

const appId = 'app.local.unruly';

function open(config: Partial<ServerManagerConfig> = {}, source = unrulyServer) {
  const folder = mkdtempSync(join(tmpdir(), 'mcp-manager-'));
  const script = join(folder, 'entry.mjs');
  writeFileSync(script, source);
  vi.stubEnv('KIVOSTRELL_LOGS_ROOT', folder);
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', folder);
  const states: string[] = [];
  const manager = new McpServerManager({
    findEntry: () => findServerEntry(folder),
    broker: new SandboxHeartbeatBroker(),
    onKivoIpc: () => {},
    onState: (_appId, state) => states.push(state),
    initTimeoutMs: 30_000,
    ...config,
  });
  onTestFinished(async () => {
    await manager.shutdownAll();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const call = (toolName: string, args = {}, timeoutMs?: number, invokeId: string = randomUUID()) =>
    manager.callToolEnveloped(appId, { invokeId, toolName, args, timestamp: 0 }, timeoutMs);
  const pids = async () => ((await call('info')).result as { pids: number[] }).pids;
  return { manager, call, pids, states, folder, script };
}

const expectEnded = (pids: number[]) => expect.poll(() => pids.filter(isRunning)).toEqual([]);
const timedOut = { error: { code: MCP_ERROR_CODE.HANDLER_TIMEOUT } };
const flooded = { error: { message: 'the server was ended: it flooded its output' } };

test.each([
  ['crash', { state: 'recovering', lastSeen: expect.any(Number) }],
  ['quit', { error: { code: -32603, message: 'server exited code=0 signal=null' } }],
  ['spin', timedOut, 200],
  ['flood_line', flooded],
  ['flood_lines', flooded],
  ['flood_stderr', flooded],
])(
  'a server that does %s costs one call and leaves no process',
  async (tool, response, ms?: number) => {
    const { call, pids } = open();
    const before = await pids();
    expect(await call(tool, {}, ms)).toMatchObject(response);
    expect(await call('count')).toMatchObject({ state: 'ok', result: 1 });
    await expectEnded(before);
  },
);

test("a server can save data where the app's next version leaves them alone", async () => {
  const { env } = (await open().call('info')).result as { env: Record<string, string> };
  expect(env.KIVOSTRELL_APP_FILES).toBe(appFilesDir(appId));
  writeFileSync(join(appFilesDir(appId), 'notes.json'), '[]');
});

test('a blocked server is replaced although its app keeps calling it', async () => {
  const { call } = open();
  await call('count');
  void call('spin', {}, 1000);
  const answer = Promise.withResolvers<unknown>();
  const poll = () => call('count', {}, 1000).then((one) => one.state === 'ok' && answer.resolve(1));
  const timer = setInterval(poll, 300);
  onTestFinished(() => clearInterval(timer));
  await answer.promise;
});

test('garbage, an unknown tool and a silent tool leave the server running', async () => {
  const { call, pids } = open({ pingTimeoutMs: 30_000 });
  const [before, concurrent] = await Promise.all([pids(), pids()]);
  expect(concurrent).toEqual(before);
  expect((await call('garbage')).result).toBe('中'.repeat(100_000));
  expect((await call('nope')).error).toEqual({
    code: -32601,
    message: 'no such tool',
    suggestedFix: 'error_kind=E_SCHEMA_MISMATCH',
  });
  expect(await call('silent', {}, 50)).toMatchObject(timedOut);
  expect(await pids()).toEqual(before);
});

test('a repeated invocation joins the running call, then gets its stored answer', async () => {
  const { call } = open();
  const repeat = () => call('count', { ms: 50 }, undefined, 'same');
  const responses = [
    ...(await Promise.all([repeat(), repeat()])),
    await repeat(),
    await call('count'),
  ];
  expect(responses.map(({ result }) => result)).toEqual([1, 1, 1, 2]);
});

test.each([
  ['exits', 'process.exit(1)', 30_000, 'initialize failed: server exited code=1 signal=null'],
  ['never answers', 'setInterval(() => {}, 1000)', 100, 'initialize got no answer within 100ms'],
])(
  'a server that %s at its start fails the call',
  async (_case, source, initTimeoutMs, message) => {
    const { call } = open({ initTimeoutMs }, source);
    expect((await call('count')).error).toEqual({ code: MCP_ERROR_CODE.SANDBOX_CRASHED, message });
  },
);

test('a server that keeps crashing is logged and given up on, until its app is updated', async () => {
  const { manager, call } = open();
  for (let crash = 0; crash < 10; crash++) await call('crash');
  expect((await call('count')).error?.message).toMatch(/keeps crashing/);
  expect(readRecentCrashes(appId, 1)).toMatchObject([
    { reason: 'non_zero_exit', exit_code: 3, last_stderr: 'last words' },
  ]);
  await manager.shutdown(appId);
  expect((await call('count')).result).toBe(1);
});

test('the crash log keeps ten files', () => {
  const { folder } = open();
  const last_stderr = 'x'.repeat(1024 * 1024);
  for (let pid = 1; pid <= 12; pid++)
    appendCrashLog({ ts: '', app_id: appId, reason: '', pid, last_stderr });
  expect(readdirSync(join(folder, appId))).toHaveLength(10);
  expect(JSON.parse(readFileSync(join(folder, appId, 'crash.log.9'), 'utf8')).pid).toBe(3);
});

test.skipIf(process.platform === 'win32')(
  'an idle server is frozen and keeps its state, a busy one is not, and a frozen one can be ended',
  async () => {
    const { call, pids, states } = open({ freeze: { idleMs: 20, tickMs: 10 } });
    const running = await pids();
    expect((await call('count', { ms: 300 })).result).toBe(1);
    await expect.poll(() => states.at(-1)).toBe('frozen');
    expect((await call('count')).result).toBe(2);
    await expect.poll(() => states.at(-1)).toBe('frozen');
    await stopAppWork(appId, 'merge');
    await expectEnded(running);
    expect(readRecentCrashes(appId)).toEqual([]);
  },
);

test('where servers cannot be frozen, an idle one is ended and started again', async () => {
  const { call, pids } = open({ freeze: { idleMs: 20, tickMs: 10, policy: 'kill' } });
  await expectEnded(await pids());
  expect((await call('count')).result).toBe(1);
});

test('an edited script answers the next call', async () => {
  const { call, script } = open();
  await call('count');
  writeFileSync(script, unrulyServer.replace('count = 0', 'count = 100'));
  expect((await call('count')).result).toBe(101);
});
