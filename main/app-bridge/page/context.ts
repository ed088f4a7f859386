import type { BridgeWorld } from '@kivostrell/desktop-runtime/interface';
import type { PageContext } from '../../../contracts/app-bridge/page-messages.ts';
import type { Untyped } from './calls.ts';

export type Context = ReturnType<typeof trackContext>;

/** Keeps what the main process tells the page. Sent as source text: no imports or outer variables. */
export function trackContext(bridge: BridgeWorld) {
  const context: Untyped = { manifestV2: null, theme: null };
  const storageCache = new Map<string, unknown>();
  const listen = (channel: string, listener: (message: Untyped) => void) =>
    bridge.on(channel, listener);

  function getContext(): PageContext {
    const { theme, manifest, manifestV2, rawManifest, locale, filesDir } = context;
    return {
      theme,
      manifest,
      manifestV2,
      rawManifest,
      device: 'desktop',
      capabilities: Array.isArray(manifest?.capabilities) ? manifest.capabilities : [],
      locale,
      launchParams: null,
      filesDir,
      dataDir: filesDir,
      workDir: filesDir,
      cwd: filesDir,
    };
  }

  listen('kivo:init', (init) => {
    for (const field of ['manifest', 'manifestV2', 'rawManifest', 'locale', 'theme', 'filesDir']) {
      if (init?.[field]) context[field] = init[field];
    }
    const snapshot = getContext();
    bridge.dispatch('kivostrell:init', snapshot);
    postMessage({ type: 'kivostrell:init', context: snapshot }, '*');
    bridge.dispatch('kivostrell:context', snapshot);
    if (init?.locale) bridge.dispatch('kivostrell:locale', init.locale);
    if (init?.theme) bridge.dispatch('kivostrell:theme', init.theme);
  });

  listen('kivo:theme', (theme) => {
    context.theme = theme;
    bridge.dispatch('kivostrell:theme', theme);
  });

  listen('kivo:event', (message) => {
    const { event, data } = message ?? {};
    if (event === 'system.localeChanged' && typeof data === 'string') {
      context.locale = data;
      bridge.dispatch('kivostrell:locale', data);
    } else if (event) bridge.dispatch('kivostrell:event', { event, data });
  });

  listen('kivo:storage-init', (values) => {
    if (typeof values === 'object' && values !== null) {
      for (const [key, value] of Object.entries(values)) storageCache.set(key, value);
    }
    bridge.dispatch('kivostrell:storage-init', values);
  });

  return {
    getContext,
    storageCache,
    declaresAny: (names: readonly string[]) =>
      getContext().capabilities.some((declared) => names.includes(declared)),
  };
}
