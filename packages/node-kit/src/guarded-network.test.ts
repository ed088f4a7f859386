import dns from 'node:dns';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo } from 'node:net';
import os from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { networkCapabilityForUrl, shouldBlockNetworkRequest } from './address-guard.ts';
import { guardedFetch } from './guarded-network.ts';

test('a host is judged by its range, however it is spelled', () => {
  const [local, lan, metadata] = [
    'local_network_capability_required',
    'lan_network_capability_required',
    'cloud_metadata_blocked',
  ];
  const cases: [hosts: string, without: unknown, withLocal: unknown, withLan: unknown][] = [
    ['LOCALHOST. a.localhost 127.0.0.2 2130706433 0x7f.1 0.0.0.0 a@127.1:80', local, false, false],
    ['[::1] [::] [::ffff:127.0.0.1] [::127.0.0.1] [64:ff9b::7f00:1]', local, false, false],
    ['10.1.1.1 172.16.0.1 172.31.255.1 192.168.1.20 printer.local 100.64.0.1', lan, lan, false],
    ['[fd12::1] [fe80::1] [::ffff:a00:1] [2002:c0a8:101::]', lan, lan, false],
    ['169.254.169.254 metadata.google.internal. [::ffff:a9fe:1]', metadata, metadata, metadata],
    ['example.com fdx.example 172.15.0.1 172.32.0.1 [2606:4700::1]', false, false, false],
    // Public addresses at home.
    ['8.8.4.5 [2606:4700:1:2::5]', local, false, false],
    ['[2606:4700:1:2::9]', lan, lan, false],
    ['8.8.4.6 [2606:4700:1:3::5]', false, false, false],
  ];
  const own = [
    { family: 'IPv4', address: '8.8.4.5', cidr: '8.8.4.5/24' },
    { family: 'IPv6', address: '2606:4700:1:2::5', cidr: '2606:4700:1:2::5/64' },
  ];
  const interfaces = vi.spyOn(os, 'networkInterfaces').mockReturnValue({ eth0: own } as never);
  syncBuiltinESMExports();
  onTestFinished(() => {
    interfaces.mockRestore();
    syncBuiltinESMExports();
  });
  const judge = (url: string, capabilities: string[]) => {
    const decision = shouldBlockNetworkRequest(url, capabilities);
    return decision.blocked && decision.reason;
  };
  for (const [hosts, ...expected] of cases) {
    for (const url of hosts.split(' ').map((host) => `http://${host}/`)) {
      const found = [[], ['local_network'], ['lan_network']].map((list) => judge(url, list));
      expect(found, url).toEqual(expected);
    }
  }
  expect(judge('file:///etc/passwd', [])).toBe('only_http_https_allowed');
  expect(judge('/relative', [])).toBe('invalid_url');
  const urls = ['http://[::1]/', 'http://a.local/', 'http://172.32.0.1/', 'no url'];
  expect(urls.map(networkCapabilityForUrl)).toEqual([
    'local_network',
    'lan_network',
    undefined,
    undefined,
  ]);
});

test('names and redirects reach only the addresses that the capabilities cover', async () => {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const location = new URL(request.url ?? '', 'http://x').searchParams.get('to');
    if (location) response.writeHead(302, { location });
    response.end('reached');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  vi.spyOn(dns, 'lookup').mockImplementation(((name: string, _: unknown, done: CallableFunction) =>
    done(null, [
      { address: name === 'router.example' ? '10.0.0.1' : '127.0.0.1', family: 4 },
    ])) as never);
  const at = (name: string) => `http://${name}:${port}/`;

  const init = { method: 'POST', body: 'x', headers: { authorization: 'secret' } };
  const response = await guardedFetch(`${at('a.example')}?to=${at('b.example')}`, init, [
    'local_network',
  ]);
  expect(await response.text()).toBe('reached');
  const seen = requests.map(({ method, headers }) => `${method} ${headers.authorization}`);
  expect(seen).toEqual(['POST secret', 'GET undefined']);

  // The connection that is now pooled must not serve a caller without the capability.
  await expect(guardedFetch(at('a.example'), {}, [])).rejects.toMatchObject({
    reason: 'local_network_capability_required',
    isRedirect: false,
  });
  expect(requests).toHaveLength(2);
  for (const target of [at('router.example'), 'http://169.254.169.254/', 'file:///etc/passwd']) {
    const redirected = guardedFetch(`${at('a.example')}?to=${target}`, {}, ['local_network']);
    await expect(redirected, target).rejects.toMatchObject({ isRedirect: true });
  }
});
