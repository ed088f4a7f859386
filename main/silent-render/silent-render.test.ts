// Runs a real browser in this process, so that the tests can choose the hidden page's bridges.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Desktop, type Frame, startDesktop } from '@kivostrell/desktop-runtime';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { makePreinstallProbeAppId, resolveAppDir } from '../app-home/app-paths.ts';
import { appViewPorts } from '../app-views/ports.ts';
import { setDesktop } from '../core/desktop.ts';
import { connectPorts } from '../core/ports.ts';
import { callerOf } from '../ipc/callers.ts';
import { type Caller, dispatchSend } from '../ipc/registry.ts';
import { getLogFacade } from '../logs/services.ts';
import { buildCaptureBridge } from './capture-script.ts';
import { registerSilentRenderIPC, renderAppSilently } from './silent-render.ts';

const folder = mkdtempSync(join(tmpdir(), 'silent-render-'));
let desktop: Desktop;
let onCall: (frame: Frame) => unknown;

beforeAll(async () => {
  vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', folder);
  desktop = startDesktop({
    name: 'Test',
    headless: true,
    profileFolder: join(folder, 'profile'),
    schemes: APP_CONTENT_SCHEMES,
    exit: () => {},
    messages: {
      call: (frame) => onCall(frame),
      send: (frame, channel, args) => dispatchSend(callerOf(frame), channel, args),
    },
  });
  setDesktop(desktop);
  registerSilentRenderIPC();
  const source = "bridge.expose('callMain', () => bridge.call('test'))";
  connectPorts(appViewPorts, { bridges: [() => ({ source })] });
  await desktop.createWindow({}).page.loadHtml('');
});

afterAll(async () => {
  await desktop.quit();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Also returns the messages that went to the app's error log. */
async function render(html: string, appId = 'app.local.sample', timeoutMs = 60_000) {
  mkdirSync(resolveAppDir(appId), { recursive: true });
  writeFileSync(join(resolveAppDir(appId), 'index.html'), html);
  const log = vi.spyOn(getLogFacade(), 'runtimeError').mockImplementation(() => {});
  const result = await renderAppSilently(appId, timeoutMs);
  const logged = log.mock.calls.map(([, { message }]) => message);
  log.mockRestore();
  return { ...result, messages: result.errors.map(({ message }) => message), logged };
}

// On a busy machine the limit can run out before the page's first script has run.
const options = { retry: 3 };

test('a healthy app is ready, and a dead iframe or a dialog changes nothing', options, async () => {
  const result = await render(`<iframe src="https://elsewhere.invalid/"></iframe>
    <script>alert('hi'); for (let i = 0; i < 150; i++) console.warn('line', i)</script>`);
  expect(result).toMatchObject({ outcome: 'ready', killed: false });
  expect(result.logged.join()).not.toContain('INFINITE_LOOP');
  expect(result.console).toHaveLength(101);
  expect(result.console.at(-1)?.text).toMatch(/^\[silent-render] 5\d console entries dropped/);
});

test('an endless loop times out and is logged after the errors before it', options, async () => {
  const result = await render(
    `<script>throw new Error('first')</script><script>for (;;);</script>`,
    undefined,
    4_500,
  );
  expect(result).toMatchObject({ outcome: 'timeout', killed: true, errorCount: 2 });
  expect(result.messages[1]).toMatch(/^silent-render timeout after \d+ms \(1 preceding error\)$/);
  expect(result.logged).toEqual([
    'Uncaught Error: first',
    expect.stringMatching(
      /^INFINITE_LOOP_SUSPECTED: .*1 captured error; latest: Uncaught Error: f/,
    ),
  ]);
});

test('a crash ends the render without being taken for a loop', options, async () => {
  onCall = (frame) => frame.page.crash();
  // Each script adds the next, so the page never finishes loading.
  const result = await render(`<script>
    callMain();
    (function addScript() {
      const script = document.createElement('script');
      Object.assign(script, { src: 'data:text/javascript,', onload: addScript });
      document.head.append(script);
    })();
  </script>`);
  expect(result).toMatchObject({ outcome: 'kill', killed: true, errorCount: 2 });
  expect(result.logged).toEqual([expect.stringMatching(/^silent-render renderer gone: /)]);
});

test(
  'a package on probation speaks as itself, keeps nothing and logs nothing',
  options,
  async () => {
    const appId = makePreinstallProbeAppId('one');
    const frames: [Frame, Caller][] = [];
    onCall = (frame) => void frames.push([frame, callerOf(frame)]);
    const html = `<script>callMain(); console.error('seen ' + localStorage.seen); localStorage.seen = 1</script>`;
    await render(html, appId);
    expect(await render(html, appId)).toMatchObject({ messages: ['seen undefined'], logged: [] });
    for (const [frame, caller] of frames) {
      expect(caller).toMatchObject({ appId, isTestLoad: true });
      expect(callerOf(frame).appId).toBeUndefined();
      expect(frame.page.isDestroyed).toBe(true);
    }
    expect(frames).toHaveLength(2);
  },
);

test('an app without an entry page fails at once', async () => {
  expect(await renderAppSilently('app.local.missing')).toMatchObject({
    outcome: 'load_failed',
    killed: false,
    errors: [{ kind: 'load_failed', message: expect.stringContaining('index.html not found at ') }],
  });
});

test('the armed capture script mirrors the page and stops a flood of timers', options, async () => {
  // Arms at once, as if the main process's message had arrived before the page's scripts.
  const arming = '{ const on = bridge.on; bridge.on = (_, arm) => { bridge.on = on; arm(); }; }';
  const bridges = [() => ({ source: arming }), buildCaptureBridge];
  onTestFinished(connectPorts(appViewPorts, { bridges }));
  const result = await render(`<script>
    const loop = {}; loop.self = loop;
    console.log('mirrored', { a: 1 }, loop, 'x'.repeat(3000));
    dispatchEvent(new ErrorEvent('error'));
    for (let i = 0; i < 200; i++) setTimeout(() => {});
    setInterval(() => {});
  </script>`);
  expect(result.outcome).toBe('timeout');
  expect(result.errors[0]).toMatchObject({ kind: 'js_error', message: 'unknown' });
  const mirrored = result.console.find(({ text }) => text.endsWith('…[truncated]'));
  expect(mirrored?.text).toMatch(/^mirrored {"a":1} \[object Object] x{1967}…/);
  expect(result.durationMs).toBeLessThan(4_500);
});
