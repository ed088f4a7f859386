import { applyPreferences, preferencesIn } from '../../../contracts/preferences.ts';
import { getState, setState } from '../state.ts';
import { setLocale } from '../texts/catalog.ts';

/** Follows what a record of the host says about the user's preferences. */
export function followPreferences(source: object): void {
  setState(preferencesIn(source));
  setLocale(getState().locale);
  applyPreferences(getState());
}
