// The permissions and addresses that a temporary host's pages may use. A policy is immutable.
import type { Session } from '@kivostrell/desktop-runtime/interface';
import { isText } from '../../contracts/records.ts';
import { OWN_ADDRESS_PATTERNS } from '../app-content/schemes.ts';

interface SandboxPolicyConfig {
  permissionAllowlist: Set<string>;
  network: { origins: Set<string>; urlPrefixes: Set<string> };
  /** Marks the policy's log lines. */
  tag: string;
}

/** Refused whatever an allowlist says. */
const ABSOLUTE_DENY_PERMISSIONS: ReadonlySet<string> = new Set(
  `camera microphone media mediaKeySystem geolocation midi midiSysex hid serial usb bluetooth
  notifications system-wake-lock screen-wake-lock nfc idle-detection
  window-management window-placement display-capture fullscreen pointerLock
  persistent-storage background-sync background-fetch periodic-background-sync
  openExternal unknown`.split(/\s+/),
);

const internalPrefixes = ['kivostrell://', 'devtools://', 'chrome-devtools://', 'blob:', 'data:'];

export const isInternalAddress = (url: string) =>
  url === 'about:blank' || internalPrefixes.some((prefix) => url.startsWith(prefix));

export class SandboxPolicy {
  readonly kind = 'ephemeral-hard';
  readonly #config: SandboxPolicyConfig;

  private constructor(config: SandboxPolicyConfig) {
    this.#config = config;
  }

  /** Allows no permission and no outside address. */
  static ephemeralHard(tag: string): SandboxPolicy {
    const network = { origins: new Set<string>(), urlPrefixes: new Set<string>() };
    return new SandboxPolicy({ permissionAllowlist: new Set(), network, tag });
  }

  withNetworkOrigins(origins: Iterable<unknown>): SandboxPolicy {
    const config = this.snapshot();
    for (const origin of [...origins].filter(isText)) config.network.origins.add(origin);
    return new SandboxPolicy(config);
  }

  withUrlPrefixes(prefixes: Iterable<unknown>): SandboxPolicy {
    const config = this.snapshot();
    for (const prefix of [...prefixes].filter(isText)) {
      // Normalized, the host ends in a slash: "https://a.example" must not admit "a.example.org".
      const url = URL.parse(prefix);
      if (url) config.network.urlPrefixes.add(url.href);
    }
    return new SandboxPolicy(config);
  }

  withPermissionAllowlist(permissions: Iterable<unknown>): SandboxPolicy {
    const config = this.snapshot();
    for (const name of [...permissions].filter(isText)) {
      if (!ABSOLUTE_DENY_PERMISSIONS.has(name)) config.permissionAllowlist.add(name);
      else {
        console.warn(
          `[sandbox-policy:${config.tag}] permission "${name}" in ABSOLUTE_DENY — ignored`,
        );
      }
    }
    return new SandboxPolicy(config);
  }

  /** Replaces the session's permission handler and request filter. */
  applyTo(session: Pick<Session, 'handlePermissions' | 'filterRequests'>): void {
    const { permissionAllowlist, tag } = this.#config;
    session.handlePermissions(({ permission }) => {
      if (permissionAllowlist.has(permission)) return true;
      const why = ABSOLUTE_DENY_PERMISSIONS.has(permission)
        ? 'in ABSOLUTE_DENY'
        : 'not in allowlist';
      console.warn(`[sandbox:${tag}] permission "${permission}" ${why} — denied`);
      return false;
    });
    session.filterRequests(({ method, url }) => {
      if (this.#allows(url)) return true;
      console.warn(`[sandbox:${tag}] blocked request: ${method} ${url}`);
      return false;
    });
  }

  /**
   * Headers to send with every file, for what the request filter does not see. The content policy
   * covers WebSockets and workers; the allowlist covers WebRTC and preconnects, in newer browsers.
   */
  toResponseHeaders(): [name: string, value: string][] {
    const { origins, urlPrefixes } = this.#config.network;
    const outside = [...origins, ...urlPrefixes].flatMap(
      (address) => URL.parse(address)?.origin ?? [],
    );
    const patterns = [...OWN_ADDRESS_PATTERNS, ...outside].map((one) => `"${one}"`);
    return [
      [
        'content-security-policy',
        ["connect-src 'self' kivostrell: blob: data:", ...outside].join(' '),
      ],
      ['connection-allowlist', `(response-origin ${patterns.join(' ')}); redirects=allow`],
    ];
  }

  snapshot(): SandboxPolicyConfig {
    return structuredClone(this.#config);
  }

  #allows(url: string): boolean {
    const { origins, urlPrefixes } = this.#config.network;
    return (
      isInternalAddress(url) ||
      origins.has(URL.parse(url)?.origin ?? '') ||
      urlPrefixes.values().some((prefix) => url.startsWith(prefix))
    );
  }
}
