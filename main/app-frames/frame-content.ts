// Serves framed apps under the shell's scheme, because a frame from another site is sent no cookies
// and so cannot authenticate to the local server. Each app still has an origin of its own.
import { toWebAddress } from '@kivostrell/desktop-runtime';
import type { AppFrameRequest } from '../../contracts/ipc/app-frame.ts';
import { onRefused } from '../app-access/consent.ts';
import { appAddress, parseContentAddress } from '../app-content/address.ts';
import { handleAppContentRequest } from '../app-content/app-content.ts';
import { resolveServedFolder } from '../app-content/served-folder.ts';
import { resolveDataId } from '../app-home/incoming-previews.ts';
import { wasFrameLost } from '../app-views/framed-pages.ts';
import { APP_FRAMES_ADDRESS, SHELL_PAGE, SHELL_SCHEME_ORIGINS } from '../core/shell-address.ts';
import { findKeptState } from './moved-state.ts';
import { buildFrameScripts } from './page/script.ts';

const MAX_PAGES = 8;
const pages = new Map<string, AppFrameRequest>();
const shellOrigin = new URL(toWebAddress(SHELL_PAGE, [SHELL_SCHEME_ORIGINS])).origin;

/** A frame always has the app's own origin and data, so it cannot show a branch under review. */
const isUnderReview = (appId: string) => resolveDataId(appId) !== appId;

/** Returns the address from which the frame loads this page. */
export function preparePage(page: AppFrameRequest): string {
  const { appId } = page;
  const parsed = parseContentAddress(appAddress(appId));
  if (parsed?.host !== 'apps' || parsed.appId !== appId)
    throw new Error(`INVALID_APP_ID: ${appId}`);
  if (isUnderReview(appId)) throw new Error('APP_UNDER_REVIEW: close the branch review first');
  pages.delete(appId);
  pages.set(appId, page);
  for (const oldest of [...pages.keys()].slice(0, -MAX_PAGES)) pages.delete(oldest);
  return frameAddress(appId);
}

const frameAddress = (appId: string) =>
  toWebAddress(`${APP_FRAMES_ADDRESS}${appId}/index.html`, [SHELL_SCHEME_ORIGINS]);

export async function serveAppFrame(request: Request): Promise<Response> {
  const address = request.url.replace(APP_FRAMES_ADDRESS, 'kivostrell://apps/');
  const parsed = parseContentAddress(address);
  const page = parsed?.host === 'apps' && pages.get(parsed.appId);
  if (!page || isUnderReview(page.appId)) return new Response(null, { status: 404 });
  const { appId } = page;
  const kept = {
    state: await findKeptState(appId, frameAddress(appId)),
    wasLost: wasFrameLost(appId),
  };
  const response = await handleAppContentRequest(new Request(address, request), {
    resolveFolder: resolveServedFolder,
    findPage: () => page.html || undefined,
    onRefused,
    hostElements: { first: buildFrameScripts(appId, shellOrigin, kept), last: page.headElements },
  });
  response.headers.append('content-security-policy', `frame-ancestors 'self' ${shellOrigin}`);
  return response;
}
