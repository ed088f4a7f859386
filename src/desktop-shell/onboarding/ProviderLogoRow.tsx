import { Button, Tooltip } from '@kivostrell/ui';
import { ArrowUpRight } from 'lucide-react';
import { useState } from 'react';
import { localizedProviderLabel } from '../../model-config/catalog-migration.ts';
import { useOnboardingProviders } from '../../model-config/catalog-store.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { openInBrowser } from '../open-in-browser.ts';
import { ProviderRowLogo } from './ProviderRowLogo.tsx';

/** Shortcuts to the providers' pages for creating a key. The regional ones are folded away. */
export function ProviderLogoRow() {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const providers = useOnboardingProviders();
  const [showsAll, setShowsAll] = useState(false);
  const global = providers.filter(({ region }) => region === 'global');
  const count = providers.length - global.length;
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center gap-1 text-xs text-muted">
        {t('modelSelector.quickKey')}
        <ArrowUpRight className="size-3" />
        {count > 0 && (
          <Button tone="quiet" size="sm" className="ml-auto" onClick={() => setShowsAll(!showsAll)}>
            {showsAll
              ? t('modelSelector.fewerProviders')
              : t('modelSelector.moreProviders', { count })}
          </Button>
        )}
      </div>
      <div className="flex flex-wrap gap-1.5">
        {(showsAll ? providers : global).map((provider) => (
          <Tooltip key={provider.id} content={localizedProviderLabel(provider, locale)}>
            <Button
              tone="plain"
              aria-label={localizedProviderLabel(provider, locale)}
              className="grid size-8 place-items-center rounded-lg bg-primary/5 hover:scale-110 motion-safe:transition-transform"
              onClick={() => openInBrowser(provider.dashboardUrl)}
            >
              <ProviderRowLogo provider={provider} size={24} />
            </Button>
          </Tooltip>
        ))}
      </div>
    </div>
  );
}
