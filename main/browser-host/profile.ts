// What sites learn about a browser partition: a plain user agent and the user's languages.
import type { PageEvents, Session } from '@kivostrell/desktop-runtime/interface';
import { lowerCaseHeaders } from './network-risk.ts';
import { isHttp } from './redact-url.ts';

const DEFAULT_FALLBACK_LOCALE = 'en-US';
const MAX_HEADER_VALUE_LENGTH = 256;

interface BrowserProfileRuntimeState {
  acceptLanguages: string;
  /** The last request for a top document, from any tab of the partition. */
  lastRequest?: ReturnType<typeof toSafeRequestHeaders>;
}

const profiles = new WeakMap<Session, BrowserProfileRuntimeState>();

/** The runtime's user agent names neither the runtime nor the product, so it stays as it is. */
export function applyBrowserProfileRuntime(session: Session, locale?: string): void {
  const acceptLanguages = resolveBrowserAcceptLanguages(locale);
  session.setUserAgent(session.userAgent, acceptLanguages);
  profiles.set(session, { ...profiles.get(session), acceptLanguages });
}

export const inspectBrowserProfileRuntime = (session: Session) => profiles.get(session);

/** Without a valid locale, the system's is used. */
export function resolveBrowserAcceptLanguages(wanted?: string): string {
  const locale =
    normalizeLocale(wanted) ??
    normalizeLocale(Intl.DateTimeFormat().resolvedOptions().locale) ??
    DEFAULT_FALLBACK_LOCALE;
  const [base] = locale.split('-');
  return [locale, base !== locale && `${base};q=0.9`, base !== 'en' && 'en;q=0.8']
    .filter(Boolean)
    .join(',');
}

export function normalizeLocale(text: string | undefined): string | undefined {
  const locale = text?.trim().replaceAll('_', '-') ?? '';
  if (!/^[a-z]{2,3}(?:-[a-z\d]{2,8})*$/i.test(locale)) return undefined;
  return locale.toUpperCase().replace(/^[A-Z]+/, (language) => language.toLowerCase());
}

export function recordDocumentRequest(
  session: Session,
  request: PageEvents['document-requested'],
): void {
  const profile = profiles.get(session);
  if (profile) profile.lastRequest = toSafeRequestHeaders(request);
}

export function httpOriginOf(address: string): string | null {
  const url = URL.parse(address);
  return url && isHttp(url) ? url.origin : null;
}

/** Says whether credentials were sent, never which. */
function toSafeRequestHeaders({ url, method, headers }: PageEvents['document-requested']) {
  const values = lowerCaseHeaders(headers);
  const read = (name: string) => values.get(name)?.slice(0, MAX_HEADER_VALUE_LENGTH);
  const isTokenLike = (name: string) => /token|secret|cookie|authorization|api[-_]?key/.test(name);
  return {
    capturedAt: new Date().toISOString(),
    urlOrigin: httpOriginOf(url) ?? '',
    method,
    resourceType: 'mainFrame',
    acceptLanguage: read('accept-language'),
    secChUa: read('sec-ch-ua'),
    secChUaMobile: read('sec-ch-ua-mobile'),
    secChUaPlatform: read('sec-ch-ua-platform'),
    hasCookie: Boolean(read('cookie')),
    hasAuthorization: Boolean(read('authorization')),
    hasTokenLikeHeaderName: values.keys().some(isTokenLike),
  };
}
