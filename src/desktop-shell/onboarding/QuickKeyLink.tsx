import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { Button } from '@kivostrell/ui';
import { ExternalLink } from 'lucide-react';
import { localizedProviderLabel } from '../../model-config/catalog-migration.ts';
import { useT } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { openInBrowser } from '../open-in-browser.ts';
import { ProviderRowLogo } from './ProviderRowLogo.tsx';

/** Opens the provider's page for creating an API key. */
export function QuickKeyLink(props: { provider: ProviderEntry | undefined; active: boolean }) {
  const t = useT();
  const locale = useUIStore((state) => state.locale);
  const provider = props.active ? props.provider : undefined;
  return (
    <Button
      tone="quiet"
      size="sm"
      disabled={!provider}
      title={
        provider
          ? `${localizedProviderLabel(provider, locale)} → ${provider.dashboardUrl}`
          : t('setup.pickProviderFirst')
      }
      className="-my-1 ml-auto gap-1.5 text-[length:inherit] enabled:font-semibold enabled:text-accent-text"
      onClick={() => provider && openInBrowser(provider.dashboardUrl)}
    >
      {provider && <ProviderRowLogo key={provider.id} provider={provider} size={14} />}
      {t('setup.getKey')}
      <ExternalLink />
    </Button>
  );
}
