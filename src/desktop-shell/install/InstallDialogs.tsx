import { lazy, Suspense, useEffect } from 'react';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { followConsentRequests } from './consent-requests.ts';
import { useInstallDialogs } from './install-dialogs.ts';

const OpenInstallDialogs = lazy(() => import('./OpenInstallDialogs.tsx'));

/** Loads the install dialogs when the first one is needed. */
export function InstallDialogs() {
  const needsConsent = useUIStore((state) => state.pendingCapabilityConsent !== null);
  const hasRequest = useInstallDialogs((requests) => Object.values(requests).some(Boolean));
  useEffect(followConsentRequests, []);
  return <Suspense>{(needsConsent || hasRequest) && <OpenInstallDialogs />}</Suspense>;
}
