import { shallow, useShallow } from 'zustand/shallow';
import { applyPreferences, preferencesIn } from '../../../contracts/preferences.ts';
import { useUIStore } from './ui-store.ts';

/** All of them as one record, for a page in a frame. */
export const usePreferences = () => useUIStore(useShallow((state) => preferencesIn(state)));

/** Gives this page the look and language that the user has chosen, now and after each change. */
export function showPreferences(styleId?: string): void {
  let shown = preferencesIn(useUIStore.getState());
  applyPreferences(shown, styleId);
  useUIStore.subscribe((state) => {
    const chosen = preferencesIn(state);
    if (!shallow(chosen, shown)) applyPreferences(chosen, styleId);
    shown = chosen;
  });
}
