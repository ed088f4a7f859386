import { createTranslator } from '../../contracts/texts/translator.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { layoutTexts } from '../texts/layouts.ts';

export function useLayoutT() {
  const locale = useUIStore((state) => state.locale);
  return createTranslator({ layouts: layoutTexts }, () => locale);
}
