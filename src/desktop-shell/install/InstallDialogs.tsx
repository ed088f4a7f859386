import { lazy, Suspense, useEffect } from 'react';
import type { InstallConsentRequest } from '../../../contracts/ipc/package-transfer.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { showInstallDialog, useInstallDialogs } from './install-dialogs.ts';

const OpenInstallDialogs = lazy(() => import('./OpenInstallDialogs.tsx'));

/** Loads the install dialogs when the first one is needed. */
export function InstallDialogs() {
  const needsConsent = useUIStore((state) => state.pendingCapabilityConsent !== null);
  const hasRequest = useInstallDialogs((requests) => Object.values(requests).some(Boolean));
  useEffect(followConsentRequests, []);
  return <Suspense>{(needsConsent || hasRequest) && <OpenInstallDialogs />}</Suspense>;
}

/** Installs that the main process runs, such as the marketplace's, ask through the same dialogs. */
function followConsentRequests(): (() => void) | undefined {
  return desktopAPI()?.onInstallConsentRequest?.(async (request) => {
    await desktopAPI()?.installConsentReply?.(request.requestId, await askForConsent(request));
  });
}

async function askForConsent(request: InstallConsentRequest): Promise<boolean> {
  const { appId, appName, appVersion, source, capabilities, mcp } = request;
  if (capabilities) {
    const consent = { appId, appName, appVersion, source, capabilities };
    if (!(await useUIStore.getState().requestCapabilityConsent(consent)).approved) return false;
  }
  return !mcp || showInstallDialog('mcp', { appId, appName, manifestMcp: mcp });
}
