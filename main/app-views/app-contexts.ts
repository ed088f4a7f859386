import type { AppThemeData } from '../../contracts/ipc/app-view.ts';
import type { AppManifest } from '../app-content/served-folder.ts';

/** What an app's page is told after each load. */
export interface AppContext {
  manifest?: AppManifest;
  locale?: string;
  theme?: AppThemeData;
}

/** Remembers the latest context of each app, also while it has no view. */
export class AppContexts {
  readonly #contexts = new Map<string, AppContext>();
  /** For apps that the shell has never loaded itself. */
  #latest: Omit<AppContext, 'manifest'> = {};

  get(appId: string): AppContext {
    return { ...this.#latest, ...this.#contexts.get(appId) };
  }

  forget(appId: string): void {
    this.#contexts.delete(appId);
  }

  /** Missing values keep what was recorded before. */
  update(appId: string, { manifest, locale, theme }: AppContext): void {
    const appearance = { ...(locale && { locale }), ...(theme && { theme }) };
    this.#latest = { ...this.#latest, ...appearance };
    const known = this.#contexts.get(appId);
    this.#contexts.set(appId, { ...known, ...appearance, ...(manifest && { manifest }) });
  }

  /** Also for apps without a view: their next load may be a background one, without the shell. */
  updateAll(appearance: Omit<AppContext, 'manifest'>): void {
    for (const context of [this.#latest, ...this.#contexts.values()]) {
      Object.assign(context, appearance);
    }
  }
}
