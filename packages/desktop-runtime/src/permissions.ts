import { toWebAddress } from './addresses.ts';
import type { ProtocolSession } from './browser/protocol.ts';
import type { MediaDevice, Page, PermissionRequest, Scheme } from './interface.ts';

/** The browser's internal names for permissions that the web platform calls otherwise. */
const WEB_NAMES: Record<string, string> = {
  clipboardReadWrite: 'clipboard-read',
  clipboardSanitizedWrite: 'clipboard-write',
};

/** The browser names only the origin that asks, in its `https` form. */
export function toPermissionRequest(
  page: Page,
  permission: string,
  origin: string,
  schemes: readonly Scheme[],
): PermissionRequest {
  const pageOrigin = URL.parse(toWebAddress(page.url, schemes))?.origin;
  const isPageItself = pageOrigin !== undefined && URL.parse(origin)?.origin === pageOrigin;
  return {
    page,
    permission: WEB_NAMES[permission] ?? permission,
    url: isPageItself ? page.url : origin,
  };
}

const MEDIA_DEVICES: readonly MediaDevice[] = ['camera', 'microphone', 'display-capture'];

/**
 * A media request does not name its device, but the top frame's policy limits every frame. It is
 * read in an isolated world, where the page cannot fake it. In doubt, every device counts.
 */
export async function readMediaDevices(
  protocol?: ProtocolSession,
): Promise<readonly MediaDevice[]> {
  if (!protocol) return MEDIA_DEVICES;
  try {
    const { executionContextId: contextId } = await protocol.send('Page.createIsolatedWorld', {
      frameId: protocol.targetId,
      worldName: 'permissions',
    });
    const { result } = await protocol.send('Runtime.evaluate', {
      contextId,
      // A named element of the page could shadow `document.featurePolicy`.
      expression: "Reflect.get(Document.prototype, 'featurePolicy', document).allowedFeatures()",
      returnByValue: true,
    });
    return MEDIA_DEVICES.filter((device) => result.value.includes(device));
  } catch {
    return MEDIA_DEVICES;
  }
}
