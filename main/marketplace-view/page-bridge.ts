// `window.kivoBridge`. The functions here are sent to the page as source text, so they must not use
// imports or outer variables.
import { callSource } from '@kivostrell/desktop-runtime';
import type { Bridge, BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { MarketplacePageCalls } from '../../contracts/ipc/marketplace-view.ts';
import { MARKETPLACE_INSTALL_PROGRESS_EVENT } from '../../contracts/marketplace/records.ts';
import {
  MARKETPLACE_BRIDGE_CAPABILITIES,
  MARKETPLACE_BRIDGE_PROTOCOL_VERSION,
  type MarketplaceBridgeEnv,
  type MarketplaceHostState,
} from '../../contracts/marketplace/web-bridge.ts';
import { loginAddressOf, pageFolderOf } from './addresses.ts';

export const HOST_NOTICES = {
  init: 'marketplace-wcv:init',
  theme: 'marketplace-wcv:theme',
  locale: 'marketplace-wcv:locale',
};

function settingsFor(baseUrl: string) {
  return {
    pageFolder: pageFolderOf(baseUrl),
    loginAddress: loginAddressOf(baseUrl),
    tokenMarker: 'kivostrell-wcv-auth-token',
    handOverEvent: 'kivoBridge:hand-over',
    notices: HOST_NOTICES,
    progressEvent: MARKETPLACE_INSTALL_PROGRESS_EVENT,
    protocolVersion: MARKETPLACE_BRIDGE_PROTOCOL_VERSION,
    capabilities: MARKETPLACE_BRIDGE_CAPABILITIES,
  };
}
type Settings = ReturnType<typeof settingsFor>;

/** Any other document than the service's own page gets nothing. */
export function buildMarketplaceBridge(baseUrl: string): Bridge {
  const settings = settingsFor(baseUrl);
  return {
    pageSource: callSource(preparePageWorld, settings),
    source: `(${installBridge})(bridge, ${JSON.stringify(settings)}, ${relayHostState});`,
  };
}

export const buildHostStateScript = (state: MarketplaceHostState) =>
  callSource(relayHostState, state);

/** Pages differ in which of these names they listen to, so every change goes out under all. */
function relayHostState({ isDark, locale }: Partial<MarketplaceHostState>): void {
  const attempt = (step: () => unknown) => {
    try {
      step();
    } catch {
      // The document may have no root or storage yet, or be navigating away.
    }
  };
  const dispatch = (types: string[], detail: unknown) => {
    for (const type of types) attempt(() => dispatchEvent(new CustomEvent(type, { detail })));
  };
  const post = (types: string[], fields: object) => {
    for (const type of types) attempt(() => postMessage({ type, ...fields }, location.origin));
  };
  const root = document.documentElement;

  if (isDark !== undefined) {
    const mode = isDark ? 'dark' : 'light';
    const theme = { isDark, mode };
    const names = ['kivostrell:theme', 'system.themeChanged', 'themeChanged'];
    attempt(() => {
      root.dataset.theme = mode;
      root.classList.toggle('dark', isDark);
      root.style.colorScheme = mode;
    });
    attempt(() => localStorage.setItem('kivostrell-marketplace-theme', mode));
    dispatch(['kivoBridge:theme', 'kivoBridge:themeChanged'], { ...theme, theme });
    dispatch(names, theme);
    post(['kivo:theme', ...names], { theme });
  }
  if (locale !== undefined) {
    const pageLocale = locale === 'zh' ? 'zh-CN' : 'en';
    const names = ['kivostrell:locale', 'system.localeChanged', 'localeChanged'];
    attempt(() => root.setAttribute('lang', pageLocale));
    attempt(() => localStorage.setItem('kivostrell-marketplace-locale', locale));
    dispatch(['kivoBridge:locale'], locale);
    dispatch(['kivoBridge:localeChanged'], { locale });
    dispatch(names, pageLocale);
    post(['kivo:locale', ...names], { locale: pageLocale });
    post(['kivo:event', 'kivostrell:event'], { event: 'system.localeChanged', data: pageLocale });
  }
}

/** Runs in the page's own world, before the bridge script and the page's scripts. */
function preparePageWorld({
  pageFolder,
  loginAddress,
  tokenMarker,
  handOverEvent,
}: Settings): void {
  if (!location.href.startsWith(pageFolder)) return;

  // An exposed object is frozen data, but `env` must be computed on every read.
  const defineBridge = (event: Event) => {
    const { readEnv, members } = (event as CustomEvent).detail;
    const withEnv = Object.defineProperty({}, 'env', { get: () => readEnv(), enumerable: true });
    const value = Object.freeze(Object.assign(withEnv, members));
    Object.defineProperty(window, 'kivoBridge', { value, enumerable: true });
  };
  addEventListener(handOverEvent, defineBridge, { once: true });

  if (Reflect.get(window, '__kivostrellWcvAuthCapture')) return;
  Reflect.set(window, '__kivostrellWcvAuthCapture', true);
  const pageFetch = window.fetch;
  window.fetch = (input, options) => {
    const pending = pageFetch(input, options);
    const captureToken = async (response: Response) => {
      const method = options?.method ?? (input instanceof Request ? input.method : 'GET');
      if (method.toUpperCase() !== 'POST' || !response.url.startsWith(loginAddress)) return;
      const { token, publisher = null } = await response.clone().json();
      if (token) postMessage({ source: tokenMarker, token, publisher }, location.origin);
    };
    pending.then(captureToken).catch(() => {});
    return pending;
  };
}

function installBridge(bridge: BridgeWorld, settings: Settings, relay: typeof relayHostState) {
  if (!location.href.startsWith(settings.pageFolder)) return;
  type Fields = Record<string, unknown>;
  const call = (channel: keyof MarketplacePageCalls, ...args: unknown[]) =>
    bridge.call(channel, ...args) as Promise<Fields>;
  const saveToken = (token: unknown, publisher: unknown) =>
    call('marketplace-wcv:save-auth-token', token, publisher);

  const state = readInitialState();
  const apply = (change: Partial<MarketplaceHostState>) => {
    Object.assign(state, change);
    relay(change);
  };
  const shortLocale = (text: unknown) => (text === 'zh' ? 'zh' : 'en');
  whenRootExists(() => relay(state));
  bridge.on(settings.notices.theme, (notice) => apply({ isDark: !!(notice as Fields).isDark }));
  bridge.on(settings.notices.locale, (locale) => apply({ locale: shortLocale(locale) }));
  bridge.on(settings.notices.init, (notice) => {
    const { isDark, locale } = notice as Fields;
    apply({ isDark: !!isDark, locale: shortLocale(locale) });
  });

  addEventListener('message', ({ source, data }) => {
    if (source !== window || data?.source !== settings.tokenMarker) return;
    if (data.token) saveToken(data.token, data.publisher).catch(() => {});
  });

  const members = {
    listPublishableApps: (options: unknown) =>
      call('marketplace-wcv:list-publishable-apps', options),
    canPublish: (appId: string) => call('marketplace-wcv:can-publish', appId),
    async readAppIcon(appId: string) {
      const { icon_svg = '', icon_color = '' } = await call('marketplace-wcv:read-icon', appId);
      return { icon_svg, icon_color };
    },
    getPublishRecords: () => call('marketplace-wcv:get-publish-records'),
    getInstalledMarketplaceApps: () => call('marketplace-wcv:list-installed-marketplace-apps'),
    async generateChangelog(appId: string, { previous_version, current_version }: Fields = {}) {
      const context = { hasDna: Boolean(previous_version), currentVersion: current_version };
      const { changelog = '' } = await call('marketplace-wcv:generate-changelog', appId, context);
      return { changelog };
    },
    installRelease: (request: unknown) => call('marketplace-wcv:install', request),
    onInstallProgress: (listener: (progress: unknown) => void) =>
      bridge.on(settings.progressEvent, (progress) => listener(progress)),
    publishApp: (request: unknown) => call('marketplace-wcv:publish-app', request),
    async savePublishRecord(appId: string, version: string, contentHash?: string) {
      await call('marketplace-wcv:save-publish-record', appId, version, contentHash);
    },
    async deletePublishRecord(appId: string) {
      await call('marketplace-wcv:delete-publish-record', appId);
    },
    async openApp(appId: string) {
      await call('marketplace-wcv:open-app', appId);
    },
    close: () => bridge.send('marketplace-wcv:close'),
    importLocalApp: () => call('marketplace-wcv:import-local-app'),
    getDeviceId: async () => (await call('marketplace-wcv:get-device-id')).device_id ?? '',
    saveAuthToken: ({ token, ...publisher }: Fields) => saveToken(token, publisher),
    proxyRequest: (request: unknown) => call('marketplace-wcv:proxy-request', request),
  };
  try {
    bridge.dispatch(settings.handOverEvent, { readEnv, members });
  } catch (error) {
    console.error(`[marketplace-wcv] exposing kivoBridge failed: ${(error as Error).message}`);
  }

  function readInitialState(): MarketplaceHostState {
    const query = new URLSearchParams(location.search);
    const theme = query.get('theme');
    const asked = query.get('locale') || query.get('lang');
    const browserLocale = /^zh(-|$)/i.test(navigator.language) ? 'zh' : 'en';
    const prefersDark = matchMedia('(prefers-color-scheme: dark)').matches;
    return {
      isDark: theme === 'dark' || (theme !== 'light' && prefersDark),
      locale: asked === 'en' || asked === 'zh' ? asked : browserLocale,
    };
  }

  /** Still before the page's first script. */
  function whenRootExists(act: () => void): void {
    if (document.documentElement) {
      act();
      return;
    }
    new MutationObserver((_changes, observer) => {
      if (!document.documentElement) return;
      observer.disconnect();
      act();
    }).observe(document, { childList: true });
  }

  function readEnv(): MarketplaceBridgeEnv {
    const agent = navigator.userAgent.toLowerCase();
    const platform = agent.includes('mac') ? 'darwin' : agent.includes('win') ? 'win32' : 'linux';
    const { protocolVersion, capabilities } = settings;
    return {
      embedded: true,
      meta: { protocolVersion, capabilities, appVersion: 'desktop', platform },
      theme: { isDark: state.isDark },
      locale: state.locale,
    };
  }
}
