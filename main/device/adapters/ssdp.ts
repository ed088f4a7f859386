// UPnP discovery. It stops at the advertisement: fetching a description needs `lan_network`.
import { randomUUID } from 'node:crypto';
import { createSocket, type RemoteInfo } from 'node:dgram';
import type { ssdpActions } from '../../../contracts/app-bridge/actions/devices.ts';
import { audit } from '../audit-log.ts';
import { destinationAt, requireNetworkGrant } from '../destinations.ts';
import { type DeviceCall, type DeviceHandlers, lanInterface } from '../device-call.ts';
import { Handles } from '../handles.ts';

type SsdpEntry = NonNullable<ReturnType<typeof parseAdvertisement>>;

interface BrowseParams {
  searchTarget?: string;
  mxSeconds?: number;
  listenMs?: number;
  sendCount?: number;
}

const group = destinationAt('udp', '239.255.255.250', 1900);
const sendSpacingMs = 250;
const maxEntries = 1000;
/** How long the result of an ended search waits for the page. */
const resultLifeMs = 60_000;
const searches = new Handles<{ result: Promise<SsdpEntry[]>; end(): boolean }>();

export const ssdpHandlers: DeviceHandlers<typeof ssdpActions> = {
  'net.ssdp.browse': browse,
  'net.ssdp.discoverAll': browse,
  async 'net.ssdp.result'({ browseId }, { appId }) {
    const entries = await searches.get(appId, browseId).result;
    searches.close(appId, browseId);
    return entries;
  },
  'net.ssdp.cancel': ({ browseId }, { appId }) => searches.find(appId, browseId)?.end() ?? false,
};

async function browse(params: BrowseParams, call: DeviceCall) {
  await requireNetworkGrant(call, group, {
    en: 'look for UPnP devices on your local network',
    zh: '在局域网中查找 UPnP 设备',
  });
  const { appId } = call;
  const browseId = randomUUID();
  const search = startSearch(params, ({ message }) => {
    const meta = { browseId, error: message };
    audit({ category: 'network', action: 'ssdp_socket_error', appId, outcome: 'error', meta });
  });
  searches.add(call, browseId, search, search.end);
  void search.result.then(() =>
    setTimeout(() => searches.close(appId, browseId), resultLifeMs).unref(),
  );
  return { browseId };
}

function startSearch(params: BrowseParams, onError: (error: Error) => void) {
  const { searchTarget = 'ssdp:all', mxSeconds = 3, listenMs = 4000, sendCount = 3 } = params;
  const clamp = (value: number) => Math.min(5, Math.max(1, Math.round(value)));
  const message = [
    'M-SEARCH * HTTP/1.1',
    `HOST: ${group.address}:${group.port}`,
    'MAN: "ssdp:discover"',
    `MX: ${clamp(mxSeconds)}`,
    `ST: ${searchTarget}`,
    'USER-AGENT: kivostrell/1.0 UPnP/1.1',
    '\r\n',
  ].join('\r\n');
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  const entries = new Map<string, SsdpEntry>();
  const { promise: result, resolve } = Promise.withResolvers<SsdpEntry[]>();
  const timers = [setTimeout(end, Math.max(1000, listenMs))];

  function end(): boolean {
    if (timers.length === 0) return false;
    for (const timer of timers.splice(0)) clearTimeout(timer);
    socket.close();
    resolve([...entries.values()]);
    return true;
  }

  socket.on('error', (error) => {
    onError(error);
    end();
  });
  socket.on('message', (bytes, from) => {
    const entry = parseAdvertisement(`${bytes}`, from);
    if (entry && !entries.has(entry.usn) && entries.size < maxEntries)
      entries.set(entry.usn, entry);
  });
  socket.bind({ address: lanInterface() }, () => {
    if (timers.length === 0) return;
    try {
      socket.setMulticastInterface(lanInterface() ?? '0.0.0.0');
      socket.setMulticastTTL(4);
      socket.setBroadcast(true);
    } catch {
      // Some systems refuse these without elevated rights; the search works all the same.
    }
    const send = () =>
      socket.send(message, group.port, group.address, (error) => error && onError(error));
    for (let n = 0; n < clamp(sendCount); n++) timers.push(setTimeout(send, n * sendSpacingMs));
  });
  return { result, end };
}

function parseAdvertisement(text: string, { address, port }: RemoteInfo) {
  const [firstLine = '', ...lines] = text.split(/\r?\n/);
  if (!/^(HTTP\/1\.1 200|NOTIFY\s)/i.test(firstLine)) return undefined;
  const headers: Record<string, string> = Object.fromEntries(
    lines.flatMap((line) => {
      const colon = line.indexOf(':');
      return colon < 0
        ? []
        : [[line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim()]];
    }),
  );
  const { location, usn, st = headers.nt, server = '' } = headers;
  if (!location || !usn || !st) return undefined;
  const maxAge = /max-age\s*=\s*(\d+)/i.exec(headers['cache-control'] ?? '')?.[1];
  const seenAt = new Date().toISOString();
  return {
    location,
    usn,
    st,
    server,
    ...(maxAge && { maxAge: Number(maxAge) }),
    from: { address, port },
    headers,
    seenAt,
  };
}
