import { lazy, Suspense, useEffect } from 'react';
import { desktopAPI } from '../../desktop-api.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { useInstallDialogs } from './install-dialogs.ts';

const OpenInstallDialogs = lazy(() => import('./OpenInstallDialogs.tsx'));

/** Loads the install dialogs when the first one is needed. */
export function InstallDialogs() {
  const needsConsent = useUIStore((state) => state.pendingCapabilityConsent !== null);
  const hasRequest = useInstallDialogs((requests) => Object.values(requests).some(Boolean));
  useEffect(followConsentRequests, []);
  return <Suspense>{(needsConsent || hasRequest) && <OpenInstallDialogs />}</Suspense>;
}

/** Installs that the main process runs, such as the marketplace's, ask through the same dialog. */
function followConsentRequests(): (() => void) | undefined {
  return desktopAPI()?.onInstallConsentRequest?.(async ({ requestId, ...request }) => {
    const { approved } = await useUIStore.getState().requestCapabilityConsent(request);
    await desktopAPI()?.installConsentReply?.(requestId, approved);
  });
}
