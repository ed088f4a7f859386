// Which servers an app's pages may reach by themselves: every public one, unless the user has
// switched the app's network off. This computer and the home network need their capability.
import { declaredCapabilities } from '../../contracts/capabilities/legacy-permissions.ts';
import { buildAppCspHeader } from '../../contracts/page-runtime/page-policy.ts';
import {
  allowedCapabilities,
  isNetworkOff,
  isSwitchedOff,
  networkCapabilities,
} from '../app-access/allowed-capabilities.ts';
import { OWN_ADDRESS_PATTERNS } from './schemes.ts';
import { readServedManifest } from './served-folder.ts';

const fetchDirectives = ['connect-src', 'img-src', 'media-src', 'font-src'];
const ownSources = "'self' kivostrell: blob: data:";
const thisComputer = ['http', 'ws'].flatMap((scheme) =>
  ['localhost', '127.0.0.1'].map((host) => `${scheme}://${host}:*`),
);

export interface NetworkRights {
  /** The user has switched off the network, or this computer and the home network. */
  isOff: boolean;
  isLocalOff: boolean;
  capabilities: readonly string[];
}

export function networkRightsOf(appId: string, folder: string): NetworkRights {
  const localRights = ['local_network', 'lan_network', 'webrtc_lan'];
  return {
    isOff: isNetworkOff(appId),
    isLocalOff: localRights.some((name) => isSwitchedOff(appId, name)),
    capabilities: allowedCapabilities(
      appId,
      declaredCapabilities(readServedManifest(folder)) ?? [],
    ),
  };
}

/** For all of an app's files: workers have policies of their own. */
export function buildNetworkHeaders({ isOff, isLocalOff, capabilities }: NetworkRights) {
  const has = (names: string[]) => names.some((name) => capabilities.includes(name));
  // Pages are secure, so the browser lets plain "http:" reach only this computer.
  const outside = [
    ...(isOff ? [] : ['https:', 'wss:']),
    ...(has(['local_network', 'lan_network']) ? thisComputer : []),
  ];
  const narrowed = [
    `default-src ${ownSources} 'unsafe-inline' 'wasm-unsafe-eval'`,
    ...fetchDirectives.map((name) => [name, ownSources, ...outside].join(' ')),
  ];
  // WebRTC can send to any address.
  const mayUseWebRtc = !isOff && !isLocalOff && has(networkCapabilities);
  return {
    // Two policies, and a request has to satisfy both.
    'content-security-policy': `${buildAppCspHeader()}, ${narrowed.join('; ')}`,
    // In newer browsers, any such list rules out WebRTC. It also holds for links, and one that it
    // refuses replaces the app with an error page.
    ...(!mayUseWebRtc && {
      'connection-allowlist': `(response-origin ${isOff ? toPatterns(outside) : '"*://*:*/*"'}); redirects=allow`,
    }),
  };
}

const toPatterns = (sources: readonly string[]) =>
  [...OWN_ADDRESS_PATTERNS, ...sources].map((source) => `"${source}"`).join(' ');

/** For an app without network: keeps its links from leading to an error page. */
export const stayOnPageScript = `<script>navigation.addEventListener('navigate', (event) => {
  const { protocol, origin } = new URL(event.destination.url);
  if (/^https?:$/.test(protocol) && origin !== location.origin) event.preventDefault();
})</script>`;
