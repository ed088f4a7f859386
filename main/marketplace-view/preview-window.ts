// Takes the screenshot for a release in a page that has none of the user's data, and no network.
import { setTimeout as sleep } from 'node:timers/promises';
import { callSource } from '@kivostrell/desktop-runtime';
import type { Page, Session } from '@kivostrell/desktop-runtime/interface';
import { randomSuffix } from '@kivostrell/node-kit/atomic-write';
import { messageOf } from '../../contracts/message-of.ts';
import { queryEmptyDatabase } from '../../contracts/page-runtime/empty-database.ts';
import { exposeStubBridge } from '../../contracts/page-runtime/stub-bridge.ts';
import { appAddress, isAddressOfApp, parseContentAddress } from '../app-content/address.ts';
import { handleAppContentRequest } from '../app-content/app-content.ts';
import { APP_CONTENT_SCHEMES } from '../app-content/schemes.ts';
import { getDesktop } from '../core/desktop.ts';

const CAPTURE_TIMEOUT_MS = 20_000;
/** For the app's first render and its entrance animations. */
const SETTLE_MS = 700;
const OFFLINE_POLICY =
  "default-src 'self' kivostrell: blob: data: 'unsafe-inline' 'wasm-unsafe-eval'; " +
  "object-src 'none'; form-action 'none'";

const NO_NETWORK = { ok: false, status: 0, error: 'network disabled in marketplace preview' };
const BRIDGE_REPLIES = {
  preview: true,
  isPreview: true,
  getContext: { launchParams: { preview: true } },
  fetch: NO_NETWORK,
  'http.fetch': NO_NETWORK,
};
const PAGE_SOURCE = `${callSource(preparePage)};
(${exposeStubBridge})(${queryEmptyDatabase}, ${JSON.stringify({ fixed: BRIDGE_REPLIES })})`;

/** A PNG image, or undefined when none could be made. */
export async function captureMarketplacePreviewImage(appId: string, appFolder: string) {
  const session = openSession(appId, appFolder);
  const page = getDesktop().createHiddenPage({
    session,
    width: 1200,
    height: 750,
    background: '#ffffff',
    bridges: [{ source: '', pageSource: PAGE_SOURCE }],
  });
  page.setMuted(true);
  page.dismissDialogs(() => {});
  page.decideNavigation((url) => isAddressOfApp(appId, url));
  const timeout = Promise.withResolvers<never>();
  const timer = setTimeout(() => timeout.reject(new Error('timed out')), CAPTURE_TIMEOUT_MS);
  try {
    return await Promise.race([render(page, appId), timeout.promise]);
  } catch (error) {
    console.warn(`[marketplace-wcv] no preview image of ${appId}: ${messageOf(error)}`);
    return undefined;
  } finally {
    clearTimeout(timer);
    page.destroy();
    session.clearData().catch(() => {});
  }
}

async function render(page: Page, appId: string): Promise<Uint8Array> {
  await page.load(appAddress(appId));
  await page.run('document.fonts.ready.then(() => {})');
  await sleep(SETTLE_MS);
  return page.capture({ format: 'png' });
}

/** In memory and used once. It serves this app's files and the shared libraries, nothing else. */
function openSession(appId: string, appFolder: string): Session {
  const session = getDesktop().session(`marketplace-preview-${randomSuffix()}`);
  const serve = async (request: Request) => {
    const address = parseContentAddress(request.url);
    if (address?.host === 'apps' && address.appId !== appId) {
      return new Response(null, { status: 404 });
    }
    const response = await handleAppContentRequest(request, { resolveFolder: () => appFolder });
    response.headers.set('content-security-policy', OFFLINE_POLICY);
    return response;
  };
  for (const { name } of APP_CONTENT_SCHEMES) session.handleScheme(name, serve);
  return session;
}

/** WebRTC is the one way to the network that a content security policy leaves open. */
function preparePage(): void {
  Reflect.deleteProperty(window, 'RTCPeerConnection');
  Reflect.deleteProperty(window, 'webkitRTCPeerConnection');
  for (const marker of ['KIVOSTRELL_PREVIEW', '__KIVOSTRELL_PREVIEW__']) {
    Object.defineProperty(window, marker, { value: true });
  }
}
