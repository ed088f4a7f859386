import { Button } from '@kivostrell/ui';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useLayoutT } from '../layout-texts.ts';

export function LocaleToggle() {
  const t = useLayoutT();
  const toggle = () => {
    const { locale, setLocale } = useUIStore.getState();
    setLocale(locale === 'en' ? 'zh' : 'en');
  };
  return (
    <Button tone="quiet" size="sm" title={t('layouts.switchLanguage')} onClick={toggle}>
      {t('layouts.langLabel')}
    </Button>
  );
}
