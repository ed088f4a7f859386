import { Button, trackPopup } from '@kivostrell/ui';
import { useEffect, useState } from 'react';
import type { MarketplaceUpgradeNotice } from '../../../contracts/ipc/marketplace.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useT } from '../../store/translate.ts';

type Notice = MarketplaceUpgradeNotice & { kind: 'required' | 'available'; version: string };

/** Tells the user, once per start, that the marketplace wants a newer desktop. */
export function UpgradeNotice() {
  const t = useT();
  const [notice, setNotice] = useState<Notice>();

  useEffect(() => {
    const api = desktopAPI();
    const offRequired = api?.onMarketplaceUpgradeRequired?.((given) =>
      setNotice({ ...given, kind: 'required', version: given.min_version }),
    );
    const offAvailable = api?.onMarketplaceUpgradeAvailable?.((given) =>
      setNotice({ ...given, kind: 'available', version: given.recommended_version }),
    );
    api?.marketplaceCheckCompatibility?.().catch(() => {});
    return () => {
      offRequired?.();
      offAvailable?.();
    };
  }, []);

  if (!notice) return null;
  const { kind, version, current_version: current, message, upgrade_url: url } = notice;
  return (
    <div
      ref={trackPopup}
      role="alert"
      className="fixed top-12 right-4 z-toast w-80 space-y-2 rounded-lg border border-line-strong bg-raised p-4 text-primary text-sm wrap-anywhere"
    >
      <p className="font-medium">{t(`marketUpgrade.${kind}`, { version, current })}</p>
      {message && <p className="line-clamp-6 text-muted">{message}</p>}
      <div className="flex flex-wrap justify-end gap-2 pt-1">
        <Button size="sm" onClick={() => setNotice(undefined)}>
          {t('marketUpgrade.dismiss')}
        </Button>
        {url && (
          <Button size="sm" tone="primary" onClick={() => desktopAPI()?.openExternal?.(url)}>
            {t('marketUpgrade.open', { host: new URL(url).host })}
          </Button>
        )}
      </div>
    </div>
  );
}
