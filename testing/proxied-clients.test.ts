// The sharing host and the bots reach their services only through the user's proxy.
import dns from 'node:dns';
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { get } from 'node:https';
import { type AddressInfo, connect, createServer } from 'node:net';
import { getCACertificates, setDefaultCACertificates, TLSSocket } from 'node:tls';
import { createCertificate } from '@kivostrell/desktop-runtime/server/certificate';
import { findProxyAgent, setSystemProxyOverride } from '@kivostrell/kivoagent/model/proxy';
import { startRelay } from '@kivostrell/share-relay/relay';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { fetchFamily } from '../main/app-bridge/families/fetch.ts';
import { webSocketFamily } from '../main/app-bridge/families/web-sockets.ts';
import type { BridgeCall } from '../main/app-bridge/family.ts';
import { fetchHttpsPayload } from '../main/cli-bridge/deployer/download.ts';
import { createLarkWSClient } from '../main/feishu/lark/ws-adapter.ts';
import { beginQrRegistration } from '../main/feishu/qr-registration.ts';
import { bootShareHost } from '../main/share/boot.ts';
import { readShareConfigFromEnv, type ShareHostConfig } from '../main/share/config.ts';
import { beginWechatQr } from '../main/wechat/qr-login.ts';
import { FEISHU_BOT, useFeishu } from './services/feishu.ts';
import { useWechat } from './services/wechat.ts';
import { useTemporaryUserData } from './user-data.ts';

/**
 * Sets a proxy that speaks HTTP and SOCKS5. `hosts` maps the names that only it knows to plain servers on
 * loopback, for which it also ends the TLS. Returns the names that it was asked for.
 */
async function useProxy(source: string, hosts: Record<string, string>): Promise<Set<string>> {
  const { key, cert } = createCertificate('*.service.example');
  const asked = new Set<string>();
  const server = createServer(async (socket) => {
    socket.on('error', () => {});
    const read = async (): Promise<Buffer> => (await once(socket, 'data'))[0];
    let name: string | undefined;
    const greeting = await read();
    if (greeting[0] === 5) {
      socket.write(Buffer.of(5, 0));
      const request = await read();
      name = request.toString('latin1', 5, 5 + (request[4] ?? 0));
      socket.write(Buffer.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
    } else {
      name = /^CONNECT (\S+):443 /.exec(greeting.toString())?.[1];
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
    }
    asked.add(String(name));
    const visitor = new TLSSocket(socket, { isServer: true, key, cert });
    const target = connect(Number(new URL(hosts[String(name)] ?? '').port), '127.0.0.1');
    visitor.pipe(target).pipe(visitor);
    for (const end of [visitor, target]) {
      end.on('error', () => {}).on('close', () => [visitor, target].map((one) => one.destroy()));
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const authorities = getCACertificates('default');
  setDefaultCACertificates([cert]);
  for (const name of Object.keys(process.env))
    if (/_proxy$/i.test(name)) vi.stubEnv(name, undefined);
  if (source === 'environment') vi.stubEnv('HTTP_PROXY', `http://127.0.0.1:${port}`);
  else setSystemProxyOverride(() => `${source}://127.0.0.1:${port}`);
  onTestFinished(() => {
    setSystemProxyOverride(undefined);
    setDefaultCACertificates(authorities);
    server.close();
  });
  return asked;
}

test.each(['http', 'socks5', 'environment'])(
  'sharing and the bots use a proxy: %s',
  async (source) => {
    await useTemporaryUserData();
    vi.spyOn(console, 'log').mockReturnValue();
    const [relay, wechat, feishu] = [await startRelay(), await useWechat(), await useFeishu()];
    onTestFinished(() => relay.close());
    const endpoint = `${feishu.env.KIVOSTRELL_FEISHU_API}/callback/ws/endpoint`;
    const body = JSON.stringify({ AppID: FEISHU_BOT.appId, AppSecret: FEISHU_BOT.appSecret });
    const headers = { 'Content-Type': 'application/json' };
    const { data } = await (await fetch(endpoint, { method: 'POST', headers, body })).json();
    const events = { ...data, URL: 'wss://events.service.example/?device_id=1&service_id=1' };
    feishu.stub(/ws\/endpoint/, { code: 0, data: events });

    const hosts = {
      'relay.service.example': relay.origin,
      'wechat.service.example': wechat.env.KIVOSTRELL_WECHAT_API,
      'accounts.service.example': feishu.env.KIVOSTRELL_FEISHU_ACCOUNTS,
      'feishu.service.example': feishu.env.KIVOSTRELL_FEISHU_API,
      'events.service.example': data.URL,
    };
    const asked = await useProxy(source, hosts);
    vi.stubEnv('KIVOSTRELL_SHARE_TUNNEL_URL', 'wss://relay.service.example/_tunnel');
    vi.stubEnv('KIVOSTRELL_WECHAT_API', 'https://wechat.service.example');
    vi.stubEnv('KIVOSTRELL_FEISHU_ACCOUNTS', 'https://accounts.service.example');
    vi.stubEnv('KIVOSTRELL_FEISHU_API', 'https://feishu.service.example');

    const host = await bootShareHost(readShareConfigFromEnv() as ShareHostConfig);
    onTestFinished(() => host.dispose());
    await expect.poll(() => host.runtime.getState()).toBe('online');
    expect(await beginWechatQr()).toMatchObject({ ok: true });
    expect(await beginQrRegistration('feishu')).toMatchObject({ ok: true });
    const bot = createLarkWSClient(FEISHU_BOT);
    onTestFinished(() => bot.disconnect());
    await bot.connect(new AbortController().signal);
    expect([...asked]).toEqual(Object.keys(hosts));
  },
);

test.each(['http', 'socks5', 'environment'])(
  'the requests and sockets of apps use a proxy: %s',
  async (source) => {
    const server = createHttpServer((_request, response) => void response.end('reached'));
    new WebSocketServer({ server });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void server.close());
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const asked = await useProxy(source, { 'api.service.example': address });
    const frame = {
      frameId: source,
      isAlive: () => true,
      send: () => true,
      onGone: () => () => {},
    };
    const call = { appId: 'app', capabilities: ['network'], frame } as unknown as BridgeCall;
    const actions = new Map([...fetchFamily, ...webSocketFamily]);
    const request = actions.get('fetch')?.handle({ url: 'https://api.service.example/' }, call);
    expect(await request).toMatchObject({ body: 'reached' });
    const socket = { url: 'wss://api.service.example/', channel: 'c' };
    expect(await actions.get('ws.connect')?.handle(socket, call)).toMatchObject({
      connected: true,
    });
    expect([...asked]).toEqual(['api.service.example']);

    // Names that lead to this computer stay out of reach, and what needs no proxy gets none.
    const lookup = vi
      .spyOn(dns, 'lookup')
      .mockImplementation(((_name: string, _options: unknown, done: CallableFunction) =>
        done(null, [{ address: '127.0.0.1', family: 4 }])) as never);
    onTestFinished(() => lookup.mockRestore());
    for (const [name, url] of [
      ['fetch', 'https://a.example/'],
      ['ws.connect', 'wss://a.example/'],
    ] as const) {
      await expect(actions.get(name)?.handle({ url }, call), name).rejects.toMatchObject({
        code: 'PERMISSION_DENIED',
      });
    }
  },
);

test('an outside coding agent is downloaded through the proxy', async () => {
  const registry = createHttpServer((_request, response) => void response.end('package'));
  await once(registry.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void registry.close());
  const host = 'registry.service.example';
  await useProxy('http', {
    [host]: `http://127.0.0.1:${(registry.address() as AddressInfo).port}`,
  });
  const options = { allowedHosts: [host], timeoutMs: 30_000 };
  expect(String(await fetchHttpsPayload(`https://${host}/package`, options))).toBe('package');
});

test('NO_PROXY also covers subdomains', async () => {
  const asked = await useProxy('environment', {});
  vi.stubEnv('NO_PROXY', 'other.example internal.example');
  const agent = await findProxyAgent(new URL('https://a.internal.example'));
  const lookup = vi.fn((_name, _options, done) => done(new Error('not found')));
  const [error] = await once(get({ host: 'a.internal.example', agent, lookup }), 'error');
  expect([error.message, asked.size]).toEqual(['not found', 0]);
});
