import { toWebAddress } from './addresses.ts';
import type { Page, PermissionRequest, Scheme } from './interface.ts';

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
