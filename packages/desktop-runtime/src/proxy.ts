// Which proxy a URL goes through. The browser offers no way to ask it, so this reads the same
// sources: the proxy variables if any is set, else the system's settings.
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { BlockList, isIP } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { askProxyScript } from './proxy-script.ts';

/** Proxies as `[scheme://]host:port`. `other` serves a protocol that has none of its own. */
interface ProxySettings {
  http?: string | undefined;
  https?: string | undefined;
  other?: string | undefined;
  bypass: string[];
  /** The URL of an auto-config script. The other settings apply only if it gives no answer. */
  script?: string | undefined;
}

/** In PAC syntax. Settings that cannot be read mean a direct connection. */
export async function resolveProxy(url: string): Promise<string> {
  const settings = readEnvironment(process.env) ?? (await readSystem().catch(() => undefined));
  const target = new URL(url);
  const answer = settings?.script && (await askProxyScript(settings.script, target));
  return answer || chooseProxy(settings, target);
}

export function chooseProxy(settings: ProxySettings | undefined, url: URL): string {
  if (!settings || settings.bypass.some((rule) => isBypassed(url, rule))) return 'DIRECT';
  const proxy = (isSecure(url) ? settings.https : settings.http) || settings.other;
  if (!proxy) return 'DIRECT';
  const [, scheme = 'http', target] = /^(?:(\w+):\/\/)?(.*?)\/?$/.exec(proxy.trim()) ?? [];
  return `${scheme.toLowerCase() === 'http' ? 'PROXY' : scheme.toUpperCase()} ${target}`;
}

const isSecure = ({ protocol }: URL) => protocol === 'https:' || protocol === 'wss:';

function isBypassed(url: URL, rule: string): boolean {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (rule === '<local>') return !/[.:]/.test(host);
  if (rule.includes('/') || isIP(rule)) return isInRange(host, rule);
  const [, name = '', port] = /^(.*?)(?::(\d+))?$/.exec(rule.toLowerCase()) ?? [];
  if (port && port !== (url.port || (isSecure(url) ? '443' : '80'))) return false;
  const domain = name.replace(/^\*?\./, '');
  const pattern = domain.replace(/[^\w*-]/g, '\\$&').replaceAll('*', '.*');
  return domain !== '' && new RegExp(`(^|\\.)${pattern}$`).test(url.hostname);
}

function isInRange(host: string, range: string): boolean {
  const [address = '', bits] = range.split('/');
  const version = isIP(address);
  if (!version || isIP(host) !== version) return false;
  const [family, allBits] = version === 4 ? (['ipv4', 32] as const) : (['ipv6', 128] as const);
  const prefix = Number(bits ?? allBits);
  if (!Number.isInteger(prefix) || prefix < 0 || prefix > allBits) return false;
  const list = new BlockList();
  list.addSubnet(address, prefix, family);
  return list.check(host, family);
}

export function readEnvironment(env: NodeJS.ProcessEnv): ProxySettings | undefined {
  const read = (name: string) => env[name] || env[name.toUpperCase()];
  const [http, https, other] = [read('http_proxy'), read('https_proxy'), read('all_proxy')];
  const script = read('auto_proxy');
  if (!http && !https && !other && !script) return undefined;
  return { http, https, other: other ?? http, bypass: splitRules(read('no_proxy')), script };
}

async function readSystem(): Promise<ProxySettings | undefined> {
  if (process.platform === 'darwin') return parseScutil(await run('scutil', '--proxy'));
  if (process.platform === 'win32') {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
    return parseRegistry(await run('reg', 'query', key));
  }
  const { XDG_CURRENT_DESKTOP: desktop, XDG_CONFIG_HOME: configHome } = process.env;
  if (!desktop) return undefined;
  if (desktop.split(':').includes('KDE')) {
    const file = join(configHome || join(homedir(), '.config'), 'kioslaverc');
    return parseKdeConfig(await readFile(file, 'utf8'));
  }
  return parseGsettings(await run('gsettings', 'list-recursively', 'org.gnome.system.proxy'));
}

export function parseScutil(output: string): ProxySettings {
  const read = (key: string) => new RegExp(`^\\s*${key} : (.*)$`, 'm').exec(output)?.[1];
  const proxy = (kind: string, scheme = 'http') =>
    read(`${kind}Enable`) === '1'
      ? `${scheme}://${read(`${kind}Proxy`)}:${read(`${kind}Port`)}`
      : undefined;
  const exceptions = /ExceptionsList : <array> \{([^}]*)/.exec(output)?.[1];
  const bypass = splitRules(exceptions?.replace(/\b\d+ : /g, ''));
  if (read('ExcludeSimpleHostnames') === '1') bypass.push('<local>');
  const script =
    read('ProxyAutoConfigEnable') === '1' ? read('ProxyAutoConfigURLString') : undefined;
  return {
    http: proxy('HTTP'),
    https: proxy('HTTPS'),
    other: proxy('SOCKS', 'socks5'),
    bypass,
    script,
  };
}

export function parseRegistry(output: string): ProxySettings {
  const read = (key: string) => new RegExp(`^\\s*${key} +REG_\\w+ +(\\S.*)`, 'm').exec(output)?.[1];
  const script = read('AutoConfigURL');
  const server = (Number(read('ProxyEnable')) === 1 && read('ProxyServer')) || '';
  const bypass = splitRules(read('ProxyOverride'));
  if (!server.includes('=')) return { other: server, bypass, script };
  const { http, https, socks } = Object.fromEntries(
    splitRules(server).map((one) => one.split('=')),
  );
  return { http, https, other: socks && `socks5://${socks}`, bypass, script };
}

export function parseGsettings(output: string): ProxySettings | undefined {
  const read = (key: string) =>
    new RegExp(`^\\S*${key} (.*)$`, 'm').exec(output)?.[1]?.replace(/^@as|^\[|\]$|'/g, '');
  if (read('proxy mode') === 'auto') return scriptOnly(read('proxy autoconfig-url'));
  if (read('proxy mode') !== 'manual') return undefined;
  const proxy = (kind: string, scheme = 'http') =>
    read(`${kind} host`) && `${scheme}://${read(`${kind} host`)}:${read(`${kind} port`)}`;
  const bypass = splitRules(read('proxy ignore-hosts'));
  return { http: proxy('http'), https: proxy('https'), other: proxy('socks', 'socks5'), bypass };
}

export function parseKdeConfig(text: string): ProxySettings | undefined {
  const read = (key: string) => new RegExp(`^${key}(?:\\[\\$\\w+\\])?=(.*)`, 'm').exec(text)?.[1];
  if (read('ProxyType') === '2') return scriptOnly(read('Proxy Config Script'));
  // "Only these hosts" cannot be expressed as a list of exceptions.
  if (read('ProxyType') !== '1' || read('ReversedException') === 'true') return undefined;
  // A space separates host and port.
  const proxy = (kind: string) => read(`${kind}Proxy`)?.trim().replace(' ', ':');
  const socks = proxy('socks')?.replace(/^\w+:\/\//, '');
  const bypass = splitRules(read('NoProxyFor'));
  return {
    http: proxy('http'),
    https: proxy('https'),
    other: socks && `socks5://${socks}`,
    bypass,
  };
}

/** Linux desktops also take a path for the script. */
function scriptOnly(address = ''): ProxySettings {
  return { script: address.startsWith('/') ? pathToFileURL(address).href : address, bypass: [] };
}

const splitRules = (list = '') => list.split(/[\s,;]+/).filter(Boolean);

async function run(program: string, ...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)(program, args, { timeout: 5000, windowsHide: true });
  return stdout;
}
