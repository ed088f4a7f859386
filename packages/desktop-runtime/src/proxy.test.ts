import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  chooseProxy,
  parseGsettings,
  parseKdeConfig,
  parseRegistry,
  parseScutil,
  readEnvironment,
  resolveProxy,
} from './proxy.ts';
import { askProxyScript } from './proxy-script.ts';

const variables = readEnvironment({
  HTTPS_PROXY: 'http://me:secret@secure:8080/',
  all_proxy: 'socks5://rest:1080',
  no_proxy: '.corp.test, port.test:8443,10.0.0.0/8,::1,1.2.3.4/99',
});
const scutil = parseScutil(`<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
  }
  HTTPEnable : 0
  HTTPProxy : off
  HTTPSEnable : 1
  HTTPSPort : 7890
  HTTPSProxy : mac
}`);
const registry = (isOn: number, server: string) =>
  parseRegistry(
    [
      `    ProxyEnable    REG_DWORD    0x${isOn}`,
      `    ProxyServer    REG_SZ    ${server}`,
      '    ProxyOverride    REG_SZ    192.168.*;<local>',
    ].join('\r\n'),
  );
const gsettings = (mode: string) =>
  parseGsettings(`org.gnome.system.proxy ignore-hosts ['localhost', 'near.test']
org.gnome.system.proxy autoconfig-url 'http://pac.test/a'
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.https host 'linux'
org.gnome.system.proxy.https port 3128`);
const kde = (type: number) =>
  parseKdeConfig(`[Proxy Settings]
NoProxyFor=near.test
Proxy Config Script[$e]=/etc/proxy.pac
ProxyType=${type}
httpsProxy=http://kde 3128
socksProxy=socks://rest 1080`);

test.for([
  [variables, 'https://api.test', 'PROXY me:secret@secure:8080'],
  [variables, 'http://api.test', 'SOCKS5 rest:1080'],
  [variables, 'https://a.corp.test', 'DIRECT'],
  [variables, 'http://notcorp.test', 'SOCKS5 rest:1080'],
  [variables, 'https://port.test:8443', 'DIRECT'],
  [variables, 'http://port.test', 'SOCKS5 rest:1080'],
  [variables, 'http://10.1.2.3', 'DIRECT'],
  [variables, 'http://1.2.3.4', 'SOCKS5 rest:1080'],
  [variables, 'http://[::1]', 'DIRECT'],
  [readEnvironment({ http_proxy: 'a:1', NO_PROXY: '*' }), 'http://api.test', 'DIRECT'],
  [scutil, 'https://api.test', 'PROXY mac:7890'],
  [scutil, 'http://api.test', 'DIRECT'],
  [scutil, 'https://printer.local', 'DIRECT'],
  [registry(1, 'all:80'), 'https://api.test', 'PROXY all:80'],
  [registry(0, 'all:80'), 'https://api.test', 'DIRECT'],
  [registry(1, 'http=a:1;https=b:2'), 'https://api.test', 'PROXY b:2'],
  [registry(1, 'all:80'), 'https://intranet', 'DIRECT'],
  [registry(1, 'all:80'), 'https://192.168.0.9', 'DIRECT'],
  [gsettings('manual'), 'https://api.test', 'PROXY linux:3128'],
  [gsettings('manual'), 'http://api.test', 'DIRECT'],
  [gsettings('manual'), 'https://near.test', 'DIRECT'],
  [gsettings('none'), 'https://api.test', 'DIRECT'],
  [kde(1), 'https://api.test', 'PROXY kde:3128'],
  [kde(1), 'http://api.test', 'SOCKS5 rest:1080'],
  [kde(1), 'https://near.test', 'DIRECT'],
  [kde(0), 'https://api.test', 'DIRECT'],
] as const)('the proxy of a URL, case %#', ([settings, url, answer]) => {
  expect(chooseProxy(settings, new URL(url))).toBe(answer);
});

const scutilScript = (isOn: number) =>
  parseScutil(`  ProxyAutoConfigEnable : ${isOn}\n  ProxyAutoConfigURLString : http://pac.test/a`);

test.for([
  [scutilScript(1), 'http://pac.test/a'],
  [scutilScript(0), undefined],
  [parseRegistry('    AutoConfigURL    REG_SZ    http://pac.test/a\r\n'), 'http://pac.test/a'],
  [gsettings('auto'), 'http://pac.test/a'],
  [gsettings('manual'), undefined],
  [kde(2), 'file:///etc/proxy.pac'],
  [kde(1), undefined],
] as const)('the auto-config script of the settings, case %#', ([settings, script]) => {
  expect(settings?.script).toBe(script);
});

async function serveScript(body: string) {
  const served = { address: '', downloads: 0 };
  const server = createServer((_request, response) => {
    served.downloads++;
    response.end(`function FindProxyForURL(url, host) { ${body} }`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    server.close();
    vi.unstubAllEnvs();
  });
  served.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/proxy.pac`;
  vi.stubEnv('auto_proxy', served.address);
  vi.stubEnv('https_proxy', 'manual:1');
  return served;
}

test('an auto-config script chooses the proxy, from the origin alone and once for it', async () => {
  const served = await serveScript(`
    if (isInNet(dnsResolve('127.0.0.1'), '127.0.0.0', '255.0.0.0') && url === 'https://api.test/')
      return 'PROXY scripted:80; DIRECT';
    return 'DIRECT';`);
  expect(await resolveProxy('https://api.test/v1?key=secret')).toBe('PROXY scripted:80; DIRECT');
  expect(await resolveProxy('https://api.test/v2')).toBe('PROXY scripted:80; DIRECT');
  expect(served.downloads).toBe(1);
  expect(await resolveProxy('https://other.test')).toBe('DIRECT');
});

test('a script cannot reach Node, and the manual settings stand in when it fails', async () => {
  await serveScript(`
    if (host === 'broken.test') throw new Error('broken');
    var escape = dnsDomainIs.constructor('return typeof process');
    return 'PROXY ' + escape() + ':80';`);
  expect(await resolveProxy('https://api.test')).toBe('PROXY undefined:80');
  expect(await resolveProxy('https://broken.test')).toBe('PROXY manual:1');
});

test('a script that never ends is given up', async () => {
  const { address } = await serveScript('for (;;) {}');
  expect(await askProxyScript(address, new URL('https://api.test'), 1500)).toBeUndefined();
});
