// Asks the user when the first outside client connects to an app's public tools.
import type { ExposureRequest } from '../../../contracts/ipc/app-tools.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { askInTurn, showInstallDialog } from '../install/install-dialogs.ts';

/** One dialog per app, however many of its clients wait. */
export function followExposureRequests(): (() => void) | undefined {
  const askedAppIds = new Set<string>();
  return desktopAPI()?.onMcpExposureRequest?.((request) => {
    if (askedAppIds.has(request.appId)) return;
    askedAppIds.add(request.appId);
    askInTurn(() => showInstallDialog('exposure', request))
      .then((isApproved) => {
        askedAppIds.delete(request.appId);
        return answer(request, isApproved);
      })
      .catch((error) => console.warn('[mcp-exposure] reply failed:', error));
  });
}

async function answer(request: ExposureRequest, isApproved: boolean): Promise<void> {
  await desktopAPI()?.mcpExposureReply?.(request.appId, isApproved);
  const { recordPublicExposure } = await import('../install/review-package.ts');
  await recordPublicExposure(request, isApproved);
}
