import { expect, test } from 'vitest';
import {
  chooseProxy,
  parseGsettings,
  parseRegistry,
  parseScutil,
  readEnvironment,
} from './proxy.ts';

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
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.https host 'linux'
org.gnome.system.proxy.https port 3128`);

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
] as const)('the proxy of a URL, case %#', ([settings, url, answer]) => {
  expect(chooseProxy(settings, new URL(url))).toBe(answer);
});
