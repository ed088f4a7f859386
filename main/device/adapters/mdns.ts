// Finds and announces DNS-SD services.
import type { Service } from 'bonjour-service';
import type { mdnsActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { lazy } from '../../core/lazy.ts';
import { destinationAt, requireNetworkGrant } from '../destinations.ts';
import { type DeviceHandlers, lanInterface, loadLibrary } from '../device-call.ts';
import { Handles } from '../handles.ts';

type MdnsService = Pick<
  InstanceType<typeof Service>,
  'name' | 'type' | 'host' | 'addresses' | 'port' | 'txt'
>;

const maxServicesPerBrowse = 1000;
const group = destinationAt('udp', '224.0.0.251', 5353);
const browses = new Handles<MdnsService[]>();
const publications = new Handles<true>();
let lastId = 0;

export const mdnsResponder = lazy(async () => {
  const { Bonjour } = await loadLibrary('mDNS', () => import('bonjour-service'));
  const address = lanInterface();
  const warn = (error: Error) => console.warn(`[device-broker] mDNS: ${error.message}`);
  const responder = new Bonjour(
    address ? ({ interface: address, bind: '0.0.0.0' } as object) : {},
    warn,
  );
  // The library leaves its socket's errors unhandled, such as port 5353 being taken.
  (responder as unknown as { server: { mdns: NodeJS.EventEmitter } }).server.mdns.on('error', warn);
  return responder;
});

export const mdnsHandlers: DeviceHandlers<typeof mdnsActions> = {
  async 'net.mdns.browse'({ type }, call) {
    await requireNetworkGrant(call, group, {
      en: `look for services on your local network: ${type}`,
      zh: `在局域网中查找服务：${type}`,
    });
    const seen: MdnsService[] = [];
    const browser = (await mdnsResponder.load()).find(parseServiceType(type), (found) => {
      const { name, host, addresses, port, txt } = found;
      if (seen.length >= maxServicesPerBrowse) return;
      seen.push({ name, type: found.type || type, host, addresses, port, txt });
    });
    const handleId = `mdns-b${++lastId}`;
    browses.add(call, handleId, seen, () => browser.stop());
    return { handleId };
  },
  'net.mdns.snapshot': ({ handleId }, { appId }) => [...(browses.find(appId, handleId) ?? [])],
  'net.mdns.stopBrowse': ({ handleId }, { appId }) => browses.close(appId, handleId),
  async 'net.mdns.publish'({ name, type, port, txt = {} }, call) {
    await requireNetworkGrant(call, group, {
      en: `announce a service on your local network: ${name} (${type})`,
      zh: `在局域网中发布服务：${name} (${type})`,
    });
    const texts = Object.fromEntries(Object.entries(txt).map(([key, value]) => [key, `${value}`]));
    const responder = await mdnsResponder.load();
    const service = responder.publish({ name, port, txt: texts, ...parseServiceType(type) });
    const handleId = `mdns-p${++lastId}`;
    publications.add(call, handleId, true, () => service.stop());
    return { handleId };
  },
  'net.mdns.unpublish': ({ handleId }, { appId }) => publications.close(appId, handleId),
};

/** Takes both "http" and "_http._tcp". */
function parseServiceType(text: string): { type: string; protocol: 'tcp' | 'udp' } {
  const [name = '', protocol] = text.split('.');
  return { type: name.replace(/^_/, ''), protocol: protocol === '_udp' ? 'udp' : 'tcp' };
}
