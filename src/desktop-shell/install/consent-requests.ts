// Installs that the main process runs, such as the marketplace's, ask through the shell's dialogs.
import type { InstallConsentRequest } from '../../../contracts/ipc/package-transfer.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { askInTurn, showInstallDialog } from './install-dialogs.ts';

const known = new Set<string>();

/** Also takes in the requests that were pushed before this page loaded. */
export function followConsentRequests(): (() => void) | undefined {
  const api = desktopAPI();
  const stop = api?.onInstallConsentRequest?.(answer);
  void api?.installConsentPending?.().then((pending) => pending.forEach(answer));
  return stop;
}

async function answer(request: InstallConsentRequest): Promise<void> {
  const { requestId } = request;
  if (known.has(requestId)) return;
  known.add(requestId);
  const isApproved = await askInTurn(() => askForConsent(request));
  await desktopAPI()?.installConsentReply?.(requestId, isApproved);
}

async function askForConsent(request: InstallConsentRequest): Promise<boolean> {
  const { appId, appName, appVersion, source, capabilities, added, mcp } = request;
  if (capabilities) {
    const consent = { appId, appName, appVersion, source, capabilities, added, mcp };
    return (await useUIStore.getState().requestCapabilityConsent(consent)).approved;
  }
  return !mcp || showInstallDialog('mcp', { appId, appName, manifestMcp: mcp });
}
