import { useEffect } from 'react';
import { refreshConfig, useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { Page, PageHeader, Pill } from './layout.tsx';
import { ServiceAddressForm } from './ServiceAddressForm.tsx';

/** Says whether no service is set or the one that is set has failed, and takes a new address. */
export function ServiceNotice({ error, onRetry }: { error: string; onRetry(): unknown }) {
  const t = useT();
  const address = useMarketplaceStore((state) => state.config?.base_url);
  useEffect(() => void refreshConfig(), []);
  const isUnset = address === '';
  return (
    <Page isNarrow>
      <div className="mt-10">
        <PageHeader
          title={t(isUnset ? 'marketService.notSet' : 'marketService.unreachable')}
          subtitle={t('marketService.howToSet')}
        />
      </div>
      {!isUnset && (
        <div className="flex flex-col items-start gap-3">
          <p role="alert" className="wrap-anywhere text-danger-text">
            {t('marketBrowse.loadFailed', { error })}
          </p>
          <Pill tone="quiet" onClick={() => onRetry()}>
            {t('marketBrowse.retry')}
          </Pill>
        </div>
      )}
      <ServiceAddressForm onSaved={onRetry} />
    </Page>
  );
}
