import { domainOf, isOwnAddress, toOwnAddress } from './addresses.ts';
import { DIALOG_PATH } from './announce-dialogs.ts';
import type { Params, ProtocolSession } from './browser/protocol.ts';
import type { NavigationDecision, RequestFilter, Scheme } from './interface.ts';
import { siblingPath } from './server/sibling-path.ts';
import { waitForAnswer } from './timeout.ts';

/**
 * While the browser sets up the network of a new partition, it drops the connections that others
 * are opening.
 */
export const DROPPED_CONNECTION = 'ERR_CERT_VERIFIER_CHANGED';

const readingMethods = ['GET', 'HEAD', 'OPTIONS'];

/**
 * Intercepts a page's requests: redirects custom schemes to the local server and vets navigation.
 */
export class PageRequests {
  #schemes: readonly Scheme[];
  #session: { requestFilter: RequestFilter | undefined };
  #decide: NavigationDecision | undefined;
  #decideSubmission: NavigationDecision | undefined;
  #protocols = new Set<ProtocolSession>();
  /** Sub-frames on our own hosts. Their content policy allows only their own origin. */
  #frameAddresses = new Map<string, string>();
  /** The URL that the program itself is loading, which is always allowed. */
  expectedAddress = '';
  #prepareDialog: () => Promise<unknown>;

  /** `prepareDialog` is called when one of our own pages is about to open a dialog, and waits for it. */
  constructor(
    schemes: readonly Scheme[],
    session: { requestFilter: RequestFilter | undefined },
    prepareDialog: () => Promise<unknown>,
  ) {
    this.#prepareDialog = prepareDialog;
    this.#schemes = schemes;
    this.#session = session;
  }

  decideNavigation(decide: NavigationDecision): void {
    this.#decide = decide;
    for (const protocol of this.#protocols) this.#enable(protocol);
  }

  decideSubmissions(decide: NavigationDecision | undefined): void {
    const isSame = !decide === !this.#decideSubmission;
    this.#decideSubmission = decide;
    if (!isSame) for (const protocol of this.#protocols) this.#enable(protocol);
  }

  watch(protocol: ProtocolSession): void {
    this.#protocols.add(protocol);
    protocol.onEnd(() => this.#protocols.delete(protocol));
    protocol.on('Fetch.requestPaused', (event) => this.#answer(protocol, event));
    protocol.on('Page.frameNavigated', ({ frame: { id, parentId, url } }) => {
      const isOwn = parentId && isOwnAddress(toOwnAddress(url, this.#schemes), this.#schemes);
      if (isOwn) this.#frameAddresses.set(id, url);
      else this.#frameAddresses.delete(id);
    });
    protocol.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.#frameAddresses.delete(frameId);
    });
    this.#enable(protocol);
  }

  /** For sub-frames that show an error page in place of this URL. */
  async repeatFrames(url: string): Promise<void> {
    for (const protocol of this.#protocols) {
      const { frameTree } = await protocol.send('Page.getFrameTree');
      for (const frameId of findFailedFrames(frameTree, url)) {
        protocol.post('Page.navigate', { url, frameId });
      }
    }
  }

  #enable(protocol: ProtocolSession): void {
    const patterns: Params[] = this.#schemes.flatMap(({ name }) => [
      { urlPattern: `${name}://*` },
      { urlPattern: `https://*.${domainOf(name)}${DIALOG_PATH}` },
    ]);
    if (this.#decide) patterns.push({ resourceType: 'Document' });
    if (this.#decideSubmission) patterns.push({ resourceType: 'XHR' }, { resourceType: 'Fetch' });
    if (this.#session.requestFilter) patterns.push({ urlPattern: '*' });
    if (patterns.length > 0) protocol.post('Fetch.enable', { patterns });
  }

  async #answer(
    protocol: ProtocolSession,
    { requestId, request, frameId, resourceType }: Params,
  ): Promise<void> {
    const { url, method } = request;
    if (isOwnAddress(url, this.#schemes)) {
      const base = this.#frameAddresses.get(frameId) ?? this.expectedAddress;
      const location = { name: 'Location', value: new URL(siblingPath(url), base).href };
      protocol.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 307,
        responseHeaders: [location],
      });
      return;
    }
    if (this.#isOnLocalServer(url) && new URL(url).pathname === DIALOG_PATH) {
      await waitForAnswer(this.#prepareDialog());
      protocol.post('Fetch.fulfillRequest', { requestId, responseCode: 204 });
      return;
    }
    if (this.#isBlocked(method, url)) {
      protocol.post('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    const isNavigation = resourceType === 'Document' && frameId === protocol.targetId;
    const decision = isNavigation ? this.allows(url, method) : this.#allowsSubmission(url, method);
    // Without a wait, requests keep their order.
    const isAllowed = typeof decision === 'boolean' ? decision : await decision.catch(() => false);
    if (isAllowed) protocol.post('Fetch.continueRequest', { requestId });
    else protocol.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  #isBlocked(method: string, url: string): boolean {
    const { requestFilter } = this.#session;
    if (!requestFilter) return false;
    return !this.#isOnLocalServer(url) && !requestFilter({ method, url });
  }

  #isOnLocalServer(url: string): boolean {
    const host = URL.parse(url)?.hostname ?? '';
    return this.#schemes.some(({ name }) => host.endsWith(`.${domainOf(name)}`));
  }

  #allowsSubmission(url: string, method: string): boolean | Promise<boolean> {
    return readingMethods.includes(method) || (this.#decideSubmission?.(url, method) ?? true);
  }

  allows(url: string, method = 'GET'): boolean | Promise<boolean> {
    if (url === this.expectedAddress) return true;
    try {
      return this.#decide?.(toOwnAddress(url, this.#schemes), method) ?? true;
    } catch (error) {
      console.error('[desktop-runtime] a navigation could not be decided:', error);
      return false;
    }
  }
}

function findFailedFrames({ frame, childFrames = [] }: Params, url: string): string[] {
  const inside = childFrames.flatMap((child: Params) => findFailedFrames(child, url));
  return frame.unreachableUrl === url ? [frame.id, ...inside] : inside;
}
