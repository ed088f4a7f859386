// Which servers an app's pages may reach by themselves: every public one, unless the user has switched
// the app's network off, or has yet to be asked. This computer and the home network need their capability.
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { networkCapabilities } from '../../contracts/capabilities/registry.ts';
import { buildAppCspHeader } from '../../contracts/page-runtime/page-policy.ts';
import { parseRecord, recordOf, textOf } from '../../contracts/records.ts';
import {
  allowedCapabilities,
  isNetworkHeld,
  isNetworkOff,
  isSwitchedOff,
} from '../app-access/allowed-capabilities.ts';
import { OWN_ADDRESS_PATTERNS } from './schemes.ts';
import { readServedManifest } from './served-folder.ts';

const fetchDirectives = ['connect-src', 'img-src', 'media-src', 'font-src'];
const ownSources = "'self' kivostrell: blob: data:";
const thisComputer = ['http', 'ws'].flatMap((scheme) =>
  ['localhost', '127.0.0.1'].map((host) => `${scheme}://${host}:*`),
);

/** Pages are secure, so the browser lets plain "http:" reach only this computer. */
const outside = ['https:', 'wss:'];

export interface NetworkRights {
  /** The user has switched off the network, or this computer and the home network. */
  isOff: boolean;
  /** It is off until the user has been asked, so the browser reports what it refuses. */
  isHeld?: boolean;
  isLocalOff: boolean;
  capabilities: readonly string[];
}

export function networkRightsOf(appId: string, folder: string): NetworkRights {
  const localRights = ['local_network', 'lan_network', 'webrtc_lan'];
  return {
    isOff: isNetworkOff(appId),
    isHeld: isNetworkHeld(appId),
    isLocalOff: localRights.some((name) => isSwitchedOff(appId, name)),
    capabilities: allowedCapabilities(
      appId,
      declaredCapabilities(readServedManifest(folder)) ?? [],
    ),
  };
}

/** Where the browser reports refused requests, in the app's folder. */
export const REFUSALS = '.refused';

/** The address in a browser's report, if the page may reach it once the network is on. */
export function findRefused(report: string): string | undefined {
  const details = recordOf(parseRecord(report)?.['csp-report']);
  const directive = textOf(details['effective-directive']);
  const address = textOf(details['blocked-uri']);
  const isOutside = outside.some((scheme) => address.startsWith(scheme));
  return isOutside && fetchDirectives.includes(directive) ? address : undefined;
}

const narrowTo = (servers: readonly string[]) => [
  `default-src ${ownSources} 'unsafe-inline' 'wasm-unsafe-eval'`,
  ...fetchDirectives.map((name) => [name, ownSources, ...servers].join(' ')),
];

/** For a page that has loaded. A frame with another of the app's pages would have a policy of its own. */
export const offlinePolicy = [...narrowTo([]), 'frame-src blob: data:'].join('; ');

/** For all of an app's files: workers have policies of their own. */
export function buildNetworkHeaders(
  appId: string,
  { isOff, isHeld, isLocalOff, capabilities }: NetworkRights,
) {
  const has = (names: string[]) => names.some((name) => capabilities.includes(name));
  const servers = [
    ...(isOff ? [] : outside),
    ...(has(['local_network', 'lan_network']) ? thisComputer : []),
  ];
  const narrowed = [...narrowTo(servers), ...(isHeld ? [`report-uri /${appId}/${REFUSALS}`] : [])];
  // WebRTC can send to any address.
  const mayUseWebRtc = !isOff && !isLocalOff && has(networkCapabilities);
  return {
    // Two policies, and a request has to satisfy both.
    'content-security-policy': `${buildAppCspHeader()}, ${narrowed.join('; ')}`,
    // In newer browsers, any such list rules out WebRTC. It also holds for links, and one that it
    // refuses replaces the app with an error page.
    ...(!mayUseWebRtc && {
      'connection-allowlist': `(response-origin ${isOff ? toPatterns(servers) : '"*://*:*/*"'}); redirects=allow`,
    }),
  };
}

const toPatterns = (sources: readonly string[]) =>
  [...OWN_ADDRESS_PATTERNS, ...sources].map((source) => `"${source}"`).join(' ');

/**
 * For an app without network: keeps its links from leading to an error page. If the user has yet to be
 * asked, it requests the address instead, which the browser refuses and reports.
 */
export const buildStayOnPageScript = ({ isHeld }: Pick<NetworkRights, 'isHeld'>) =>
  `<script>navigation.addEventListener('navigate', (event) => {
  const { protocol, origin, href } = new URL(event.destination.url);
  if (!/^https?:$/.test(protocol) || origin === location.origin) return;
  event.preventDefault();${isHeld ? '\n  fetch(href).catch(() => {});' : ''}
})</script>`;
