// Decides which addresses untrusted code may reach through us. It judges a URL as written; what a
// host name resolves to is checked at connection time by `guarded-network.ts`.
import { networkInterfaces } from 'node:os';
import ipaddr from 'ipaddr.js';

export type BlockReason =
  | 'invalid_url'
  | 'only_http_https_allowed'
  | 'cloud_metadata_blocked'
  | 'local_network_capability_required'
  | 'lan_network_capability_required';

export type NetworkDecision = { blocked: false } | { blocked: true; reason: BlockReason };

type Zone = 'metadata' | 'local' | 'lan' | 'public';

/** Metadata services outside the IPv4 link-local range. */
const metadataHosts = ['metadata.google.internal', '100.100.100.200', 'fd00:ec2::254'];
const localRanges = ['loopback', 'unspecified'];
const lanRanges = [
  'private',
  'uniqueLocal',
  'linkLocal',
  'deprecatedSiteLocal',
  'carrierGradeNat',
  'multicast',
  'broadcast',
];
/** IPv6 prefixes that carry an IPv4 address, each with the byte at which it starts. */
const embeddingPrefixes = [
  ['::/96', 12],
  ['::ffff:0:0:0/96', 12],
  ['64:ff9b::/96', 12],
  ['2002::/16', 2],
] as const;

export function shouldBlockNetworkRequest(
  targetUrl: string,
  capabilities: readonly string[],
): NetworkDecision {
  const url = URL.parse(targetUrl);
  if (!url) return { blocked: true, reason: 'invalid_url' };
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    return { blocked: true, reason: 'only_http_https_allowed' };
  }
  const reason = findHostBlock(url.hostname, capabilities);
  return reason ? { blocked: true, reason } : { blocked: false };
}

/** Why a host name or IP address is out of bounds; undefined if it is not. */
export function findHostBlock(
  host: string,
  capabilities: readonly string[],
): BlockReason | undefined {
  const zone = zoneOf(normalizeHostForSSRF(host));
  if (zone === 'metadata') return 'cloud_metadata_blocked';
  if (zone === 'public' || capabilities.includes('lan_network')) return undefined;
  if (zone === 'lan') return 'lan_network_capability_required';
  return capabilities.includes('local_network') ? undefined : 'local_network_capability_required';
}

/** The capability that a URL needs beyond `network`; undefined for public and unparsable ones. */
export function networkCapabilityForUrl(url: string): 'local_network' | 'lan_network' | undefined {
  const host = URL.parse(url)?.hostname;
  const zone = host && zoneOf(normalizeHostForSSRF(host));
  if (zone === 'local') return 'local_network';
  return zone === 'lan' ? 'lan_network' : undefined;
}

/** Lower case, without a final dot or brackets, and with every IPv4 spelling as a dotted quad. */
export function normalizeHostForSSRF(rawHost: string): string {
  const written = rawHost.toLowerCase().replace(/\.$/, '');
  const host = (URL.parse(`http://${written}`)?.hostname ?? written).replace(/^\[(.*)\]$/, '$1');
  return ipaddr.IPv6.isValid(host) ? ipaddr.process(host).toString() : host;
}

export type NetworkSegment = 'localhost' | 'private' | 'public' | 'broadcast' | 'link-local';

/** Classifies an IP address. Multicast, and the broadcast addresses of our subnets, are `broadcast`. */
export function networkSegmentOf(rawAddress: string): NetworkSegment {
  const address = normalizeHostForSSRF(rawAddress);
  const range = ipaddr.parse(address).range();
  if (range === 'linkLocal') return 'link-local';
  const zone = zoneOf(address);
  if (zone === 'local') return 'localhost';
  if (range === 'multicast' || range === 'broadcast' || isSubnetBroadcast(address))
    return 'broadcast';
  return zone === 'public' ? 'public' : 'private';
}

/** Reading the interfaces takes a system call, and such an address always ends in two set bits. */
const isSubnetBroadcast = (address: string) =>
  Number(address.split('.')[3]) % 4 === 3 &&
  Object.values(networkInterfaces())
    .flatMap((addresses = []) => addresses)
    .some(
      ({ family, cidr }) =>
        family === 'IPv4' &&
        cidr &&
        !/\/3[12]$/.test(cidr) &&
        `${ipaddr.IPv4.broadcastAddressFromCIDR(cidr)}` === address,
    );

function zoneOf(host: string): Zone {
  if (metadataHosts.includes(host) || host.startsWith('169.254.')) return 'metadata';
  if (!ipaddr.isValid(host)) return zoneOfName(host);
  const address = ipaddr.parse(host);
  const range = address.range();
  if (localRanges.includes(range)) return 'local';
  const embedded = address instanceof ipaddr.IPv6 && embeddedIPv4(address);
  if (embedded) return zoneOf(embedded);
  return lanRanges.includes(range) ? 'lan' : zoneByInterfaces(address);
}

/** This computer and those beside it can have public addresses too, above all in IPv6. */
function zoneByInterfaces(address: ipaddr.IPv4 | ipaddr.IPv6): Zone {
  const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
  if (own.some((one) => `${ipaddr.parse(one.address)}` === `${address}`)) return 'local';
  const isBeside = own.some(
    ({ family, cidr }) =>
      family === 'IPv6' &&
      cidr &&
      address instanceof ipaddr.IPv6 &&
      address.match(ipaddr.IPv6.parseCIDR(cidr)),
  );
  return isBeside ? 'lan' : 'public';
}

function zoneOfName(name: string): Zone {
  if (`.${name}`.endsWith('.localhost')) return 'local';
  return /\.local$|^(10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(name) ? 'lan' : 'public';
}

function embeddedIPv4(address: ipaddr.IPv6): string | undefined {
  const found = embeddingPrefixes.find(([prefix]) => address.match(ipaddr.IPv6.parseCIDR(prefix)));
  return (
    found &&
    address
      .toByteArray()
      .slice(found[1], found[1] + 4)
      .join('.')
  );
}
