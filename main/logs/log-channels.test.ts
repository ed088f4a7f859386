import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ErrorSample } from '../../contracts/log-events.ts';
import { callAsShell as invoke, shellFrame } from '../../testing/shell-caller.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { resolveAppDir, resolveAppLogPath } from '../app-home/app-paths.ts';
import { dispatchSend } from '../ipc/registry.ts';
import { AppHealthMonitor } from './app-health.ts';
import { registerDiagnosticUploadIPC } from './diagnostics.ts';
import {
  followShellConsole,
  registerAppHealthIPC,
  registerFlagsIPC,
  registerLogIPC,
} from './log-channels.ts';
import { createLogFacade } from './log-facade.ts';
import { readJsonlTail } from './log-reader.ts';
import { classifyRuntimeSample } from './runtime-category.ts';
import { AppSeqAllocator } from './sequence.ts';

const flags = vi.hoisted(() => ({ LIFECYCLE_LOG_WRITER: true, RUNTIME_MONITOR: false }));
vi.mock('../core/flags.ts', () => ({ getFlags: () => flags }));
const pushToShell = vi.hoisted(() => vi.fn());
vi.mock('../ipc/push.ts', () => ({ pushToShell }));

const appId = 'app.local.notes';
const shell = shellFrame();

const health = new AppHealthMonitor();
registerDiagnosticUploadIPC();
registerLogIPC(createLogFacade(new AppSeqAllocator()));
registerAppHealthIPC(health);
registerFlagsIPC();

/** A fake diagnostics service that sends these responses in order, and hangs once they run out. */
async function startDiagnosticsServer(
  ...answers: [status: number, body: string][]
): Promise<unknown[]> {
  const reports: unknown[] = [];
  const server = createServer(async (request, response) => {
    reports.push(await json(request));
    const answer = answers.shift();
    if (answer) response.writeHead(answer[0]).end(answer[1]);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.closeAllConnections());
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  vi.stubEnv('KIVOSTRELL_DIAGNOSTIC_URL', `http://127.0.0.1:${port}/reports`);
  return reports;
}

test('a runtime error is classified, logged unchanged, and reported without secrets', async () => {
  await useTemporaryUserData();
  const reports = await startDiagnosticsServer();
  const report = (sample: Partial<ErrorSample>) =>
    invoke('log:runtime-error', appId, { kind: 'js_error', ...sample });
  const message = 'fetch failed for ann@example.com';
  expect(await report({ message })).toEqual({ ok: true });
  expect(await report({ message, category: 'own', severity: 'error', url: 'x' })).toEqual({
    ok: true,
  });
  await report({
    message: 'Failed to fetch dynamically imported module: http://localhost:5173/src/a.ts',
  });
  await report({});
  expect(await invoke('log:runtime-error', appId)).toMatchObject({ ok: false });
  await invoke('log:flush-errors');

  const logged = await readJsonlTail(appId, 'runtime-errors');
  expect(logged.map(({ count, sample }) => ({ count, sample }))).toMatchObject([
    { count: 2, sample: { message, category: 'network', severity: 'warning' } },
    { count: 1, sample: { category: 'development_noise', severity: 'info' } },
    { count: 1, sample: { message: '', category: 'runtime', severity: 'error' } },
  ]);
  await vi.waitFor(() => expect(reports).toHaveLength(3));
  const redacted = 'fetch failed for [EMAIL]';
  expect(reports).toContainEqual(
    expect.objectContaining({ appId, code: 'js_error', message: redacted, diagnostic: redacted }),
  );
  expect(reports).toContainEqual(expect.objectContaining({ message: redacted, diagnostic: 'x' }));
  expect(reports).toContainEqual(
    expect.objectContaining({ message: 'Runtime error', diagnostic: '' }),
  );
});

test("an uploaded report returns the service's response", async () => {
  vi.stubEnv('KIVOSTRELL_DIAGNOSTIC_URL', '');
  expect(await invoke('diagnostic:upload', {})).toMatchObject({ ok: false });
  const reports = await startDiagnosticsServer(
    [200, '{"report_id":"r1"}'],
    [201, '{"report_id":7}'],
    [500, '{"message":"full"}'],
    [502, 'bad gateway'],
  );
  const report = { appId: 'a', code: 7, message: 'ann@example.com' };
  const replies = [];
  for (let i = 0; i < 4; i++) replies.push(await invoke('diagnostic:upload', report));
  expect(replies).toEqual([
    { ok: true, status: 200, reportId: 'r1' },
    { ok: true, status: 201 },
    { ok: false, status: 500, error: 'full' },
    { ok: false, status: 502, error: 'HTTP 502' },
  ]);
  expect(reports[0]).toMatchObject({ appId: 'a', code: '', message: '[EMAIL]', diagnostic: '' });
  vi.unstubAllEnvs();
});

test("an error's message determines its category", () => {
  const cases: [string, string][] = [
    ['at http://localhost:5100/src/a.ts: dynamically imported module', 'development_noise'],
    ['http://localhost:5200/src/a.ts dynamically imported module', 'runtime'],
    ['Clipboard: Write permission denied', 'user_action'],
    ['clipboard\nwrite permission denied', 'runtime'],
    ['upstream_timeout: fetch failed', 'agent_timeout'],
    ['INVALID API KEY', 'user_config'],
    ['read ECONNRESET', 'network'],
    ['Cannot convert to ByteString', 'product_error'],
  ];
  for (const [message, category] of cases) {
    expect(classifyRuntimeSample({ message }).category, message).toBe(category);
  }
});

test('the shell reads revision, health and flags, and gets changes pushed only with the monitor on', async () => {
  await useTemporaryUserData();
  expect(await invoke('log:app-rev', appId)).toBe(0);
  expect(await invoke('app-health:read', appId)).toBeNull();
  expect(await invoke('flags:get')).toEqual(flags);

  await mkdir(resolveAppDir(appId), { recursive: true });
  for (const [isOn, count] of [
    [false, 12],
    [true, 4],
  ] as const) {
    flags.RUNTIME_MONITOR = isOn;
    const now = new Date().toISOString();
    await writeFile(
      resolveAppLogPath(appId, 'runtime-errors'),
      JSON.stringify({ count, first_seen: now, last_seen: now }),
    );
    await health.recomputeNow(appId);
    expect(pushToShell).toHaveBeenCalledTimes(isOn ? 1 : 0);
  }
  const snapshot = await invoke('app-health:read', appId);
  expect(pushToShell).toHaveBeenCalledWith('kivo:app-health-changed', {
    appId,
    previous: 'crashed',
    current: 'degraded',
    snapshot,
  });
});

test("the shell's console lines reach their subscribers", () => {
  const received: unknown[] = [];
  const stop = followShellConsole((call) => received.push(call));
  dispatchSend(shell, 'log:console-capture', [3, ['x']]);
  dispatchSend(shell, 'log:console-capture', ['warn', 'x']);
  dispatchSend(shell, 'log:console-capture', ['log', ['x']]);
  stop();
  dispatchSend(shell, 'log:console-capture', ['log', ['y']]);
  expect(received).toMatchObject([
    { level: 'warn', args: [] },
    { level: 'log', args: ['x'] },
  ]);
});
