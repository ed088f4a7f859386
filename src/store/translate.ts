import { createTranslator } from '../../contracts/texts/translator.ts';
import { catalog, type Translate, translators } from '../texts/catalog.ts';
import { useUIStore } from './ui/ui-store.ts';

/** Translates into the current locale. Components use `useT`, which also re-renders them. */
export const t: Translate = createTranslator(catalog, () => useUIStore.getState().locale);

export const useT = (): Translate => translators[useUIStore((state) => state.locale)];
