import { createTranslator, type Locale } from '../../contracts/texts/translator.ts';
import { catalog, type Translate } from '../texts/catalog.ts';
import { useUIStore } from './ui/ui-store.ts';

/** Translates into the current locale. Components use `useT`, which also re-renders them. */
export const t: Translate = createTranslator(catalog, () => useUIStore.getState().locale);

/** One function per locale, so that a memo that depends on `t` is recomputed on a switch. */
const translators: Record<Locale, Translate> = {
  en: createTranslator(catalog, () => 'en'),
  zh: createTranslator(catalog, () => 'zh'),
};

export const useT = (): Translate => translators[useUIStore((state) => state.locale)];
