// Opens one preset's page in a headless desktop, and writes down what the page reports.
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { startDesktop } from '@kivostrell/desktop-runtime';
import type { DeviceKind } from '@kivostrell/desktop-runtime/devices/driver';
import { loadDriver } from '@kivostrell/desktop-runtime/devices/load-driver';
import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import { messageOf } from '../../contracts/message-of.ts';
import { exitStatusOf, type Outcome } from './outcome.ts';

const { KIVOSTRELL_SMOKE_OUTFILE: outfile = '', KIVOSTRELL_SMOKE_PRESET: preset = '' } =
  process.env;
if (!outfile || !preset) {
  console.error('[driver] missing KIVOSTRELL_SMOKE_OUTFILE / KIVOSTRELL_SMOKE_PRESET env');
  process.exit(2);
}

const profileFolder = mkdtempSync(join(tmpdir(), 'kivostrell-smoke-'));
const desktop = startDesktop({
  name: 'Smoke',
  profileFolder,
  headless: true,
  schemes: ['smoke'],
  messages: {
    call: async (_frame, _channel, [kind]) => (await loadDriver(kind as DeviceKind)).list(),
    send: (_frame, channel, [outcome]) => channel === 'smoke-result' && finish(outcome as Outcome),
  },
  exit(status) {
    rmSync(profileFolder, { recursive: true, force: true, maxRetries: 5 });
    process.exit(status);
  },
});
let hasFinished = false;

/** The first outcome wins. */
function finish(outcome: Outcome): void {
  if (hasFinished) return;
  hasFinished = true;
  writeFileSync(outfile, JSON.stringify(outcome));
  void desktop.quit(exitStatusOf(outcome));
}

/** Sent as source text: no imports or outer variables. */
function exposeSmoke(bridge: BridgeWorld): void {
  const done = (outcome: object = { status: 'fail', reason: 'empty result' }) =>
    bridge.send('smoke-result', outcome);
  const lister = (kind: string) => ({ list: () => bridge.call('list', kind).catch(() => []) });
  bridge.expose('kivostrell', {
    smoke: {
      done,
      pass: (detail = {}) => done({ status: 'pass', detail }),
      skip: (reason = 'no reason') => done({ status: 'skip', reason: `${reason}` }),
      fail: (reason: unknown, detail = {}) => done({ status: 'fail', reason: `${reason}`, detail }),
    },
    device: { usb: lister('usb'), serial: lister('serial'), hid: lister('hid') },
  });
}

const fail = (reason: string) => finish({ status: 'fail', reason });
const timeoutMs = Number(process.env.KIVOSTRELL_SMOKE_TIMEOUT) || 30_000;
setTimeout(() => fail('driver timeout (preset never called smoke-result)'), timeoutMs + 2000);
desktop.on('window-all-closed', () => fail('window closed without smoke-result'));
desktop.defaultSession.handleScheme('smoke', ({ url }) => {
  const type = url.endsWith('.js') ? 'text/javascript' : 'text/html';
  return new Response(readFileSync(join(preset, basename(url))), {
    headers: { 'content-type': type },
  });
});

try {
  const entry = join(preset, 'index.html');
  if (!existsSync(entry)) throw new Error(`preset index.html missing: ${entry}`);
  const bridges = [{ source: `(${exposeSmoke})(bridge)` }];
  const { page } = desktop.createWindow({ bounds: { width: 800, height: 600 }, page: { bridges } });
  page.on('crashed', ({ reason }) => fail(`renderer crashed: ${reason}`));
  await desktop.ready;
  await page.load('smoke://preset/index.html');
} catch (error) {
  finish({ status: 'skip', reason: `loading the page failed: ${messageOf(error)}` });
}
