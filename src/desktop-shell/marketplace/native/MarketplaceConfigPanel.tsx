import { useEffect } from 'react';
import {
  refreshConfig,
  refreshListings,
  useMarketplaceStore,
} from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { AccountSection } from './account/AccountSection.tsx';
import { PublisherInfo } from './account/PublisherInfo.tsx';
import { Page, PageHeader, Section } from './layout.tsx';
import { ServiceAddressForm } from './ServiceAddressForm.tsx';
import { ServiceNotice } from './ServiceNotice.tsx';

export function MarketplaceConfigPanel() {
  const t = useT();
  const config = useMarketplaceStore((state) => state.config);
  useEffect(() => void refreshConfig(), []);
  if (config?.base_url === '') return <ServiceNotice error="" onRetry={refreshListings} />;
  return (
    <Page isNarrow>
      <PageHeader title={t('marketAccount.title')} subtitle={t('marketAccount.subtitle')} />
      {config && <AccountSection key={config.base_url} config={config} />}
      {config?.authenticated && (
        <Section label={t('marketAccount.publisherInfo')}>
          <PublisherInfo stored={config} />
        </Section>
      )}
      <Section label={t('marketService.section')}>
        <ServiceAddressForm onSaved={refreshListings} />
      </Section>
    </Page>
  );
}
