import { Button, Dialog } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import { refreshConfig, useMarketplaceStore } from '../../../store/marketplace-store.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { openApp } from '../../sidebar/app-actions.ts';
import { ServiceAddressForm } from '../native/ServiceAddressForm.tsx';
import { MarketplaceWcvView } from './MarketplaceWcvView.tsx';

/** The line below the view names the service, since its page may not change the address itself. */
export function WebMarketplace() {
  const t = useT();
  const address = useMarketplaceStore((state) => state.config?.base_url);
  const [isChanging, setChanging] = useState(false);
  useEffect(() => void refreshConfig(), []);
  if (address === undefined) return null;
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <MarketplaceWcvView
        key={address}
        onOpenApp={openApp}
        onClosed={useUIStore.getState().closeMarketplace}
      />
      {address && (
        <div className="flex items-center justify-end gap-2 border-t border-line px-3 py-0.5 text-xs text-muted">
          <span className="truncate">{address}</span>
          <Button tone="quiet" size="sm" onClick={() => setChanging(true)}>
            {t('marketPage.changeService')}
          </Button>
        </div>
      )}
      <Dialog
        open={isChanging}
        onClose={() => setChanging(false)}
        title={t('marketPage.changeService')}
        closeLabel={t('marketPage.close')}
        className="market-page"
      >
        <ServiceAddressForm onSaved={() => setChanging(false)} />
      </Dialog>
    </div>
  );
}
