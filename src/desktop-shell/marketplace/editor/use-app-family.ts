import { useCallback, useEffect, useState } from 'react';
import { desktopAPI } from '../../../desktop-api.ts';
import { askMarketplace, readFamily } from '../../../store/marketplace-store.ts';
import type { AppFamily } from './branch-choices.ts';

const REFRESH_INTERVAL_MS = 60_000;

/** Follows the marketplace family of an app, if it has one. A failed read keeps what is known. */
export function useAppFamily(appId: string) {
  const [lineage, setLineage] = useState<AppFamily['lineage']>();
  const [detail, setDetail] = useState<AppFamily['detail']>();
  const readLineage = useCallback(async () => {
    const reply = await askMarketplace((api) => api.marketplaceGetInstalledLineage?.(appId));
    if (reply.ok) setLineage(reply.lineage ?? undefined);
    else console.warn('[marketplace] read installed marketplace lineage failed:', reply.error);
  }, [appId]);
  useEffect(() => void readLineage(), [readLineage]);

  const familyId = lineage?.familyId;
  useEffect(() => {
    if (!familyId) return;
    const closed = new AbortController();
    const refresh = async () => {
      if (document.hidden) return;
      const reply = await readFamily(familyId);
      if (reply.ok && !closed.signal.aborted) setDetail(reply.detail);
    };
    void refresh();
    window.addEventListener('focus', refresh, { signal: closed.signal });
    document.addEventListener('visibilitychange', refresh, { signal: closed.signal });
    const timer = setInterval(refresh, REFRESH_INTERVAL_MS);
    const unsubscribe = desktopAPI()?.onAppUpdateAvailable?.((updates) => {
      if (updates.some((one) => one.app_id === appId || one.marketplace_release_id)) void refresh();
    });
    return () => {
      closed.abort();
      clearInterval(timer);
      unsubscribe?.();
    };
  }, [appId, familyId]);
  return { lineage, detail, readLineage };
}
