import { useEffect, useState } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { refreshConfig, useMarketplaceStore } from '../../store/marketplace-store.ts';
import { readPreference } from '../../store/ui/preferences.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { MarketplaceDisclaimer } from './MarketplaceDisclaimer.tsx';
import { NativeMarketplace } from './NativeMarketplace.tsx';
import { ServiceNotice } from './native/ServiceNotice.tsx';
import { WebMarketplace } from './web/WebMarketplace.tsx';

/** The service's web page is the default; "0" under this key selects the native pages. */
const WEB_MARKETPLACE_KEY = 'kivostrell-web-marketplace';

function useWebMarketplace(): boolean {
  return !!desktopAPI()?.marketplaceWcvCreate && readPreference(WEB_MARKETPLACE_KEY) !== '0';
}

/** Nothing is requested from the service before the terms are accepted. */
export default function MarketplacePage() {
  const isAccepted = useUIStore((state) => state.marketplaceDisclaimerAccepted);
  const isWeb = useWebMarketplace();
  if (!isAccepted) return <FirstVisit />;
  return isWeb ? <WebMarketplace /> : <NativeMarketplace />;
}

/** Asks for the terms only if a service is set, so that nobody reads them for nothing. */
function FirstVisit() {
  const hasService = useMarketplaceStore((state) => state.config?.base_url !== '');
  const [isConfigRead, setConfigRead] = useState(false);
  useEffect(() => void refreshConfig().finally(() => setConfigRead(true)), []);
  if (!isConfigRead) return null;
  if (!hasService) return <ServiceNotice error="" onRetry={refreshConfig} />;
  return <MarketplaceDisclaimer onDismiss={useUIStore.getState().closeMarketplace} />;
}
