import { Spinner } from '@kivostrell/ui';
import { useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { Page, PageHeader, Pill } from '../native/layout.tsx';
import { ServiceAddressForm } from '../native/ServiceAddressForm.tsx';
import { ServiceNotice } from '../native/ServiceNotice.tsx';

/** What the placeholder shows while the page loads, or in its place. */
export function MarketplaceWcvStatus(props: { error: string | null; onRetry(): void }) {
  const { error, onRetry } = props;
  const t = useT();
  const address = useMarketplaceStore((state) => state.config?.base_url);
  if (error === null) {
    return (
      <div role="status" className="m-auto flex flex-col items-center gap-3 text-muted">
        <Spinner className="size-7" />
        <h1>{t('marketPage.loading')}</h1>
      </div>
    );
  }
  return (
    <div className="flex-1 overflow-y-auto">
      {address ? (
        <Page isNarrow>
          <div className="mt-10">
            <PageHeader title={t('marketPage.loadFailed')} subtitle={t('marketService.howToSet')} />
          </div>
          <div className="flex flex-col items-start gap-3">
            <div role="alert" className="wrap-anywhere">
              <p className="text-danger-text">
                {t('marketService.unreachable')}: {address}
              </p>
              <p className="text-xs text-muted">{error}</p>
            </div>
            <Pill tone="quiet" onClick={onRetry}>
              {t('marketPage.retry')}
            </Pill>
          </div>
          <ServiceAddressForm onSaved={onRetry} />
        </Page>
      ) : (
        <ServiceNotice error={error} onRetry={onRetry} />
      )}
    </div>
  );
}
