// The shell's mirror of the provider catalog, which the main process owns.
import type { CatalogV1, ModelFilter, ProviderEntry } from '@kivostrell/model-catalog/types';
import { create } from 'zustand';
import type { CatalogRefreshResult, CatalogUpdate } from '../../contracts/ipc/model-route.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { desktopAPI } from '../desktop-api.ts';

interface CatalogState {
  catalog: CatalogV1 | null;
  source: CatalogUpdate['source'] | null;
  initialized: boolean;
  /** Starts the mirror; later calls do nothing. */
  init(): void;
  /** Checks the catalog service. A newer catalog arrives through the update event. */
  refresh(options?: { force?: boolean }): Promise<CatalogRefreshResult>;
}

let loaded: Promise<unknown> = Promise.resolve();
/** Settles with the first answer of the main process. */
export const catalogLoaded = (): Promise<unknown> => loaded;

export const useCatalogStore = create<CatalogState>()((set, get) => {
  const take = (catalog: CatalogV1, source: CatalogUpdate['source']) => {
    // The first answer may come after an update.
    const isOlder = catalog.data_version < (get().catalog?.data_version ?? 0);
    if (!isOlder) set({ catalog, source });
  };
  return {
    catalog: null,
    source: null,
    initialized: false,
    init() {
      if (get().initialized) return;
      set({ initialized: true });
      const api = desktopAPI()?.catalog;
      if (!api) return console.warn('[catalog-store] the desktop exposes no catalog');
      loaded = Promise.resolve(api.get?.())
        .then((catalog) => catalog && take(catalog, 'bundle'))
        .catch((error) => console.warn('[catalog-store] initial get failed:', messageOf(error)));
      api.onUpdate?.(({ catalog, source }) => take(catalog, source));
    },
    async refresh(options) {
      const refresh = desktopAPI()?.catalog?.refresh;
      if (!refresh) {
        return failure('CATALOG_API_UNAVAILABLE', 'desktopAPI.catalog is not available');
      }
      try {
        return await refresh(options);
      } catch (error) {
        console.warn('[catalog-store] refresh failed:', messageOf(error));
        return failure('REFRESH_FAILED', messageOf(error));
      }
    },
  };
});

const failure = (code: string, message: string) => ({ ok: false, error: { code, message } });

const noProviders: readonly ProviderEntry[] = Object.freeze([]);

export const getProviders = (): readonly ProviderEntry[] =>
  useCatalogStore.getState().catalog?.providers ?? noProviders;

export const getCatalogGlobalModelFilter = (): ModelFilter | undefined =>
  useCatalogStore.getState().catalog?.globalModelFilter;

let filtered = { from: noProviders, wanted: noProviders };

/** Memoized per catalog: a new array on each call would re-render subscribers endlessly. */
export function getOnboardingProviders(): readonly ProviderEntry[] {
  const from = getProviders();
  if (from !== filtered.from) {
    filtered = { from, wanted: from.filter(({ ui }) => ui.showInOnboarding) };
  }
  return filtered.wanted;
}

export const useOnboardingProviders = () => useCatalogStore(getOnboardingProviders);
