// Compares what a tab's page sees with what its partition sends. Read-only, and free of secrets.
import { callSource } from '@kivostrell/desktop-runtime';
import { withTimeout } from '@kivostrell/desktop-runtime/timeout';
import {
  httpOriginOf,
  inspectBrowserProfileRuntime,
  normalizeLocale,
  resolveBrowserAcceptLanguages,
} from './profile.ts';
import type { BrowserWebBridgeTabTarget } from './tab-commands.ts';

const PROBE_TIMEOUT_MS = 3000;
const FORBIDDEN_UA_TOKENS = ['KivoStrell/', 'kivostrell-desktop/'];
const SWITCHES = [
  'KIVOSTRELL_BROWSER_DIAGNOSTICS',
  'KIVO_BROWSER_DIAGNOSTICS',
  'KIVO_BROWSER_ENV_DIAGNOSTICS',
];

interface BrowserUserAgentData {
  brands: { brand: string; version: string }[];
  mobile: boolean;
  platform: string;
}

type PageEnvironment = ReturnType<typeof readPageEnvironment>;

export const browserEnvironmentDiagnosticsEnabled = () =>
  SWITCHES.some((name) => process.env[name] === '1');

export async function collectBrowserEnvironmentDiagnostics(target: BrowserWebBridgeTabTarget) {
  const { appId, tabHandle, tabGeneration, url, partitionId, partitionString } = target;
  const { session } = target.page;
  const origin = httpOriginOf(url);
  const probe = target.page.run<PageEnvironment>(callSource(readPageEnvironment));
  const page = await withTimeout(probe, PROBE_TIMEOUT_MS, 'probe').catch(() => null);
  const cookies = origin ? await session.cookies.get(origin).catch(() => null) : null;
  const profile = inspectBrowserProfileRuntime(session);
  const request = profile?.lastRequest;
  const languages = profile?.acceptLanguages ?? resolveBrowserAcceptLanguages();
  const { userAgent } = session;
  return {
    ...{ appId, tabHandle, tabGeneration },
    internalOnly: true,
    backend: 'browser-visible-tab',
    source: 'browser-tab-bridge:ipc',
    capturedAt: new Date().toISOString(),
    ...{ url, origin, partitionId, partitionString },
    profileApplied: profile !== undefined,
    sessionUserAgent: userAgent,
    configuredAcceptLanguages: languages,
    page,
    storage: {
      cookieStoreAvailable: true,
      cookieCountForOrigin: cookies?.length ?? null,
      serviceWorkerSupportedByPage: page?.serviceWorkerSupported ?? null,
    },
    requestHeaders: request ?? null,
    networkRisk: target.networkRisk,
    clientHints: {
      navigatorUserAgentData: page?.userAgentData ?? null,
      secChUaObserved: Boolean(request?.secChUa),
      secChUa: request?.secChUa,
      secChUaMobile: request?.secChUaMobile,
      secChUaPlatform: request?.secChUaPlatform,
      clientHintsPolicy: 'diagnose_only',
      modified: false,
    },
    consistency: {
      forbiddenUaTokens: FORBIDDEN_UA_TOKENS.filter((token) =>
        userAgent.toLowerCase().includes(token.toLowerCase()),
      ),
      sessionAndNavigatorUserAgentMatch: page && page.navigatorUserAgent === userAgent,
      acceptLanguageMatchesNavigator:
        page && normalizeLocale(languages.split(',')[0]) === normalizeLocale(page.language),
      requestAcceptLanguageMatchesProfile: request?.acceptLanguage
        ? request.acceptLanguage.trim().toLowerCase() === languages.toLowerCase()
        : null,
      userAgentDataVersionMatchesUserAgent: compareVersions(page?.userAgentData, userAgent),
      partitionMatchesExpected: session.partition === partitionString,
      stealthScriptInjected: false,
    },
    privacy: {
      cookiesIncluded: false,
      authorizationIncluded: false,
      rawHeadersIncluded: false,
      localStorageIncluded: false,
      sessionStorageIncluded: false,
    },
  };
}

/** Null when there is nothing to compare. */
function compareVersions(data: BrowserUserAgentData | null | undefined, userAgent: string) {
  const version = /Chrom(?:e|ium)\/(\d+)/.exec(userAgent)?.[1];
  const brand = data?.brands.find((one) => /chrom(?:e|ium)/i.test(one.brand));
  return version && brand ? brand.version === version : null;
}

/** Runs in the page. */
function readPageEnvironment() {
  const { userAgentData } = navigator as { userAgentData?: { toJSON(): BrowserUserAgentData } };
  const { width, height, availWidth, availHeight, colorDepth, pixelDepth } = screen;
  return {
    navigatorUserAgent: navigator.userAgent,
    language: navigator.language,
    languages: navigator.languages,
    platform: navigator.platform,
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    cookieEnabled: navigator.cookieEnabled,
    viewport: { width: innerWidth, height: innerHeight, deviceScaleFactor: devicePixelRatio },
    screen: { width, height, availWidth, availHeight, colorDepth, pixelDepth },
    userAgentData: userAgentData?.toJSON() ?? null,
    serviceWorkerSupported: 'serviceWorker' in navigator,
    webglSupported: document.createElement('canvas').getContext('webgl') !== null,
    canvasSupported: 'HTMLCanvasElement' in window,
    fontsApiSupported: 'fonts' in document,
  };
}
