// Which addresses a tab may load, and which of them open as sign-in popups.
import { extractHostname } from './allowlist.ts';
import { isHttp } from './redact-url.ts';

const IDENTITY_HOSTS = ['accounts.google.com', 'login.microsoftonline.com', 'appleid.apple.com'];
const CODE_HOST = 'github.com';
const TENANT_DOMAINS = ['auth0.com', 'okta.com', 'okta-emea.com'];
/** The runtime serves our own schemes under these reserved names. */
const ownHost = /\.(invalid|(kivoshell|kivostrell|quarnstrell)\.localhost)$/;
const SIGN_IN_SEGMENT = /\/(?:oauth2?|authorize|sso|saml|openid|oidc)(?:\/|$)/;

/** Why a tab must not load this address; undefined if it may. */
export function findNavigationRefusal(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url) return 'malformed URL';
  if (!isHttp(url)) return `rejected non-http(s) scheme "${url.protocol}"`;
  if (ownHost.test(extractHostname(address) ?? '')) return 'rejected reserved host';
  return undefined;
}

/** A sign-in needs its opener, so it cannot become a tab. */
export function shouldPreserveOpenerPopup(address: string): boolean {
  if (findNavigationRefusal(address)) return false;
  const { hostname, pathname } = new URL(address);
  const path = pathname.toLowerCase();
  if (hostname === CODE_HOST) return path.startsWith('/login/oauth');
  const isBelow = (domain: string) => hostname.endsWith(`.${domain}`);
  return (
    IDENTITY_HOSTS.includes(hostname) ||
    [...IDENTITY_HOSTS, CODE_HOST, ...TENANT_DOMAINS].some(isBelow) ||
    SIGN_IN_SEGMENT.test(path)
  );
}

/** The launch URL of the first tab, from the manifest's `default_url`. */
export function resolveBrowserWebviewUrl(defaultUrl: unknown): string | undefined {
  const text = typeof defaultUrl === 'string' ? defaultUrl.trim() : '';
  const url = URL.parse(text);
  const isAppPage = url?.protocol === 'kivostrell:' && url.host === 'apps';
  return url?.protocol === 'https:' || isAppPage ? text : undefined;
}
