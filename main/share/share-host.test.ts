import { randomBytes } from 'node:crypto';
import {
  mkdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import type { Desktop } from '@kivostrell/desktop-runtime/interface';
import { type RelayOptions, type RunningRelay, startRelay } from '@kivostrell/share-relay/relay';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShareRegistration } from '../../contracts/ipc/share.ts';
import { getRaw, visit } from '../../testing/share-visitor.ts';
import { useTemporaryUserData } from '../../testing/user-data.ts';
import { getAppContainerDir } from '../app-home/app-paths.ts';
import { setDesktop } from '../core/desktop.ts';
import { getUserDataDir } from '../core/paths.ts';
import { bootShareHost, type ShareHost } from './boot.ts';
import { readShareConfigFromEnv, type ShareHostConfig } from './config.ts';
import { ControlPlane } from './control-plane.ts';

const secret = 'the secret of the test relay';
const page = '<html><head></head><body>Hello</body></html>';

let relay: RunningRelay;
let host: ShareHost;

async function bootHost(settings: Partial<ShareHostConfig> = {}): Promise<ShareHost> {
  vi.stubEnv('KIVOSTRELL_SHARE_TUNNEL_URL', relay.tunnelUrl);
  return bootShareHost({ ...(readShareConfigFromEnv() as ShareHostConfig), ...settings });
}

async function restartRelay(options: RelayOptions = {}): Promise<void> {
  await relay.close();
  relay = await startRelay({ port: relay.port, secret, ...options });
}

beforeEach(async () => {
  await useTemporaryUserData();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  relay = await startRelay({ secret });
  host = await bootHost();
});

afterEach(async () => {
  await host.dispose();
  await relay.close();
  vi.restoreAllMocks();
});

/** Returns the folder. An empty `copy` writes into the container, as older versions did. */
function writeApp(appId: string, files: Record<string, string | Buffer> = {}, copy = 'main') {
  const folder = join(getAppContainerDir(appId), copy);
  for (const [path, content] of Object.entries({ 'index.html': page, ...files })) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

const manifestWith = (capabilities: object, share_mode = 'collab') => ({
  'manifest.json': JSON.stringify({
    schema_version: 2,
    id: 'a',
    name: 'A',
    version: '1.0.0',
    sharing: { share_mode, capabilities },
  }),
});

const get = ({ shortcode }: ShareRegistration, path = '') =>
  getRaw(relay.origin, `/${shortcode}/${path}`);
const statusOf = async (share: ShareRegistration, path = '') => (await get(share, path)).status;

test.each(['', '\0'.repeat(43)])('a damaged host secret (%j) is replaced', async (damaged) => {
  const file = join(getUserDataDir(), 'share-host.secret');
  await host.dispose();
  writeFileSync(file, damaged);
  host = await bootHost();
  expect(readFileSync(file, 'utf8')).toMatch(/^[\w-]{43}$/);
});

test('no request gets a file outside the public files of its own share', async () => {
  const hidden = [
    ...['setup.json', 'session.json', 'devlog.json', 'kivo.json', 'dna.db', 'dna.json', '.env'],
    ...['code/.git/config', 'logs/a.txt', 'lifecycle.jsonl', 'meta.json', 'branch/draft.js'],
    ...['share-storage.db', 'share-storage.db-wal', 'server.js'],
    ...['credentials.json', 'data/customers.sqlite', 'out.log'],
    ...['uploads/1-payslip.pdf', 'uploads/1-payslip.pdf.upload.json'],
  ];
  const files = Object.fromEntries(hidden.map((path) => [path, 'PRIVATE']));
  const folder = writeApp('a', { ...files, 'code/a b.js': 'public' }, '');
  const other = writeApp('b', { 'b.txt': 'PRIVATE' });
  symlinkSync(join(folder, 'setup.json'), join(folder, 'to-setup.txt'));
  symlinkSync(other, join(folder, 'to-other'), 'junction');
  symlinkSync(join(folder, 'code/a b.js'), join(folder, 'alias.js'));
  const a = await host.runtime.registerApp('a');
  const b = await host.runtime.registerApp('b');

  const hostile = [
    ...hidden,
    ...['SETUP.JSON', '%73etup.json', '/setup.json', './setup.json', 'code/../setup.json'],
    ...[
      'code//../setup.json',
      'setup.json/',
      'setup.json%00.js',
      'setup.json::$DATA',
      '%',
      '%c0%ae',
    ],
    ...['to-setup.txt', 'to-other/b.txt', '../b/', '../b/main/b.txt', `../${b.shortcode}/`],
    ...['%2e%2e/b/main/b.txt', '..%2fb%2fmain%2fb.txt', '..%5cb%5cmain%5cb.txt', '%252e%252e/b/'],
    ...['../share-audit.db', '../../share-host.secret', encodeURIComponent(join(other, 'b.txt'))],
  ];
  const local = `http://127.0.0.1:${host.runtime.getLocalPort()}`;
  for (const origin of [relay.origin, local]) {
    for (const path of hostile) {
      const { status } = await getRaw(origin, `/${a.shortcode}/${path}`);
      expect(status, `${origin} ${path}`).toBe(404);
    }
    for (const path of ['code/a%20b.js?v=1', 'alias.js']) {
      const reply = await getRaw(origin, `/${a.shortcode}/${path}`);
      expect(reply).toEqual({ status: 200, body: 'public' });
    }
    // An app id opens nothing, not even with the code of another share.
    expect((await getRaw(origin, '/b/')).status).toBe(404);
    expect((await getRaw(origin, '/b/', { 'x-share-code': a.shortcode })).status).toBe(404);
  }
  const spoofed = await getRaw(relay.origin, `/${a.shortcode}/`, { 'x-share-code': b.shortcode });
  expect(spoofed.body).toContain(a.shareToken);
});

test('the stable copy is served, as far as the manifest and the size limit allow', async () => {
  const large = randomBytes(3_000_000);
  const folder = writeApp('a', {
    ...manifestWith({ http_serve_globs: ['index.html', 'assets/**'] }),
    'assets/large.bin': large,
    'assets/huge.bin': '',
    'notes.txt': 'not listed',
  });
  truncateSync(join(folder, 'assets/huge.bin'), 51 * 1024 * 1024);
  writeApp('a', { 'index.html': 'draft' }, 'branch');
  const share = await host.runtime.registerApp('a');

  expect((await get(share)).body).toContain('Hello');
  expect([await statusOf(share, 'notes.txt'), await statusOf(share, 'assets/huge.bin')]).toEqual([
    404, 413,
  ]);
  const download = await fetch(`${share.link.wan}assets/large.bin`);
  expect(large.equals(Buffer.from(await download.arrayBuffer()))).toBe(true);
  // More requests than there are permits: each must give its permits back.
  for (let count = 0; count < 510; count++) expect(await statusOf(share, 'notes.txt')).toBe(404);
});

test('an entry page gets the visitor scripts even without a head tag, a fragment does not', async () => {
  writeApp('a', { 'index.html': '<p>Hello', 'part.html': '<p>part' });
  const share = await host.runtime.registerApp('a');
  expect((await get(share)).body).toMatch(/<head>.*__KIVOSTRELL_SHARE_RPC = .*<\/head>.*<p>Hello/s);
  expect((await get(share, 'part.html')).body).toBe('<p>part');
});

test('a crowd shares one rendering of a page, until the page changes', async () => {
  // Each rendering warns of the refused library.
  const manifest = {
    ...JSON.parse(manifestWith({})['manifest.json']),
    shared_libs: [{ cdn: 'x' }],
  };
  const folder = writeApp('a', { 'manifest.json': JSON.stringify(manifest) });
  const share = await host.runtime.registerApp('a');
  await Promise.all([get(share), get(share), get(share)]);
  writeFileSync(join(folder, 'index.html'), page.replace('Hello', 'Howdy'));
  expect((await get(share)).body).toContain('Howdy');
  const warnings = vi.mocked(console.warn).mock.calls.map(String);
  expect(warnings.filter((text) => text.includes('malformed cdn url'))).toHaveLength(2);
});

test('visitors have their own keys and one common state, and calls are audited', async () => {
  const share = await host.runtime.registerApp('a');
  const otherShare = await host.runtime.registerApp('b');
  const [ann, bob] = [await visit(share, 'ann-12345'), await visit(share, 'bob-12345')];
  const long = '界'.repeat(300_000);
  for (const key of ['a_1', 'ab', 'A_2', 'a_界'])
    await ann.call('storage.set', { key, value: long });
  await ann.call('mutateState', { value: { count: 7 } });
  const annSession = host.audit?.recent(share.shortcode, 1)[0]?.session_id;

  await bob.call('storage.remove', { key: 'ab' });
  expect((await bob.call('storage.list')).result).toEqual([]);
  expect((await bob.call('storage.get', { key: `a::${annSession}::ab` })).result).toBe(null);
  for (const forged of [{ session_id: annSession }, { app_id: 'b' }]) {
    const { error } = await bob.call('storage.get', { key: 'ab' }, forged);
    expect(error?.message).toMatch(/_id mismatch/);
  }
  expect((await bob.call('loadData')).result).toEqual({ count: 7 });
  const loaded = await bob.call('loadData', { since: '' });
  const { revision } = loaded.result as { revision: string };
  const [saved, stale] = [
    await bob.call('mutateState', { change: { to: { count: 8 } }, revision, saveId: 1 }),
    await ann.call('mutateState', { change: { to: { count: 9 } }, revision, saveId: 1 }),
  ];
  expect([saved.error, stale.error?.code]).toEqual([null, 'STALE_STATE']);
  await ann.call('mutateState', { value: { count: 7 } });
  expect((await (await visit(otherShare, 'ann-12345')).call('loadData')).result).toBe(null);
  await expect(visit({ ...otherShare, shareToken: share.shareToken })).rejects.toThrow('401');

  const annAgain = await visit(share, 'ann-12345');
  expect(await ann.closed).toBe(4409);
  expect((await annAgain.call('storage.list', { prefix: 'a_' })).result).toEqual(['a_1', 'a_界']);
  expect((await annAgain.call('storage.get', { key: 'ab' })).result === long).toBe(true);
  await annAgain.call('storage.get');
  expect(host.audit?.recent(share.shortcode, 2)).toMatchObject([
    { app_id: 'a', key: null, status: 'error', error: 'storage.get: missing `key`' },
    { method: 'storage.get', key: 'ab', status: 'ok', session_id: annSession },
  ]);
});

test('a page of an earlier copy can save until one of a later copy has', async () => {
  writeApp('a');
  const share = await host.runtime.registerApp('a');
  const visitor = await visit(share);
  const openPage = async () => Number(/"appCopy":(\d+)/.exec((await get(share)).body)?.[1]);
  const save = async (app_copy: number, photo: string) => {
    const { error } = await visitor.call('mutateState', { value: { photo } }, { app_copy });
    return error?.code;
  };
  const early = await openPage();
  renameSync(writeApp('a', {}, 'branch'), join(getAppContainerDir('a'), 'next'));
  renameSync(join(getAppContainerDir('a'), 'main'), join(getAppContainerDir('a'), 'old'));
  renameSync(join(getAppContainerDir('a'), 'next'), join(getAppContainerDir('a'), 'main'));
  const late = await openPage();
  const photo = '+界'.repeat(100_000);
  expect([await save(early, ''), await save(late, photo), await save(early, '')]).toEqual([
    undefined,
    undefined,
    'APP_CHANGED',
  ]);
  // It comes in parts.
  const { result } = await visitor.call('loadData', { since: '' }, { app_copy: late });
  expect(result).toMatchObject({ changes: [{ to: { photo } }] });
});

test('the mode and the manifest decide which calls run', async () => {
  const whitelist = { rpc_methods: ['storage.set', 'storage.list'], storage_key_prefixes: ['u:'] };
  writeApp('narrow', manifestWith(whitelist));
  writeApp('apart', manifestWith({}, 'per-visitor-storage'));
  const readonly = await visit(await host.runtime.registerApp('a', { shareMode: 'readonly' }));
  const narrow = await visit(await host.runtime.registerApp('narrow'));
  const apart = await visit(await host.runtime.registerApp('apart', { shareMode: 'collab' }));
  const cases = [
    [readonly, 'storage.get', { key: 'k' }, undefined],
    [readonly, 'storage.set', { key: 'k' }, 'READONLY_VIOLATION'],
    [readonly, 'storage.remove', { key: 'k' }, 'READONLY_VIOLATION'],
    [readonly, 'mutateState', { value: 1 }, 'READONLY_VIOLATION'],
    [readonly, 'fs.appRead', {}, 'UNSUPPORTED_METHOD'],
    [narrow, 'storage.set', { key: 'u:1' }, undefined],
    [narrow, 'storage.set', { key: 'admin' }, 'CAPABILITY_DENIED'],
    [narrow, 'storage.set', { key: ['u:1'] }, 'CAPABILITY_DENIED'],
    [narrow, 'storage.list', {}, 'CAPABILITY_DENIED'],
    [narrow, 'loadData', {}, 'CAPABILITY_DENIED'],
    [apart, 'storage.set', { key: 'k' }, undefined],
    [apart, 'mutateState', { value: 1 }, 'CAPABILITY_DENIED'],
  ] as const;
  for (const [visitor, method, args, code] of cases) {
    expect((await visitor.call(method, args)).error?.code, method).toBe(code);
  }
  expect((await readonly.call('loadData')).result).toBe(null);
});

test('a PIN guards every stream, and five wrong ones lock the share', async () => {
  writeApp('a');
  const share = await host.runtime.registerApp('a', { pin: 'pin 4821' });
  expect((await get(share)).body).not.toContain('pin 4821');
  const [ann, eve, late] = [await visit(share), await visit(share), await visit(share)];
  await ann.call('auth.pin', { pin: 'pin 4821' });
  const onOtherKeyboard = await visit(share);
  await onOtherKeyboard.call('auth.pin', { pin: 'pin ４８٢١' });
  expect((await onOtherKeyboard.call('loadData')).error).toBe(null);
  const flooder = await visit(share);
  flooder.socket.send('x'.repeat(5_000));
  await flooder.closed;
  expect((await eve.call('loadData')).error?.code).toBe('PIN_REQUIRED');
  const codes = [];
  for (const pin of ['', 4821, 'pin 4822', 'pin 4821 ', 'x']) {
    codes.push((await eve.call('auth.pin', { pin })).error?.code);
  }
  expect(codes).toEqual([...Array(4).fill('PIN_INVALID'), 'PIN_RATE_LIMITED']);
  await eve.closed;
  expect((await late.call('auth.pin', { pin: 'pin 4821' })).error?.code).toBe('PIN_RATE_LIMITED');
  expect((await ann.call('loadData')).error).toBe(null);
});

test('a malformed or oversized frame closes only its own socket', async () => {
  const share = await host.runtime.registerApp('a');
  const bystander = await visit(share);
  const write = { id: '2', method: 'mutateState', args: { value: 1 } };
  const frames: [(string | Buffer)[], { binary?: boolean; mask?: boolean }?][] = [
    [[Buffer.from('{}')], { binary: true }],
    [[Buffer.from([0xff, 0xfe])], { binary: false }],
    [['{}'], { mask: false }],
    [[`{}\nRPC other ${share.shortcode}`]],
    [['x'.repeat(4 * 1024 * 1024 + 1)]],
    [['wrong', share.shareToken].map((share_token) => JSON.stringify({ ...write, share_token }))],
  ];
  for (const [messages, options = {}] of frames) {
    const hostile = await visit(share);
    for (const message of messages) hostile.socket.send(message, options);
    await hostile.closed;
    expect(await bystander.call('loadData')).toMatchObject({ result: null, error: null });
  }
  // What has no id cannot be answered, and does no harm.
  for (const line of ['not json', 'null', '{"id":7}', '']) bystander.socket.send(line);
  expect((await bystander.call('loadData')).error).toBe(null);
});

test('stopping cuts visitors off even if the relay refuses, and the link stays dead', async () => {
  writeApp('a');
  const old = await host.runtime.registerApp('a');
  const visitor = await visit(old);
  await visitor.call('loadData');
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(new Response('', { status: 500 }));
  expect(await host.runtime.revokeApp('a')).toEqual({ closedConnections: 1 });
  await visitor.closed;
  await (await visit(old)).closed;

  const next = await host.runtime.registerApp('a');
  expect([await statusOf(old), await statusOf(next)]).toEqual([404, 200]);

  // The relay hears of the old link even while it does not restore the new one.
  const register = vi
    .spyOn(ControlPlane.prototype, 'register')
    .mockRejectedValue(new Error('busy'));
  const revoke = vi.spyOn(ControlPlane.prototype, 'revoke');
  await restartRelay();
  await expect.poll(() => revoke.mock.calls).toEqual([[old.shortcode]]);
  register.mockRestore();

  // The next start tells the relay about both links.
  revoke.mockRejectedValue(new Error('busy'));
  await host.dispose();
  revoke.mockRestore();
  host = await bootHost();
  const expectEnded = (share: ShareRegistration) =>
    expect.poll(async () => (await get(share)).body).toContain('has ended');
  for (const share of [old, next]) await expectEnded(share);

  // Usually it knows as soon as the desktop quits.
  const last = await host.runtime.registerApp('a');
  await host.dispose();
  await expectEnded(last);
  host = await bootHost();
});

test('sharing again ends the old link, and a stop overtakes a start in flight', async () => {
  writeApp('a');
  const first = await host.runtime.registerApp('a');
  const second = await host.runtime.registerApp('a');
  expect([await statusOf(first), await statusOf(second)]).toEqual([404, 200]);

  const starting = host.runtime.registerApp('b').catch(String);
  expect(await host.runtime.revokeAllApps()).toEqual(['a']);
  expect(await starting).toContain('stopped before it began');
  expect(host.runtime.getRegistrations()).toEqual([]);
  await expect(host.runtime.registerApp('../x')).rejects.toThrow('invalid app id');
});

test('rotation disconnects visitors and retires their token; renewal moves the expiry', async () => {
  writeApp('a');
  const share = await host.runtime.registerApp('a', { ttlMs: 600_000 });
  const visitor = await visit(share);
  const { shareToken, closedConnections } = await host.runtime.rotateShareToken('a');
  expect(closedConnections).toBe(1);
  await visitor.closed;
  await expect(visit(share)).rejects.toThrow('401');
  expect((await get(share)).body).toContain(shareToken);
  const expiresAt = share.expiresAt + 1000;
  expect(await host.runtime.renewApp('a', 1000)).toEqual({ ...share, shareToken, expiresAt });

  // The relay has replaced the token, but only its reply could tell the host which one it is now.
  const { rotateToken } = ControlPlane.prototype;
  vi.spyOn(ControlPlane.prototype, 'rotateToken').mockImplementationOnce(async function (
    this: ControlPlane,
    shortcode,
  ) {
    await rotateToken.call(this, shortcode);
    throw new Error('timeout');
  });
  await expect(host.runtime.rotateShareToken('a')).rejects.toThrow('timeout');
  const next = await visit({ ...share, shareToken });
  expect((await next.call('loadData')).error).toBe(null);
});

test('links and data survive a restart of the relay, and no link outlives its expiry', async () => {
  writeApp('a');
  writeApp('b');
  const lasting = await host.runtime.registerApp('a', { ttlMs: 7_200_000 });
  const brief = await host.runtime.registerApp('b', { ttlMs: 3_600_000 });
  await (await visit(lasting, 'ann-12345')).call('storage.set', { key: 'k', value: 1 });
  const now = Date.now;
  const skipAhead = (ms: number) => vi.spyOn(Date, 'now').mockImplementation(() => now() + ms);

  skipAhead(5_400_000);
  const register = vi.spyOn(ControlPlane.prototype, 'register');
  register.mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'));
  await restartRelay();
  await expect.poll(() => host.runtime.getState()).toBe('connecting');
  await expect.poll(() => statusOf(lasting)).toBe(200);
  await expect.poll(() => host.runtime.getState()).toBe('online');
  expect((await get(brief)).body).toContain('has ended');
  expect(host.runtime.getRegistrations()).toEqual([lasting]);
  const ann = await visit(lasting, 'ann-12345');
  expect((await ann.call('storage.get', { key: 'k' })).result).toBe(1);

  skipAhead(7_300_000);
  expect((await get(lasting)).body).toContain('has ended');
  expect((await fetch(String(lasting.link.lan))).status).toBe(404);
  await ann.closed;
  // By now the host token has lapsed, too.
  skipAhead(20_000_000);
  expect(await statusOf(await host.runtime.registerApp('a'))).toBe(200);
});

test('after system sleep, the host replaces its tunnel at once, and links work again', async () => {
  await host.dispose();
  const wake = Promise.withResolvers<void>();
  const on = (_event: 'resume', listener: () => void) => {
    void wake.promise.then(listener);
    return () => {};
  };
  setDesktop({ power: { on } } as unknown as Desktop);
  host = await bootHost();
  setDesktop(undefined);
  writeApp('a');
  const share = await host.runtime.registerApp('a');
  const visitor = await visit(share);
  wake.resolve();
  await visitor.closed;
  await expect.poll(() => statusOf(share)).toBe(200);
});

test('a host starts offline without its relay, and gets into a private one with tokens', async () => {
  await host.dispose();
  const tokens = { authToken: 'host token', adminToken: 'admin token' };
  await relay.close();
  host = await bootHost(tokens);
  expect(host.runtime.getState()).toBe('offline');
  await expect(host.runtime.registerApp('a')).rejects.toThrow('cannot be reached');

  await restartRelay({ ...tokens, zone: 'share.test' });
  await expect.poll(() => host.runtime.getState()).toBe('online');
  vi.stubEnv('KIVOSTRELL_SHARE_SUBDOMAIN_MODE', 'On');
  vi.stubEnv('KIVOSTRELL_SHARE_SUBDOMAIN_BASE', 'https://.Share.test/');
  writeApp('a');
  const { shortcode, link } = await host.runtime.registerApp('a');
  expect(link.wan).toBe(`http://${shortcode}.share.test/`);
  expect((await getRaw(relay.origin, '/', { host: `${shortcode}.share.test` })).status).toBe(200);

  const stranger = await bootHost({ hostId: 'x'.repeat(32) });
  expect(stranger.runtime.getState()).toBe('offline');
  await stranger.dispose();
});
